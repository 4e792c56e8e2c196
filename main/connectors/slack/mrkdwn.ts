// Slack's own way of writing: what people and agents write in Markdown, and their names and reasons, as Slack shows them.

/** Slack turns these words into a call of everybody in the channel. The sign between them isn't seen. */
const quiet = (text: string): string => text.replace(/@(?=(?:channel|here|everyone)(?![\w/-]))/gi, '@\u2060')

/** Escapes a text for the blocks of a Slack message. */
export const escapeText = (text: string): string =>
  quiet(text).replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** For the line beside the blocks, where Slack also reads "<!channel>" and "<address|label>". */
export const plainText = (text: string): string => quiet(text).replace(/<(?=[^\s<>][^<>]*>)/g, '&lt;')

export function markdownToMrkdwn(markdown: string): string {
  let isFenced = false
  const lines = escapeText(markdown.replace(/\r\n?/g, '\n'))
    .split('\n')
    .map(line => {
      if (/^\s*```/.test(line)) {
        isFenced = !isFenced
        return line.trim()
      }
      return isFenced ? line : ofLine(line)
    })
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

function ofLine(line: string): string {
  const heading = /^ {0,3}#{1,6}\s+(\S.*?)(?:\s+#+)?\s*$/.exec(line)?.[1]
  if (heading) return `*${inline(heading).replaceAll('*', '')}*`
  const quote = /^\s*&gt; ?(.*)$/.exec(line)?.[1]
  if (quote !== undefined) return `>${inline(quote)}`
  const [, indent = '', item] = /^(\s*)[-*+]\s+(.*)$/.exec(line) ?? []
  if (item !== undefined) return `${indent}• ${inline(item)}`
  return /^\s*([-*_])(?:\s*\1){2,}\s*$/.test(line) ? '' : inline(line)
}

/** Signs that no text has, in the place of what later rules would take for theirs. */
const STAR = '\ue000'
const ADDRESS = '\ue001'

/** Takes a line that is escaped already. What stands in backquotes stays as it is. */
const inline = (line: string): string =>
  line
    .split(/(`[^`]+`)/)
    .map((part, at) => (at % 2 ? part : ofText(part)))
    .join('')

function ofText(text: string): string {
  const addresses: string[] = []
  // "!channel" in the place of an address would call everybody.
  const link = (written: string, label: string, address: string) => {
    if (!/^(?:https?:\/\/|mailto:)/i.test(address)) return written
    const safe = address.replaceAll('|', '%7C')
    return `<${ADDRESS}${addresses.push(safe) - 1}${ADDRESS}|${label || safe}>`
  }
  return text
    .replace(/[\ue000\ue001]/g, '')
    .replace(/!\[([^\]]*)\]\(([^\s)]+)\)/g, link)
    .replace(/\[([^\]]+)\]\(([^\s)]+)\)/g, link)
    .replace(/\*\*([^*]+)\*\*|__([^_]+)__/g, (_, stars, lines) => `${STAR}${stars ?? lines}${STAR}`)
    .replace(/(?<![*\w])\*(?!\s)([^*]+)\*(?!\w)/g, '_$1_')
    .replace(/~~(.+?)~~/g, '~$1~')
    .replaceAll(STAR, '*')
    .replace(/\ue001(\d+)\ue001/g, (_, at) => addresses[at] ?? '')
}

/** Pieces of at most `size` characters, cut between lines wherever one isn't too long itself. */
export function chunk(text: string, size: number): string[] {
  const pieces: string[] = []
  let piece = ''
  const close = () => {
    if (piece.trim()) pieces.push(piece)
    piece = ''
  }
  for (const whole of text.split('\n')) {
    let line = whole
    while (line.length > size) {
      close()
      piece = line.slice(0, size)
      line = line.slice(size)
      close()
    }
    if (piece && piece.length + 1 + line.length > size) close()
    piece = piece ? `${piece}\n${line}` : line
  }
  close()
  return pieces
}
