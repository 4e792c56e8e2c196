// Turns pictures of marks and logos into outlines.

import { decode, decodeLogo, drawn } from './tracing/decode'
import type { TracedMark } from './tracing/outlines'
import { inThread } from './tracing/thread'

export type { TracedMark } from './tracing/outlines'

/** Null when no clear mark can be seen. Rejects with the signal's reason. */
export async function traceMark(
  png: Uint8Array,
  markColors: readonly string[],
  signal?: AbortSignal,
): Promise<TracedMark | null> {
  const picture = await decode(png)
  const traced =
    picture && (await inThread('trace', { ...picture, colors: markColors, ground: null }, signal))
  signal?.throwIfAborted()
  return traced?.mark ?? null
}

interface TracedLogo {
  svg: string
  colors: string[]
}

/** Twice what a rich logo takes. More comes of noise and textures, whatever they look like as shapes. */
const LARGEST_SVG = 120_000

/** A logo that people have as a picture only. "differs": as shapes in plain colors it would be another one. */
export async function vectorize(bytes: Uint8Array, onDark = false): Promise<TracedLogo | 'differs' | null> {
  const picture = await decodeLogo(bytes, onDark)
  const traced = picture && (await inThread('trace', { ...picture, colors: null }))
  if (!traced) return null
  const { width, height, layers, frame } = traced.mark
  // Without the thin line, light shines through where two colors meet.
  const paths = layers.map(
    ({ hex, d }) =>
      `<path fill="${hex}" stroke="${hex}" stroke-width="0.25" stroke-linejoin="round" d="${d}"/>`,
  )
  const svg = (viewBox: string, size = '') =>
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}"${size}>${paths.join('')}</svg>\n`
  const inPlace = svg(frame.join(' '), ` width="${picture.width}" height="${picture.height}"`)
  if (inPlace.length > LARGEST_SVG) return 'differs'
  const made = await drawn(inPlace, picture)
  const isAlike = await inThread('compare', { made, meant: picture })
  if (!isAlike) return isAlike === null ? null : 'differs'
  return { svg: svg(`0 0 ${width} ${height}`), colors: layers.map(({ hex }) => hex) }
}
