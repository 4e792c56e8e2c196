/** The lines that the font is built on, and the intro in which the letters fill up between them. */
import type { GlyphState } from './letters'
import { clamp01, smoothstep } from './motion'
import { label, line, type Pen, place, square } from './pen'
import type { FillBand, WordLayout } from './word'

interface LinesLook {
  hasLabels: boolean
  alpha: number
  /** How much of a line there is by its index: from 0 to 1, beginning on the left. */
  growthOf: (index: number) => number
}

export function drawLines(
  pen: Pen,
  { left, right, size, lines }: WordLayout,
  { hasLabels, alpha, growthOf }: LinesLook,
) {
  const overhang = Math.max(12, 0.12 * size)
  const x1 = Math.round(left - overhang)
  const x2 = Math.round(right + overhang)
  const containerWidth = (pen.context.canvas.width - 2 * pen.bleed) / pen.ratio
  const hasMoreRoomRight = containerWidth - x2 > x1
  for (const [index, { y, label: name }] of lines.entries()) {
    const growth = growthOf(index)
    if (growth <= 0.001) continue
    const start = { x: x1, y }
    const end = { x: x1 + (x2 - x1) * growth, y }
    line(pen, start, end, 0.4 * alpha)
    square(pen, start, 3, 0.9 * alpha)
    square(pen, end, 3, 0.9 * alpha)
    if (!hasLabels) continue
    label(pen, name, {
      at: { x: hasMoreRoomRight ? x2 + 8 : x1 - 8, y },
      alpha: 0.62 * alpha * smoothstep(0.7, 1, growth),
      align: hasMoreRoomRight ? 'left' : 'right',
      baseline: 'middle',
    })
  }
}

/**
 * How much of a line there is in the intro: they grow one after the other. `progress`, here and below, is how much of the intro has
 * passed: from 0 to 1.
 */
export const lineGrowth = (index: number, progress: number) =>
  smoothstep(0.02 + 0.04 * index, 0.2 + 0.04 * index, progress)

/** The lines fade out when the intro comes to its end. */
export const linesAlpha = (progress: number) => 1 - smoothstep(0.84, 1, progress)

interface Filling {
  /** Whether there is nothing left to fill. */
  isFull: boolean
  /** The alpha of the part that isn't filled yet, which shows as an outline. */
  outline: number
  /** From empty (0) to filled (1). */
  level: number
}

/** `lead` is the letter's place in the text: 0 for the first, 1 for the last. */
export const fillingAt = (progress: number, lead: number): Filling => ({
  isFull: progress >= 0.72 + 0.28 * lead,
  outline: smoothstep(0.08 + 0.2 * lead, 0.22 + 0.2 * lead, progress),
  level: clamp01((progress - 0.24 - 0.28 * lead) / 0.48),
})

/** The filled part of a band. */
export function filledPart({ y0, y1, up, order }: FillBand, level: number): { top: number; bottom: number } {
  const height = (y1 - y0) * smoothstep(0.3 * order, 0.3 * order + 0.4, level)
  return up ? { top: y1 - height, bottom: y1 } : { top: y0, bottom: y0 + height }
}

export function drawFilling(
  pen: Pen,
  letter: GlyphState,
  bands: readonly FillBand[],
  { outline, level }: Pick<Filling, 'outline' | 'level'>,
) {
  const { context, ratio } = pen
  const { image, left, top } = letter.fill
  const x = Math.round(left * ratio) - 2
  const width = image.width + 4

  const filledArea = new Path2D()
  for (const band of bands) {
    const part = filledPart(band, level)
    const partTop = Math.round(part.top * ratio)
    const partBottom = Math.round(part.bottom * ratio)
    if (partBottom > partTop) filledArea.rect(x, partTop, width, partBottom - partTop)
  }
  // With "evenodd", what lies in both the whole and the filled area is left out.
  const emptyArea = new Path2D(filledArea)
  emptyArea.rect(x, Math.round(top * ratio) - 2, width, image.height + 4)

  context.save()
  context.clip(emptyArea, 'evenodd')
  place(pen, letter.dashes, letter.offset, outline)
  context.restore()
  context.save()
  context.clip(filledArea)
  place(pen, letter.fill, letter.offset, 1)
  context.restore()
}
