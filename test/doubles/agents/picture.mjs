// A logo mark as an image model draws it: flat shapes in the given colors on white, and never quite clean.

import { crc32, deflateSync } from 'node:zlib'

const SIZE = 256

/** `noise`: by how much a color may be off. */
export function picture(colors, noise = 0) {
  const [outer, inner = outer] = colors.map(hex => Buffer.from(hex.slice(1), 'hex'))
  const white = Buffer.from('ffffff', 'hex')
  const rows = []
  for (let y = 0; y < SIZE; y++) {
    // Each row begins with its filter: none.
    rows.push(Buffer.of(0))
    for (let x = 0; x < SIZE; x++) {
      const distance = Math.hypot(x - SIZE / 2, y - SIZE / 2)
      const color = distance < 40 ? inner : distance < 80 ? outer : white
      // The same in every run.
      const off = noise && ((x * 7919 + y * 104_729) % (2 * noise + 1)) - noise
      rows.push(off ? Buffer.from(color.map(part => Math.min(255, Math.max(0, part + off)))) : color)
    }
  }
  const header = Buffer.alloc(13)
  header.writeUInt32BE(SIZE, 0)
  header.writeUInt32BE(SIZE, 4)
  header.set([8, 2, 0, 0, 0], 8)
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    part('IHDR', header),
    part('IDAT', deflateSync(Buffer.concat(rows))),
    part('IEND', Buffer.alloc(0)),
  ])
}

function part(type, data) {
  const body = Buffer.concat([Buffer.from(type), data])
  const ends = Buffer.alloc(8)
  ends.writeUInt32BE(data.length, 0)
  ends.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([ends.subarray(0, 4), body, ends.subarray(4)])
}
