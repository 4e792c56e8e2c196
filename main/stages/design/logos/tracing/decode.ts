// Reads the pixels of a PNG, JPEG or WebP file.

import type { Picture } from './palette'

const FORMATS: readonly (string | undefined)[] = ['png', 'jpeg', 'webp']
const LONGEST = 1024
const PALE = 0.6
const CLEAR = 250
const SEEN = 32
const CLEAR_SHARE = 1 / 20

/**
 * On white, or, where a light logo on a clear ground would vanish on it, on black. Null when the bytes are no such picture.
 */
export async function decode(bytes: Uint8Array, paleOnBlack: boolean): Promise<Picture | null> {
  const { default: sharp } = await import('sharp')
  try {
    const { format } = await sharp(bytes).metadata()
    if (!FORMATS.includes(format)) return null
    const { data, info } = await sharp(bytes)
      .autoOrient()
      .resize(LONGEST, LONGEST, { fit: 'inside', withoutEnlargement: true })
      .toColourspace('srgb')
      .ensureAlpha()
      .raw({ depth: 'uchar' })
      .toBuffer({ resolveWithObject: true })
    const { width, height } = info
    const pixels = await sharp(data, { raw: { width, height, channels: 4 } })
      .flatten({ background: paleOnBlack && isPaleOnClear(data) ? 'black' : 'white' })
      .raw()
      .toBuffer()
    return { width, height, pixels }
  } catch {
    return null
  }
}

/** A look at every fourth pixel is enough. */
function isPaleOnClear(pixels: Uint8Array): boolean {
  let samples = 0
  let clear = 0
  let seen = 0
  let light = 0
  for (let at = 0; at < pixels.length; at += 16) {
    const [red = 0, green = 0, blue = 0, alpha = 0] = pixels.subarray(at, at + 4)
    samples++
    if (alpha < CLEAR) clear++
    if (alpha <= SEEN) continue
    seen++
    light += (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255
  }
  return clear > samples * CLEAR_SHARE && seen > 0 && light / seen > PALE
}
