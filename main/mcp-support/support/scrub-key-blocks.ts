// Hides private keys in their usual form, with "-----BEGIN PRIVATE KEY-----" above and a mark such as that below. In JSON, their line
// breaks are escaped. When the mark below is missing, the text was cut off within the key.

const MARK = '[redacted private key]'
const DASHES = '-----'
const EDGE = /-----(BEGIN|END) ([A-Z0-9 ]*)(?=-----)/g

const LINE_BREAK = String.raw`(?:\r?\n|(?:\\+r)?\\+n)`
const KEY_TEXT = /[A-Za-z0-9+/=]*/y
const LINE_END = `(?=${LINE_BREAK}|$)`
const KEY_LINES = [
  // "Proc-Type: 4,ENCRYPTED"
  '[A-Za-z-]+: [^\\r\\n\\\\]*',
  '[A-Za-z0-9+/=]{8,}',
  // Lines that stand further in, as in YAML, or that were quoted in an e-mail.
  `\\+?[ \\t>|-]{1,64}[A-Za-z0-9+/=]{8,}${LINE_END}`,
  LINE_END,
]
const KEY_LINE = new RegExp(`${LINE_BREAK}(?:${KEY_LINES.join('|')})`, 'y')

export function hideKeyBlocks(text: string): string {
  let clean = ''
  let copiedUpTo = 0
  /** The beginnings of keys whose end hasn't come yet. The next end hides everything from the first of them on. */
  let openBlocks: { index: number; end: number }[] = []
  const hide = (from: number, to: number) => {
    clean += text.slice(copiedUpTo, from) + MARK
    copiedUpTo = to
  }
  for (const { 0: edge, 1: side, 2: name = '', index } of text.matchAll(EDGE)) {
    if (!isPrivateKey(name)) continue
    const end = index + edge.length + DASHES.length
    if (side === 'BEGIN') {
      openBlocks.push({ index, end })
    } else if (openBlocks[0]) {
      hide(openBlocks[0].index, end)
      openBlocks = []
    }
  }
  for (const { index, end } of openBlocks) {
    if (index >= copiedUpTo) hide(index, endOfKey(text, end))
  }
  return clean + text.slice(copiedUpTo)
}

/** "PRIVATE KEY", "RSA PRIVATE KEY", "PGP PRIVATE KEY BLOCK" */
function isPrivateKey(name: string): boolean {
  const at = name.lastIndexOf('PRIVATE KEY')
  return at >= 0 && !/\d/.test(name.slice(at))
}

function endOfKey(text: string, from: number): number {
  KEY_TEXT.lastIndex = from
  KEY_TEXT.test(text)
  let end = KEY_TEXT.lastIndex
  for (;;) {
    KEY_LINE.lastIndex = end
    if (!KEY_LINE.test(text)) return end
    end = KEY_LINE.lastIndex
  }
}
