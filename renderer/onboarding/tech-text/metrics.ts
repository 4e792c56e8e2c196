/** The lines that the font is built on, and the intro in which the letters fill up between them. */
import type { GlyphState } from './letters'
import { clamp01, smoothstep } from './motion'
import { label, line, type Pen, place, square } from './pen'
import type { FillBand, WordLayout } from './word'

/** Draws the lines, each as far as it has grown. */
export function drawLines(
  pen: Pen,
  { left, right, size, lines }: WordLayout,
  labels: boolean,
  alpha: number,
  growthOf: (index: number) => number,
) {
  const pad = Math.max(12, 0.12 * size)
  const x1 = Math.round(left - pad)
  const x2 = Math.round(right + pad)
  const width = (pen.context.canvas.width - 2 * pen.bleed) / pen.ratio
  const after = width - x2 > x1
  for (const [index, { y, label: name }] of lines.entries()) {
    const growth = growthOf(index)
    if (growth <= 0.001) continue
    const start = { x: x1, y }
    const end = { x: x1 + (x2 - x1) * growth, y }
    line(pen, start, end, 0.4 * alpha)
    square(pen, start, 3, 0.9 * alpha)
    square(pen, end, 3, 0.9 * alpha)
    if (!labels) continue
    const at = { x: after ? x2 + 8 : x1 - 8, y }
    label(pen, name, at, 0.62 * alpha * smoothstep(0.7, 1, growth), after ? 'left' : 'right', 'middle')
  }
}

/** How far a line has grown in the intro, and how much of the lines is left at its end. */
export const lineGrowth = (index: number, progress: number) =>
  smoothstep(0.02 + 0.04 * index, 0.2 + 0.04 * index, progress)
export const linesLeft = (progress: number) => 1 - smoothstep(0.84, 1, progress)

/** How a letter fills, by its place in the text: 0 for the first, 1 for the last. */
export const fillingAt = (progress: number, lead: number) => ({
  full: progress >= 0.72 + 0.28 * lead,
  outline: smoothstep(0.08 + 0.2 * lead, 0.22 + 0.2 * lead, progress),
  level: clamp01((progress - 0.24 - 0.28 * lead) / 0.48),
})

/** The filled part of a band, from its top to its bottom. */
export function filled({ y0, y1, up, order }: FillBand, level: number): [number, number] {
  const height = (y1 - y0) * smoothstep(0.3 * order, 0.3 * order + 0.4, level)
  return up ? [y1 - height, y1] : [y0, y0 + height]
}

export function drawFilling(
  pen: Pen,
  letter: GlyphState,
  bands: readonly FillBand[],
  { outline, level }: { outline: number; level: number },
) {
  const { context, ratio } = pen
  const { image, left, top } = letter.fill
  const x = Math.round(left * ratio) - 2
  const width = image.width + 4
  const inside = new Path2D()
  for (const band of bands) {
    const [from, to] = filled(band, level).map(y => Math.round(y * ratio)) as [number, number]
    if (to > from) inside.rect(x, from, width, to - from)
  }
  const outside = new Path2D(inside)
  outside.rect(x, Math.round(top * ratio) - 2, width, image.height + 4)

  context.save()
  context.clip(outside, 'evenodd')
  place(pen, letter.dashes, letter.offset, outline)
  context.restore()
  context.save()
  context.clip(inside)
  place(pen, letter.fill, letter.offset, 1)
  context.restore()
}
