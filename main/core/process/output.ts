// Reads what a child process prints, as plain text without terminal sequences. It comes in pieces that are cut anywhere, and
// is handed on line by line, and whole at the end. Code gets it as it is, and people without secrets.

import { redactPieces } from './redact'
import { stripAnsi } from './text'

// All limits are in characters.

/** A terminal sequence that goes on for longer than this is taken for text. */
const SEQUENCE_LIMIT = 8192

/** No prompt and no progress line is longer; handing on a longer one each time that it grows would cost its square. */
const PARTIAL_LIMIT = 16_384

/** How much a result may hold, well below the longest text that the engine can make. */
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
  const readers = [shown && lineReaderForPeople(shown), (line || partial) && lineReader(line, partial)]
  const wholeOutput = longText()
  const handOn = (text: string) => {
    if (!text) return
    if (keep) wholeOutput.add(text)
    for (const reader of readers) reader?.take(text)
  }
  return {
    take: (piece: string) => handOn(plain.take(piece)),
    /** Hands on the last line and gives the whole text. */
    end(): string {
      handOn(plain.end())
      for (const reader of readers) reader?.end()
      return wholeOutput.text()
    },
  }
}

/** Removes terminal sequences and makes the line ends uniform, also where a piece ends within one. */
function plainText() {
  /** The beginning of a terminal sequence whose end hasn't come yet. */
  let openPart = ''
  let endedWithReturn = false

  function clean(output: string): string {
    const text = stripAnsi(output)
    if (!text) return ''
    // The line feed belongs to the carriage return that the last piece ended with.
    const newText = endedWithReturn && text.startsWith('\n') ? text.slice(1) : text
    endedWithReturn = text.endsWith('\r')
    return newText.replace(/\r\n?/g, '\n')
  }

  return {
    take(piece: string): string {
      const output = openPart + piece
      const openStart = openSequence(output)
      openPart = output.slice(openStart)
      return clean(output.slice(0, openStart))
    },
    end: () => clean(openPart),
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
      const [first = '', ...nextLines] = text.split('\n')
      // What goes on for longer is no line, and would grow until no text can hold it.
      pending = pending.length > KEPT_LIMIT ? first : pending + first
      for (const nextLine of nextLines) {
        line?.(pending)
        pending = nextLine
      }
      if (pending && pending.length <= PARTIAL_LIMIT) partial?.(pending)
    },
    end() {
      if (pending) line?.(pending)
    },
  }
}

/** Secrets are replaced before the text is cut into lines, so that one of several lines is found too. */
function lineReaderForPeople(shown: (text: string) => void) {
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

/** A text that is put together from pieces. When it gets too long, its first half is dropped. */
function longText() {
  let pieces: string[] = []
  let length = 0
  return {
    add(text: string) {
      pieces.push(text)
      length += text.length
      if (length <= KEPT_LIMIT) return
      const joined = pieces.join('')
      const half = Math.floor(joined.length / 2)
      // Cut at the end of a line: nobody would recognise the second half of a secret.
      const secondHalf = joined.slice(joined.indexOf('\n', half) + 1 || half)
      pieces = ['[earlier output dropped]\n', secondHalf]
      length = secondHalf.length
    },
    text: () => pieces.join(''),
  }
}
