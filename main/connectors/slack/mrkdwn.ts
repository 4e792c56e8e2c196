// Turns Markdown and plain texts into "mrkdwn", which is what Slack's messages are written in.

/** Slack takes "@channel" for a call of everybody in the channel. A sign behind the "@", which can't be seen, prevents that. */
const withoutMentions = (text: string): string =>
  text.replace(/@(?=(?:channel|here|everyone)(?![\w/-]))/gi, '@\u2060')

/** Escapes a text for the blocks of a Slack message. */
export const escapeText = (text: string): string =>
  withoutMentions(text).replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')

/** Escapes a text for notifications, where Slack would read "<!channel>" and "<address|label>". */
export const plainText = (text: string): string =>
  withoutMentions(text).replace(/<(?=[^\s<>][^<>]*>)/g, '&lt;')

export function markdownToMrkdwn(markdown: string): string {
  let isFenced = false
  const lines = escapeText(markdown.replace(/\r\n?/g, '\n'))
    .split('\n')
    .map(line => {
      if (/^\s*```/.test(line)) {
        isFenced = !isFenced
        return line.trim()
      }
      return isFenced ? line : convertLine(line)
    })
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

function convertLine(line: string): string {
  const heading = /^ {0,3}#{1,6}\s+(\S.*?)(?:\s+#+)?\s*$/.exec(line)?.[1]
  if (heading) return `*${inline(heading).replaceAll('*', '')}*`
  const quote = /^\s*&gt; ?(.*)$/.exec(line)?.[1]
  if (quote !== undefined) return `>${inline(quote)}`
  const [, indent = '', item] = /^(\s*)[-*+]\s+(.*)$/.exec(line) ?? []
  if (item !== undefined) return `${indent}• ${inline(item)}`
  return /^\s*([-*_])(?:\s*\1){2,}\s*$/.test(line) ? '' : inline(line)
}

/** Characters that no text has. They stand in for what is converted already, since the later rules would convert it again. */
const STAR = '\ue000'
const ADDRESS = '\ue001'

/** Takes text that is escaped already. Code in backquotes stays as it is. */
const inline = (line: string): string =>
  line
    .split(/(`[^`]+`)/)
    // Every second part is code.
    .map((part, index) => (index % 2 ? part : convertText(part)))
    .join('')

function convertText(text: string): string {
  const addresses: string[] = []
  const link = (markdown: string, label: string, address: string) => {
    // With "!channel" as its address, a link would call everybody.
    if (!/^(?:https?:\/\/|mailto:)/i.test(address)) return markdown
    const safeAddress = address.replaceAll('|', '%7C')
    const index = addresses.length
    addresses.push(safeAddress)
    return `<${ADDRESS}${index}${ADDRESS}|${label || safeAddress}>`
  }

  return text
    .replace(/[\ue000\ue001]/g, '')
    .replace(/!\[([^\]]*)\]\(([^\s)]+)\)/g, link)
    .replace(/\[([^\]]+)\]\(([^\s)]+)\)/g, link)
    .replace(
      /\*\*([^*]+)\*\*|__([^_]+)__/g,
      (_, inStars, inUnderscores) => `${STAR}${inStars ?? inUnderscores}${STAR}`,
    )
    .replace(/(?<![*\w])\*(?!\s)([^*]+)\*(?!\w)/g, '_$1_')
    .replace(/~~(.+?)~~/g, '~$1~')
    .replaceAll(STAR, '*')
    .replace(/\ue001(\d+)\ue001/g, (_, index) => addresses[index] ?? '')
}

/** Cuts a text into pieces of at most `size` characters, between two lines if possible. */
export function chunk(text: string, size: number): string[] {
  const pieces: string[] = []
  let piece = ''
  const close = () => {
    if (piece.trim()) pieces.push(piece)
    piece = ''
  }

  for (const fullLine of text.split('\n')) {
    let line = fullLine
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
