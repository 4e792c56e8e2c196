// What an agent is given: the options on its command line, and its standard input.

/** The first line, as soon as it has come; null when the input ends without any text. */
export async function readLine() {
  let text = ''
  for await (const piece of process.stdin.setEncoding('utf8')) {
    text += piece
    if (text.includes('\n')) return text.split('\n')[0]
  }
  return text || null
}

/** The whole input, once it has ended. */
export async function readAll() {
  let text = ''
  for await (const piece of process.stdin.setEncoding('utf8')) text += piece
  return text
}

/** Each line as soon as it has come. Empty ones are left out. */
export async function* readLines() {
  let unfinishedLine = ''
  for await (const piece of process.stdin.setEncoding('utf8')) {
    const lines = (unfinishedLine + piece).split('\n')
    unfinishedLine = lines.pop()
    yield* lines.filter(Boolean)
  }
}

/** What follows the option on the command line: "max" for `--effort` in `--effort max`. */
export const optionOf = (args, name) => (args.includes(name) ? args[args.indexOf(name) + 1] : undefined)
