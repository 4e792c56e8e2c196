// Hides private keys in their usual form: lines of text between two marks. In JSON their line breaks are escaped, and
// a text may end before the key does.

const MARK = '[redacted private key]'
const DASHES = '-----'
const EDGE = /-----(BEGIN|END) ([A-Z0-9 ]*)(?=-----)/g

const LINE_BREAK = String.raw`(?:\r?\n|(?:\\+r)?\\+n)`
const KEY_TEXT = /[A-Za-z0-9+/=]*/y
const LINE_END = `(?=${LINE_BREAK}|$)`
const KEY_LINES = [
  // What a key is protected with.
  '[A-Za-z-]+: [^\\r\\n\\\\]*',
  '[A-Za-z0-9+/=]{8,}',
  // In YAML, in a quoted letter, or taken out of a file.
  `\\+?[ \\t>|-]{1,64}[A-Za-z0-9+/=]{8,}${LINE_END}`,
  LINE_END,
]
const KEY_LINE = new RegExp(`${LINE_BREAK}(?:${KEY_LINES.join('|')})`, 'y')

export function hideKeyBlocks(text: string): string {
  let clean = ''
  let at = 0
  let begun: { index: number; end: number }[] = []
  const hide = (from: number, to: number) => {
    clean += text.slice(at, from) + MARK
    at = to
  }
  for (const { 0: edge, 1: side, 2: name = '', index } of text.matchAll(EDGE)) {
    if (!isPrivateKey(name)) continue
    const end = index + edge.length + DASHES.length
    if (side === 'BEGIN') {
      begun.push({ index, end })
    } else if (begun[0]) {
      hide(begun[0].index, end)
      begun = []
    }
  }
  for (const { index, end } of begun) {
    if (index >= at) hide(index, endOfKey(text, end))
  }
  return clean + text.slice(at)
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
