// What an agent is given: on its command line and its standard input.

/** The first line, as soon as it has come; null when the input ends without one. */
export async function readLine() {
  let text = ''
  for await (const piece of process.stdin.setEncoding('utf8')) {
    text += piece
    if (text.includes('\n')) return text.split('\n')[0]
  }
  return text || null
}

export async function readAll() {
  let text = ''
  for await (const piece of process.stdin.setEncoding('utf8')) text += piece
  return text
}

/** One after the other, as they come. */
export async function* readLines() {
  let text = ''
  for await (const piece of process.stdin.setEncoding('utf8')) {
    text += piece
    const lines = text.split('\n')
    text = lines.pop()
    yield* lines.filter(Boolean)
  }
}

/** What follows the option on the command line. */
export const optionOf = (args, name) => (args.includes(name) ? args[args.indexOf(name) + 1] : undefined)
