// The browser's debugging messages in its own binary form (CBOR, with every map and list in an envelope that
// tells its length). Beside the JSON form it carries bytes as they are, and large messages arrive in a third of
// the time.

const NULL = 0xf6
const STOP = 0xff
const ENVELOPE = [0xd8, 0x18, 0x5a]
const ENVELOPE_SIZE = 7
const stop = Symbol('stop')

/** The length of the message that begins here, once that much is known. */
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
    parts.push(head(3, text.length), text)
  } else if (typeof value === 'number') {
    parts.push(number(value))
  } else if (typeof value === 'boolean') {
    parts.push(Buffer.of(value ? 0xf5 : 0xf4))
  } else if (value instanceof Uint8Array) {
    parts.push(
      Buffer.of(0xd6),
      head(2, value.length),
      Buffer.from(value.buffer, value.byteOffset, value.length),
    )
  } else if (value && typeof value === 'object') {
    writeEnvelope(value, parts)
  } else {
    parts.push(Buffer.of(NULL))
  }
}

function writeEnvelope(value: object, parts: Buffer[]): void {
  const inner: Buffer[] = [Buffer.of(Array.isArray(value) ? 0x9f : 0xbf)]
  if (Array.isArray(value)) {
    for (const item of value) write(item, inner)
  } else {
    for (const [key, item] of Object.entries(value)) {
      if (item !== undefined) {
        write(key, inner)
        write(item, inner)
      }
    }
  }
  inner.push(Buffer.of(STOP))
  const envelope = Buffer.alloc(ENVELOPE_SIZE)
  envelope.set(ENVELOPE)
  envelope.writeUInt32BE(
    inner.reduce((length, part) => length + part.length, 0),
    ENVELOPE.length,
  )
  parts.push(envelope)
  for (const part of inner) parts.push(part)
}

/** Whole numbers have 32 bits here; the browser takes larger ones as fractions. */
function number(value: number): Buffer {
  if (value === (value | 0)) return value < 0 ? head(1, -1 - value) : head(0, value)
  const double = Buffer.alloc(9, 0xfb)
  double.writeDoubleBE(value, 1)
  return double
}

function head(major: number, length: number): Buffer {
  const kind = major << 5
  if (length < 24) return Buffer.of(kind | length)
  if (length < 0x100) return Buffer.of(kind | 24, length)
  const long = Buffer.alloc(5, kind | 26)
  long.writeUInt32BE(length, 1)
  return long
}

export function decode(message: Buffer): unknown {
  let at = 0

  function length(first: number): number {
    const short = first & 31
    if (short < 24) return short
    const size = 1 << (short - 24)
    const value = size > 4 ? Number(message.readBigUInt64BE(at)) : message.readUIntBE(at, size)
    at += size
    return value
  }

  function bytes(first: number): Buffer {
    const end = length(first)
    at += end
    return message.subarray(at - end, at)
  }

  function list(): unknown[] {
    const items: unknown[] = []
    for (let item = read(); item !== stop; item = read()) items.push(item)
    return items
  }

  function map(): Record<string, unknown> {
    const entries: Record<string, unknown> = {}
    for (let key = read(); key !== stop; key = read()) entries[key as string] = read()
    return entries
  }

  function read(): unknown {
    const first = message[at++] ?? STOP
    switch (first >> 5) {
      case 0:
        return length(first)
      case 1:
        return -1 - length(first)
      case 2: // text beyond ASCII that the browser keeps in 16 bits a character
        return bytes(first).toString('utf16le')
      case 3:
        return bytes(first).toString()
      case 4:
        return list()
      case 5:
        return map()
      case 6:
        if (first === 0xd6) return bytes(message[at++] ?? 0)
        at += ENVELOPE_SIZE - 1
        return read()
    }
    if (first === 0xfb) {
      at += 8
      return message.readDoubleBE(at - 8)
    }
    if (first === STOP) return stop
    if (first === 0xf5) return true
    if (first === 0xf4) return false
    return null
  }

  return read()
}
