// How many pixels the pictures within a drawing have: a few kilobytes can hold hundreds of millions.

const SIZES: [beginning: RegExp, size: (bytes: Buffer) => [width: number, height: number]][] = [
  [/^\x89PNG/, bytes => [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]],
  [/^GIF8/, bytes => [bytes.readUInt16LE(6), bytes.readUInt16LE(8)]],
  [/^\xff\xd8/, sizeOfJpeg],
  [/^RIFF.{8}VP8X/s, bytes => [bytes.readUIntLE(24, 3) + 1, bytes.readUIntLE(27, 3) + 1]],
  [
    /^RIFF.{8}VP8L/s,
    bytes => [1 + (bytes.readUInt32LE(21) & 0x3fff), 1 + ((bytes.readUInt32LE(21) >> 14) & 0x3fff)],
  ],
  [/^RIFF.{8}VP8 /s, bytes => [bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff]],
]

/** How many pixels a "data:" address has. None where it can't be read: no browser shows the picture then. */
export function pixelsIn(address: string): number {
  const bytes = Buffer.from(address.slice(address.indexOf(',') + 1), 'base64')
  const beginning = bytes.toString('latin1', 0, 16)
  try {
    const [width, height] = SIZES.find(([begins]) => begins.test(beginning))?.[1](bytes) ?? [0, 0]
    return width * height
  } catch {
    return 0
  }
}

/** A JPEG picture's size stands behind notes, color profiles and previews. */
function sizeOfJpeg(bytes: Buffer): [number, number] {
  for (let at = 2; ; at += 2 + bytes.readUInt16BE(at + 2)) {
    while (bytes.readUInt8(at + 1) === 0xff) at++
    const mark = bytes.readUInt8(at + 1)
    const isFrame = mark >= 0xc0 && mark <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(mark)
    if (isFrame) return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)]
  }
}
