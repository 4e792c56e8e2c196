/*
 * Makes small pictures with sharp and embeds them as base64 addresses. Checks the count that
 * `pixelsIn` takes from their headers, then that `sanitizeSvg` turns down a drawing whose picture
 * claims too many pixels.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { sanitizeSvg } from '../clean'
import { pixelsIn } from './pictures'

const blank = (width: number, height: number, channels: 3 | 4 = 3) =>
  sharp({ create: { width, height, channels, background: '#1D4ED8' } })
const address = (bytes: Buffer, type = 'png') => `data:image/${type};base64,${bytes.toString('base64')}`

test.each([
  ['PNG', () => blank(30, 20).png()],
  ['GIF', () => blank(30, 20).gif()],
  [
    'JPEG',
    () =>
      blank(30, 20)
        .withMetadata({ exif: { IFD0: { Copyright: 'Ines' } } })
        .jpeg(),
  ],
  ['progressive JPEG', () => blank(30, 20).jpeg({ progressive: true })],
  ['WebP', () => blank(30, 20).webp()],
  ['lossless WebP', () => blank(30, 20).webp({ lossless: true })],
  ['WebP with notes', () => blank(30, 20, 4).withMetadata().webp()],
])('the pixels of a %s', async (_, picture) => {
  expect(pixelsIn(address(await picture().toBuffer()))).toBe(600)
})

test('a drawing may hold a photograph, but no picture that a browser unpacks for seconds', async () => {
  const bytes = await blank(30, 20).png().toBuffer()
  const holding = (width: number) => {
    // Overwrites width and height in the PNG's header, all that `pixelsIn` reads of its size; the
    // image data stays that of 30 by 20 pixels.
    bytes.writeUInt32BE(width, 16)
    bytes.writeUInt32BE(width, 20)
    return `<svg xmlns="http://www.w3.org/2000/svg"><image href="${address(bytes)}"/></svg>`
  }
  expect(sanitizeSvg(holding(5000))).not.toBeNull()
  // 225 million pixels, against 25 million above: the limit lies between.
  expect(sanitizeSvg(holding(15_000))).toBeNull()
  // Decodes to three zero bytes, which match no format's beginning.
  expect(pixelsIn('data:image/png;base64,AAAA')).toBe(0)
})
