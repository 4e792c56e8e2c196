/*
 * Draws plain PNGs in memory and checks which ones pass as thumbnails, before and after
 * `thumbnailOf` has shrunk them.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { isThumbnail, thumbnailOf } from './thumbnails'

const drawn = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: '#1D4ED8' } })
    .png()
    .toBuffer()

test('only pictures as they are made here are shown from a repository', async () => {
  const large = await drawn(2000, 2000)
  expect(isThumbnail(large)).toBe(false)
  expect(isThumbnail((await thumbnailOf(large))!.png as Buffer)).toBe(true)
  // Narrow enough at 9 pixels, but 17,000 is above the 16,384 allowed in height.
  expect(isThumbnail(await drawn(9, 17_000))).toBe(false)
  expect(isThumbnail(Buffer.from('GIF89a'))).toBe(false)
})
