// Reads the pixels of a PNG, JPEG or WebP file.

import type { Rgb } from '../../../../core/bridge/brand'
import { softnessOf, squaresOf, withoutSquares } from './enlarged'
import { cornersOf } from './palette'
import { distance, PAPER, type Picture } from './pixels'

const FORMATS: readonly (string | undefined)[] = ['png', 'jpeg', 'webp']
const LONGEST = 1024
const CLEAR = 250
const SEEN = 32
const CLEAR_SHARE = 1 / 200
/** A share of the picture's longer side. */
const WIDEST_EDGE = 1 / 200

/** What may stand in for a clear ground: the first of which the logo itself has next to nothing. */
const GROUNDS: readonly Rgb[] = [
  [255, 255, 255],
  [0, 0, 0],
  [255, 0, 255],
  [0, 255, 0],
]
const ALIKE = 110
const HARDLY_ANY = 1 / 500
const MARGIN = 0.02
/** As a distance of colors: what is so far from white belongs to the shape. */
const SHAPE = 120
const WHOLE = 0.95
const LONGEST_KEPT = 512

export interface LogoPicture extends Picture {
  /** What it stands on, and what isn't a part of it. */
  ground: Rgb
}

/** On white. Null when the bytes are no such picture. */
export async function decode(bytes: Uint8Array): Promise<Picture | null> {
  const picture = await read(bytes)
  return picture && flattened(picture, GROUNDS[0]!)
}

/** A ground in a color of its own belongs to the logo, but not `onDark`: there another one is behind it. */
export async function decodeLogo(bytes: Uint8Array, onDark: boolean): Promise<LogoPicture | null> {
  const whole = await read(bytes)
  if (!whole) return null
  const seen = await withoutClearEdge(whole)
  const { isClear, around } = groundFor(seen)
  const flat = await flattened(seen, around)
  const side = squaresOf(flat, whole.isNoisy)
  const picture = side ? withoutSquares(flat, 3, side) : await madeSmaller(flat, softnessOf(flat))
  const corners = cornersOf(picture)
  const isPlain = !isClear && (onDark || Math.min(...corners) >= PAPER)
  const ground = isPlain ? (corners.map(Math.round) as Rgb) : around
  return { ...(await framed(picture, ground)), ground }
}

/** As `picture` is, with the same ground. */
export async function drawn(svg: string, { width, height, ground }: LogoPicture): Promise<Picture> {
  const { default: sharp } = await import('sharp')
  const flat = sharp(Buffer.from(svg))
    .resize(width, height)
    .flatten({ background: colorOf(ground) })
  return { width, height, pixels: await flat.removeAlpha().raw().toBuffer() }
}

/** Null when it can't be drawn. */
export async function pictureOf(svg: string): Promise<Uint8Array | null> {
  const { default: sharp } = await import('sharp')
  // The size that a drawing gives itself is none that it is drawn in.
  const drawing = sharp(Buffer.from(svg), { limitInputPixels: false })
  return drawing
    .resize(LONGEST, LONGEST, { fit: 'inside' })
    .png()
    .toBuffer()
    .catch(() => null)
}

/** What is left of a gradient in one color: all that isn't clear or white, in black. Null when that is the whole picture. */
export async function shapeOf(bytes: Uint8Array): Promise<Uint8Array | null> {
  const picture = await decode(bytes)
  if (!picture) return null
  const { width, height, pixels } = picture
  let marked = 0
  const shape = Uint8Array.from({ length: width * height }, (_, place) => {
    const at = place * 3
    const off = distance([pixels[at]!, pixels[at + 1]!, pixels[at + 2]!], GROUNDS[0]!)
    if (off > SHAPE / 2) marked++
    return 255 - Math.min(255, (255 * off) / SHAPE)
  })
  if (marked > shape.length * WHOLE) return null
  const { default: sharp } = await import('sharp')
  return sharp(shape, { raw: { width, height, channels: 1 } })
    .png()
    .toBuffer()
}

/** As it is, within an SVG. Null unless it has a clear ground: the other would be a box around the logo. */
export async function asPicture(bytes: Uint8Array): Promise<string | null> {
  const whole = await read(bytes)
  if (!whole) return null
  const { isClear, around } = groundFor(whole)
  if (!isClear) return null
  // In one color, the steps of its edges would be a drawing of their own.
  const side = squaresOf(await flattened(whole, around), whole.isNoisy)
  const picture = side ? withoutSquares(whole, 4, side) : whole
  const { default: sharp } = await import('sharp')
  const { data, info } = await sharp(picture.pixels, { raw: { ...picture, channels: 4 } })
    .resize(LONGEST_KEPT, LONGEST_KEPT, { fit: 'inside', withoutEnlargement: true })
    .png({ compressionLevel: 9 })
    .toBuffer({ resolveWithObject: true })
  const size = `width="${info.width}" height="${info.height}"`
  const href = `data:image/png;base64,${data.toString('base64')}`
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${info.width} ${info.height}"><image ${size} href="${href}"/></svg>\n`
}

async function read(bytes: Uint8Array): Promise<(Picture & { isNoisy: boolean }) | null> {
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
    return { width: info.width, height: info.height, pixels: data, isNoisy: format !== 'png' }
  } catch {
    return null
  }
}

/** Scaled to a broken size, a solid ground becomes half clear at its edge. That is no line around the logo. */
async function withoutClearEdge(picture: Picture): Promise<Picture> {
  const { width, height, pixels } = picture
  const widest = Math.ceil(Math.max(width, height) * WIDEST_EDGE)
  let edge = 0
  for (let place = 0; place < width * height; place++) {
    if (pixels[place * 4 + 3]! >= CLEAR) continue
    const x = place % width
    const y = Math.floor(place / width)
    edge = Math.max(edge, 1 + Math.min(x, y, width - 1 - x, height - 1 - y))
    if (edge > widest) return picture
  }
  const inside = { left: edge, top: edge, width: width - 2 * edge, height: height - 2 * edge }
  if (!edge || Math.min(inside.width, inside.height) < 1) return picture
  const { default: sharp } = await import('sharp')
  const cut = sharp(pixels, { raw: { width, height, channels: 4 } }).extract(inside)
  return { width: inside.width, height: inside.height, pixels: await cut.raw().toBuffer() }
}

const colorOf = ([r, g, b]: Rgb) => ({ r, g, b })

async function flattened({ width, height, pixels }: Picture, ground: Rgb): Promise<Picture> {
  const { default: sharp } = await import('sharp')
  const flat = sharp(pixels, { raw: { width, height, channels: 4 } }).flatten({ background: colorOf(ground) })
  return { width, height, pixels: await flat.raw().toBuffer() }
}

async function madeSmaller(picture: Picture, times: number): Promise<Picture> {
  if (times === 1) return picture
  const { default: sharp } = await import('sharp')
  const [width, height] = [picture.width, picture.height].map(side => Math.max(1, Math.round(side / times)))
  const small = sharp(picture.pixels, { raw: { ...picture, channels: 3 } }).resize(width, height, {
    fit: 'fill',
  })
  return { width: width!, height: height!, pixels: await small.raw().toBuffer() }
}

/** So that nothing of it touches the edge. */
async function framed({ width, height, pixels }: Picture, ground: Rgb): Promise<Picture> {
  const { default: sharp } = await import('sharp')
  const margin = Math.ceil(Math.max(width, height) * MARGIN)
  const sides = { top: margin, bottom: margin, left: margin, right: margin }
  const { data, info } = await sharp(pixels, { raw: { width, height, channels: 3 } })
    .extend({ ...sides, background: colorOf(ground) })
    .raw()
    .toBuffer({ resolveWithObject: true })
  return { width: info.width, height: info.height, pixels: data }
}

/** A look at every fourth pixel is enough. */
function groundFor({ pixels }: Picture): { isClear: boolean; around: Rgb } {
  let samples = 0
  let clear = 0
  let seen = 0
  const alike = GROUNDS.map(() => 0)
  for (let at = 0; at < pixels.length; at += 16) {
    const alpha = pixels[at + 3]!
    samples++
    if (alpha < CLEAR) clear++
    if (alpha <= SEEN) continue
    seen++
    const rgb: Rgb = [pixels[at]!, pixels[at + 1]!, pixels[at + 2]!]
    GROUNDS.forEach((ground, index) => {
      if (distance(rgb, ground) < ALIKE) alike[index]!++
    })
  }
  const best = alike.findIndex(count => count <= seen * HARDLY_ANY)
  const around = GROUNDS[best < 0 ? alike.indexOf(Math.min(...alike)) : best]!
  return { isClear: clear > samples * CLEAR_SHARE, around }
}
