// What an agent is given on its standard input.

/** The first line, as soon as it has come; null when the input ends without one. */
export async function readLine() {
  let text = ''
  for await (const piece of process.stdin.setEncoding('utf8')) {
    text += piece
    if (text.includes('\n')) return text.split('\n')[0]
  }
  return text || null
}
