// Counts the pixels of pictures that are embedded in a drawing: a few kilobytes can hold hundreds of millions.

/** How each format's files begin, and where they have their size. WebP, the last three, has it in 24 or 14 bits a side. */
const FORMATS: [beginning: RegExp, size: (bytes: Buffer) => [width: number, height: number]][] = [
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

/** The pixels of the picture in a "data:" address. 0 when it can't be read: no browser shows such a picture. */
export function pixelsIn(address: string): number {
  const bytes = Buffer.from(address.slice(address.indexOf(',') + 1), 'base64')
  const beginning = bytes.toString('latin1', 0, 16)
  try {
    const format = FORMATS.find(([pattern]) => pattern.test(beginning))
    if (!format) return 0
    const [, sizeOf] = format
    const [width, height] = sizeOf(bytes)
    return width * height
  } catch {
    return 0
  }
}

/** A JPEG file is a row of segments. The size is in the frame's, behind those with notes, color profiles and previews. */
function sizeOfJpeg(bytes: Buffer): [number, number] {
  let segment = 2
  for (;;) {
    // There may be any number of filling bytes before the marker.
    while (bytes.readUInt8(segment + 1) === 0xff) segment++
    const marker = bytes.readUInt8(segment + 1)
    // Of these markers, C4, C8 and CC stand for tables and extensions.
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isFrame) return [bytes.readUInt16BE(segment + 7), bytes.readUInt16BE(segment + 5)]
    segment += 2 + bytes.readUInt16BE(segment + 2)
  }
}
