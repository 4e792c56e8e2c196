// The browser's debugging messages in its own binary form (CBOR, with every map and list in an envelope that
// tells its length). Beside the JSON form it carries bytes as they are, and large messages arrive in a third of
// the time.
//
// Each value begins with a byte that has its kind in the upper three bits. The lower five hold its length, or the number
// itself; a larger one follows in bytes of its own.

const UNSIGNED = 0
const NEGATIVE = 1
const BYTES = 2
const TEXT = 3
const LIST = 4
const MAP = 5
const TAGGED = 6

const FALSE = 0xf4
const TRUE = 0xf5
const NULL = 0xf6
const DOUBLE = 0xfb
const LIST_START = 0x9f
const MAP_START = 0xbf
/** Ends a map or a list. */
const STOP = 0xff
/** Stands before bytes that aren't text. */
const BINARY_TAG = 0xd6

/** How an envelope begins. The length of what is in it follows, in four bytes. */
const ENVELOPE = [0xd8, 0x18, 0x5a]
const ENVELOPE_SIZE = 7

const stop = Symbol('stop')

/** The length of the message that begins here; null while too little of it is there. */
export function messageLength(start: Buffer): number | null {
  return start.length < ENVELOPE_SIZE ? null : start.readUInt32BE(ENVELOPE.length) + ENVELOPE_SIZE
}

export function encode(message: object): Buffer {
  const parts: Buffer[] = []
  write(message, parts)
  return Buffer.concat(parts)
}

function write(value: unknown, parts: Buffer[]): void {
  if (typeof value === 'string') {
    const text = Buffer.from(value)
    parts.push(head(TEXT, text.length), text)
  } else if (typeof value === 'number') {
    parts.push(numberBytes(value))
  } else if (typeof value === 'boolean') {
    parts.push(Buffer.of(value ? TRUE : FALSE))
  } else if (value instanceof Uint8Array) {
    const bytes = Buffer.from(value.buffer, value.byteOffset, value.length)
    parts.push(Buffer.of(BINARY_TAG), head(BYTES, value.length), bytes)
  } else if (value && typeof value === 'object') {
    writeEnvelope(value, parts)
  } else {
    parts.push(Buffer.of(NULL))
  }
}

/** Writes a map or a list. */
function writeEnvelope(value: object, parts: Buffer[]): void {
  const content: Buffer[] = [Buffer.of(Array.isArray(value) ? LIST_START : MAP_START)]
  if (Array.isArray(value)) {
    for (const item of value) write(item, content)
  } else {
    for (const [key, item] of Object.entries(value)) {
      if (item !== undefined) {
        write(key, content)
        write(item, content)
      }
    }
  }
  content.push(Buffer.of(STOP))

  const contentLength = content.reduce((length, part) => length + part.length, 0)
  const envelope = Buffer.alloc(ENVELOPE_SIZE)
  envelope.set(ENVELOPE)
  envelope.writeUInt32BE(contentLength, ENVELOPE.length)
  parts.push(envelope)
  for (const part of content) parts.push(part)
}

/** Whole numbers have 32 bits here; the browser takes larger ones as fractions. */
function numberBytes(value: number): Buffer {
  const isWhole32 = value === (value | 0)
  if (isWhole32) return value < 0 ? head(NEGATIVE, -1 - value) : head(UNSIGNED, value)
  const double = Buffer.alloc(9, DOUBLE)
  double.writeDoubleBE(value, 1)
  return double
}

/** The first byte of a value, and the bytes of its length where that doesn't fit into the first. */
function head(kind: number, length: number): Buffer {
  const kindBits = kind << 5
  if (length < 24) return Buffer.of(kindBits | length)
  if (length < 0x100) return Buffer.of(kindBits | 24, length)
  const long = Buffer.alloc(5, kindBits | 26)
  long.writeUInt32BE(length, 1)
  return long
}

export function decode(message: Buffer): unknown {
  let position = 0

  /** The length in a value's first byte, or in the bytes after it. */
  function readLength(first: number): number {
    const short = first & 31
    if (short < 24) return short
    const size = 1 << (short - 24)
    const length = size > 4 ? Number(message.readBigUInt64BE(position)) : message.readUIntBE(position, size)
    position += size
    return length
  }

  function readBytes(first: number): Buffer {
    const length = readLength(first)
    position += length
    return message.subarray(position - length, position)
  }

  function readList(): unknown[] {
    const items: unknown[] = []
    for (let item = read(); item !== stop; item = read()) items.push(item)
    return items
  }

  function readMap(): Record<string, unknown> {
    const entries: Record<string, unknown> = {}
    for (let key = read(); key !== stop; key = read()) entries[key as string] = read()
    return entries
  }

  function read(): unknown {
    const first = message[position++] ?? STOP
    switch (first >> 5) {
      case UNSIGNED:
        return readLength(first)
      case NEGATIVE:
        return -1 - readLength(first)
      case BYTES: // without a tag: text beyond ASCII, which the browser keeps in 16 bits a character
        return readBytes(first).toString('utf16le')
      case TEXT:
        return readBytes(first).toString()
      case LIST:
        return readList()
      case MAP:
        return readMap()
      case TAGGED:
        if (first === BINARY_TAG) return readBytes(message[position++] ?? 0)
        position += ENVELOPE_SIZE - 1
        return read()
    }

    if (first === DOUBLE) {
      position += 8
      return message.readDoubleBE(position - 8)
    }
    if (first === STOP) return stop
    if (first === TRUE) return true
    if (first === FALSE) return false
    return null
  }

  return read()
}
