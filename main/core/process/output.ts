// Reads what a child process prints: plain text without terminal sequences, whole and line by line, however the pieces
// were cut on their way. Code gets it as it is, and people without secrets.

import { redactPieces } from './redact'
import { stripAnsi } from './text'

/** A terminal sequence that goes on for longer than this is taken for text. */
const SEQUENCE_LIMIT = 8192

/** No prompt and no progress line is longer; handing on a longer one as it grows would cost its square. */
const PARTIAL_LIMIT = 16_384

/** What a result may hold, well below the longest text that the engine can make. */
const KEPT_LIMIT = 2 ** 27

interface OutputListener {
  line?: (text: string) => void
  /** The unfinished last line, each time that it has grown. */
  partial?: (text: string) => void
  /** A line for people to see. */
  shown?: (text: string) => void
  /** Whether the whole text is there at the end. */
  keep?: boolean
}

export function readOutput(listener: OutputListener) {
  const plain = plainText()
  const { line, partial, shown, keep = true } = listener
  const readers = [shown && shownLines(shown), (line || partial) && lineReader(line, partial)]
  const kept = keptText()
  const take = (text: string) => {
    if (!text) return
    if (keep) kept.add(text)
    for (const reader of readers) reader?.take(text)
  }
  return {
    take: (piece: string) => take(plain(piece)),
    /** Hands on the last line and gives the whole text. */
    end(): string {
      take(plain('', true))
      for (const reader of readers) reader?.end()
      return kept.text()
    },
  }
}

/** Removes terminal sequences and makes the line ends uniform, also where a piece ends within one. */
function plainText(): (piece: string, last?: boolean) => string {
  let held = ''
  let afterReturn = false
  return (piece, last = false) => {
    const whole = held + piece
    const open = last ? whole.length : openSequence(whole)
    held = whole.slice(open)
    let text = stripAnsi(whole.slice(0, open))
    if (!text) return ''
    const ending = text.endsWith('\r')
    if (afterReturn && text.startsWith('\n')) text = text.slice(1)
    afterReturn = ending
    return text.replace(/\r\n?/g, '\n')
  }
}

/** Where a terminal sequence begins that the text ends within; the text's length when it doesn't. */
function openSequence(text: string): number {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: terminal sequences are made of them
  const start = text.search(/\x1b(?:\[[0-?]*[ -/]*|\][^\x07\x1b]*\x1b?)?$/)
  return start < 0 || text.length - start > SEQUENCE_LIMIT ? text.length : start
}

function lineReader(line?: (text: string) => void, partial?: (text: string) => void) {
  let pending = ''
  return {
    take(text: string) {
      const [first = '', ...others] = text.split('\n')
      // What goes on for longer is no line, and would grow until no text can hold it.
      pending = pending.length > KEPT_LIMIT ? first : pending + first
      for (const next of others) {
        line?.(pending)
        pending = next
      }
      if (pending && pending.length <= PARTIAL_LIMIT) partial?.(pending)
    },
    end() {
      if (pending) line?.(pending)
    },
  }
}

/** Secrets are replaced before the text is cut into lines, so that one of several lines is found too. */
function shownLines(shown: (text: string) => void) {
  const secrets = redactPieces()
  const lines = lineReader(shown)
  return {
    take: (text: string) => lines.take(secrets.take(text)),
    end() {
      lines.take(secrets.rest())
      lines.end()
    },
  }
}

/** Everything, or the later part of what would grow without end. */
function keptText() {
  let pieces: string[] = []
  let length = 0
  return {
    add(text: string) {
      pieces.push(text)
      length += text.length
      if (length <= KEPT_LIMIT) return
      const whole = pieces.join('')
      const half = Math.floor(whole.length / 2)
      // At the end of a line: the rest of a secret would be recognised by nobody.
      const rest = whole.slice(whole.indexOf('\n', half) + 1 || half)
      pieces = ['[earlier output dropped]\n', rest]
      length = rest.length
    },
    text: () => pieces.join(''),
  }
}
