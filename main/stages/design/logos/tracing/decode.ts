// Reads the pixels of logos and marks from PNG, JPEG and WebP files, and prepares them for tracing. Also turns SVGs into pixels.
// A mark is the symbol that an image model has drawn for a proposed logo. A logo here is one that the user has brought.

import type { Rgb } from '../../../../core/bridge/brand'
import { enlargedPixelSize, softnessOf, withoutSquares } from './enlarged'
import { cornerColorOf } from './palette'
import { distance, PAPER, type Picture } from './pixels'

const FORMATS: readonly (string | undefined)[] = ['png', 'jpeg', 'webp']
/** In pixels. Larger pictures are made smaller. */
const MOST_SIDE = 1024
/** A pixel with less alpha (0 to 255) is at least partly clear. */
const OPAQUE_ALPHA = 250
/** A pixel with no more alpha can't be seen. */
const VISIBLE_ALPHA = 32
/** With more clear pixels than this share, the picture has a clear ground. */
const LEAST_CLEAR_SHARE = 1 / 200
/** A half clear edge is no wider than this share of the picture's longer side. */
const WIDEST_EDGE = 1 / 200

const WHITE: Rgb = [255, 255, 255]

/** The colors that may be put behind a logo with a clear ground. The first one is taken that the logo itself hardly has. */
const GROUNDS: readonly Rgb[] = [WHITE, [0, 0, 0], [255, 0, 255], [0, 255, 0]]
/** Colors with a smaller distance could be mixed up. */
const SIMILAR_COLOR = 110
/** A share of the logo's pixels. */
const HARDLY_ANY = 1 / 500
/** A share of the picture's longer side. */
const MARGIN = 0.02
/** Colors so far from white belong to a silhouette entirely, and those that are closer in part. */
const SHAPE_DISTANCE = 120
/** A silhouette of more than this share of the picture shows nothing. */
const WHOLE_PICTURE = 0.95
/** In pixels, for pictures that are embedded in an SVG. */
const MOST_EMBEDDED_SIDE = 512

/** How many bytes each pixel has: one for each color, and one more for how opaque it is. */
const RGB_CHANNELS = 3
const RGBA_CHANNELS = 4

export interface LogoPicture extends Picture {
  /** The color that the logo stands on, and that is no part of it. */
  ground: Rgb
}

/** The picture on white. Null: the bytes are no such picture. */
export async function decode(bytes: Uint8Array): Promise<Picture | null> {
  const picture = await readPixels(bytes)
  return picture && flattened(picture, WHITE)
}

/**
 * Reads a logo, and finds out what it stands on. A ground in a color of its own belongs to the logo, unless that is for dark backgrounds
 * (`onDark`): there, another ground takes its place.
 */
export async function decodeLogo(bytes: Uint8Array, onDark: boolean): Promise<LogoPicture | null> {
  const whole = await readPixels(bytes)
  if (!whole) return null
  const visible = await withoutClearEdge(whole)
  const { isClear, replacement } = groundFor(visible)
  const flat = await flattened(visible, replacement)

  // Some logos were enlarged before: each of their pixels is a square now, or their edges are soft. Either is undone.
  const squareSize = enlargedPixelSize(flat, whole.isNoisy)
  const picture = squareSize
    ? withoutSquares(flat, RGB_CHANNELS, squareSize)
    : await madeSmaller(flat, softnessOf(flat))

  const cornerColor = cornerColorOf(picture)
  const standsOnCornerColor = !isClear && (onDark || Math.min(...cornerColor) >= PAPER)
  const ground = standsOnCornerColor ? (cornerColor.map(Math.round) as Rgb) : replacement
  return { ...(await withMargin(picture, ground)), ground }
}

/** Draws the SVG in the size of the picture, and on the same ground. */
export async function drawSvg(svg: string, { width, height, ground }: LogoPicture): Promise<Picture> {
  const { default: sharp } = await import('sharp')
  const flat = sharp(Buffer.from(svg))
    .resize(width, height)
    .flatten({ background: colorOf(ground) })
  return { width, height, pixels: await flat.removeAlpha().raw().toBuffer() }
}

/** Draws the SVG as a PNG file. Null: it can't be drawn. */
export async function renderSvg(svg: string): Promise<Uint8Array | null> {
  const { default: sharp } = await import('sharp')
  // The limit counts the size that the drawing says it has, which may be any, and not the one in which it is drawn.
  const drawing = sharp(Buffer.from(svg), { limitInputPixels: false })
  return drawing
    .resize(MOST_SIDE, MOST_SIDE, { fit: 'inside' })
    .png()
    .toBuffer()
    .catch(() => null)
}

/**
 * Draws all that isn't clear or white in black, as a PNG file: what is left of a gradient in one color. Null: that is the whole
 * picture, or the bytes are none.
 */
export async function silhouetteOf(bytes: Uint8Array): Promise<Uint8Array | null> {
  const picture = await decode(bytes)
  if (!picture) return null
  const { width, height, pixels } = picture
  let darkPixels = 0
  const silhouette = Uint8Array.from({ length: width * height }, (_, place) => {
    const byte = place * 3
    const fromWhite = distance([pixels[byte]!, pixels[byte + 1]!, pixels[byte + 2]!], WHITE)
    if (fromWhite > SHAPE_DISTANCE / 2) darkPixels++
    return 255 - Math.min(255, (255 * fromWhite) / SHAPE_DISTANCE)
  })
  if (darkPixels > silhouette.length * WHOLE_PICTURE) return null
  const { default: sharp } = await import('sharp')
  return sharp(silhouette, { raw: { width, height, channels: 1 } })
    .png()
    .toBuffer()
}

/** Puts the picture as it is into an SVG. Null unless it has a clear ground: any other would be a box around the logo. */
export async function embedPicture(bytes: Uint8Array): Promise<string | null> {
  const whole = await readPixels(bytes)
  if (!whole) return null
  const { isClear, replacement } = groundFor(whole)
  if (!isClear) return null

  // Enlarged pixels are taken out: in one color, their steps along the edges would look drawn.
  const squareSize = enlargedPixelSize(await flattened(whole, replacement), whole.isNoisy)
  const picture = squareSize ? withoutSquares(whole, RGBA_CHANNELS, squareSize) : whole
  const { default: sharp } = await import('sharp')
  const { data, info } = await sharp(picture.pixels, { raw: { ...picture, channels: 4 } })
    .resize(MOST_EMBEDDED_SIDE, MOST_EMBEDDED_SIDE, { fit: 'inside', withoutEnlargement: true })
    .png({ compressionLevel: 9 })
    .toBuffer({ resolveWithObject: true })
  const size = `width="${info.width}" height="${info.height}"`
  const href = `data:image/png;base64,${data.toString('base64')}`
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${info.width} ${info.height}"><image ${size} href="${href}"/></svg>\n`
}

async function readPixels(bytes: Uint8Array): Promise<(Picture & { isNoisy: boolean }) | null> {
  const { default: sharp } = await import('sharp')
  try {
    const { format } = await sharp(bytes).metadata()
    if (!FORMATS.includes(format)) return null
    const { data, info } = await sharp(bytes)
      .autoOrient()
      .resize(MOST_SIDE, MOST_SIDE, { fit: 'inside', withoutEnlargement: true })
      .toColourspace('srgb')
      .ensureAlpha()
      .raw({ depth: 'uchar' })
      .toBuffer({ resolveWithObject: true })
    return { width: info.width, height: info.height, pixels: data, isNoisy: format !== 'png' }
  } catch {
    return null
  }
}

/** Cuts off a narrow edge that is half clear: a solid ground gets one when the picture is scaled to a broken size. */
async function withoutClearEdge(picture: Picture): Promise<Picture> {
  const { width, height, pixels } = picture
  const widestEdge = Math.ceil(Math.max(width, height) * WIDEST_EDGE)
  let edge = 0
  for (let place = 0; place < width * height; place++) {
    if (pixels[place * 4 + 3]! >= OPAQUE_ALPHA) continue
    const x = place % width
    const y = Math.floor(place / width)
    const fromBorder = Math.min(x, y, width - 1 - x, height - 1 - y)
    edge = Math.max(edge, 1 + fromBorder)
    // A clear pixel further in: the ground itself is clear.
    if (edge > widestEdge) return picture
  }
  const inside = { left: edge, top: edge, width: width - 2 * edge, height: height - 2 * edge }
  if (!edge || Math.min(inside.width, inside.height) < 1) return picture
  const { default: sharp } = await import('sharp')
  const cut = sharp(pixels, { raw: { width, height, channels: 4 } }).extract(inside)
  return { width: inside.width, height: inside.height, pixels: await cut.raw().toBuffer() }
}

const colorOf = ([r, g, b]: Rgb) => ({ r, g, b })

/** Puts a ground behind a picture with four channels, and gives one with three. */
async function flattened({ width, height, pixels }: Picture, ground: Rgb): Promise<Picture> {
  const { default: sharp } = await import('sharp')
  const flat = sharp(pixels, { raw: { width, height, channels: 4 } }).flatten({ background: colorOf(ground) })
  return { width, height, pixels: await flat.raw().toBuffer() }
}

async function madeSmaller(picture: Picture, times: number): Promise<Picture> {
  if (times === 1) return picture
  const { default: sharp } = await import('sharp')
  const width = Math.max(1, Math.round(picture.width / times))
  const height = Math.max(1, Math.round(picture.height / times))
  const small = sharp(picture.pixels, { raw: { ...picture, channels: 3 } }).resize(width, height, {
    fit: 'fill',
  })
  return { width, height, pixels: await small.raw().toBuffer() }
}

/** Adds some ground on all sides, so that nothing of the logo touches the edge. */
async function withMargin({ width, height, pixels }: Picture, ground: Rgb): Promise<Picture> {
  const { default: sharp } = await import('sharp')
  const margin = Math.ceil(Math.max(width, height) * MARGIN)
  const sides = { top: margin, bottom: margin, left: margin, right: margin }
  const { data, info } = await sharp(pixels, { raw: { width, height, channels: 3 } })
    .extend({ ...sides, background: colorOf(ground) })
    .raw()
    .toBuffer({ resolveWithObject: true })
  return { width: info.width, height: info.height, pixels: data }
}

/** Whether the picture has a clear ground, and which color would do in place of that. Looks at every fourth pixel, which is enough. */
function groundFor({ pixels }: Picture): { isClear: boolean; replacement: Rgb } {
  let samples = 0
  let clearPixels = 0
  let visiblePixels = 0
  /** For each of the grounds, how many pixels of the logo have a similar color. */
  const similarPixels = GROUNDS.map(() => 0)
  for (let byte = 0; byte < pixels.length; byte += 4 * 4) {
    const alpha = pixels[byte + 3]!
    samples++
    if (alpha < OPAQUE_ALPHA) clearPixels++
    if (alpha <= VISIBLE_ALPHA) continue
    visiblePixels++
    const rgb: Rgb = [pixels[byte]!, pixels[byte + 1]!, pixels[byte + 2]!]
    GROUNDS.forEach((ground, index) => {
      if (distance(rgb, ground) < SIMILAR_COLOR) similarPixels[index]!++
    })
  }

  const firstUnused = similarPixels.findIndex(count => count <= visiblePixels * HARDLY_ANY)
  const leastUsed = similarPixels.indexOf(Math.min(...similarPixels))
  return {
    isClear: clearPixels > samples * LEAST_CLEAR_SHARE,
    replacement: GROUNDS[firstUnused < 0 ? leastUsed : firstUnused]!,
  }
}
