// Turns pictures of marks and logos into vector shapes.

import { decode, decodeLogo, drawSvg } from './tracing/decode'
import type { TracedMark } from './tracing/outlines'
import { runLogoJob } from './tracing/thread'

export type { TracedMark } from './tracing/outlines'

/** `markColors`: the hexes that the mark is drawn in. Null: no clear mark can be seen. Rejects with the signal's reason when it is stopped. */
export async function traceMark(
  png: Uint8Array,
  markColors: readonly string[],
  signal?: AbortSignal,
): Promise<TracedMark | null> {
  const picture = await decode(png)
  // Null: the color of the ground is found by the picture's border.
  const traced =
    picture && (await runLogoJob('trace', { ...picture, colors: markColors, ground: null }, signal))
  signal?.throwIfAborted()
  return traced?.mark ?? null
}

interface TracedLogo {
  svg: string
  colors: string[]
}

/** In characters: twice what a rich logo takes. Only noise and textures need more, and they don't make good shapes. */
const LONGEST_SVG = 120_000

/** Traces a logo that people only have as a picture. "differs": in plain shapes it wouldn't look the same. Null: there is no clear logo. */
export async function vectorize(bytes: Uint8Array, onDark = false): Promise<TracedLogo | 'differs' | null> {
  const picture = await decodeLogo(bytes, onDark)
  // Null: the logo's colors are found in the picture.
  const traced = picture && (await runLogoJob('trace', { ...picture, colors: null }))
  if (!traced) return null

  const { width, height, layers, frame } = traced.mark
  // The thin line closes the gap through which light would shine where two colors meet.
  const paths = layers.map(
    ({ hex, d }) =>
      `<path fill="${hex}" stroke="${hex}" stroke-width="0.25" stroke-linejoin="round" d="${d}"/>`,
  )
  const svg = (viewBox: string, size = '') =>
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}"${size}>${paths.join('')}</svg>\n`

  // The shapes are drawn at the same places as in the picture, to be compared with it.
  const inPlace = svg(frame.join(' '), ` width="${picture.width}" height="${picture.height}"`)
  if (inPlace.length > LONGEST_SVG) return 'differs'
  const drawnSvg = await drawSvg(inPlace, picture)
  const isAlike = await runLogoJob('compare', { traced: drawnSvg, original: picture })
  if (isAlike === null) return null
  if (!isAlike) return 'differs'
  return { svg: svg(`0 0 ${width} ${height}`), colors: layers.map(({ hex }) => hex) }
}
