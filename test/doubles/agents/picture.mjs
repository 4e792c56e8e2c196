// A logo mark as an image model draws it: two flat discs in the given colors on white, as a PNG. Like a model's, its
// colors aren't quite clean: `noise` says by how much each may be off.

import { crc32, deflateSync } from 'node:zlib'

/** In pixels. */
const SIZE = 256
const INNER_RADIUS = 40
const OUTER_RADIUS = 80

/** `colors`: the outer disc's and the inner one's, as "#1D4ED8". With one color, the mark is a single disc. */
export function picture(colors, noise = 0) {
  const [outer, inner = outer] = colors.map(hex => Buffer.from(hex.slice(1), 'hex'))
  const white = Buffer.from('ffffff', 'hex')
  const colorAt = (x, y) => {
    const distance = Math.hypot(x - SIZE / 2, y - SIZE / 2)
    if (distance < INNER_RADIUS) return inner
    return distance < OUTER_RADIUS ? outer : white
  }

  const rows = []
  for (let y = 0; y < SIZE; y++) {
    // Each row begins with its filter: none.
    rows.push(Buffer.of(0))
    for (let x = 0; x < SIZE; x++) {
      const color = colorAt(x, y)
      // Looks like chance, but is the same in every run.
      const offset = noise && ((x * 7919 + y * 104_729) % (2 * noise + 1)) - noise
      rows.push(offset ? Buffer.from(color.map(part => Math.min(255, Math.max(0, part + offset)))) : color)
    }
  }

  const header = Buffer.alloc(13)
  header.writeUInt32BE(SIZE, 0)
  header.writeUInt32BE(SIZE, 4)
  // 8 bits for each of red, green and blue, compressed as usual, and not interlaced.
  header.set([8, 2, 0, 0, 0], 8)
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.concat(rows))),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

/** A part of a PNG file: its length, its type with the data, and their checksum. */
function chunk(type, data) {
  const body = Buffer.concat([Buffer.from(type), data])
  const length = Buffer.alloc(4)
  length.writeUInt32BE(data.length)
  const checksum = Buffer.alloc(4)
  checksum.writeUInt32BE(crc32(body))
  return Buffer.concat([length, body, checksum])
}
