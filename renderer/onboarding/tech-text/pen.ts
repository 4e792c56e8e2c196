/** Draws on whole pixels of the display, so that nothing blurs. Places and sizes are CSS pixels. */
import type { GlyphSprite } from './sprites'
import type { Box, Point } from './word'

export interface Pen {
  /** It fills and strokes in the accent's color. Its units are the display's pixels, from the container's corner. */
  context: CanvasRenderingContext2D
  /** How many pixels of the display there are for one CSS pixel. */
  ratio: number
  /** How many of the display's pixels the canvas reaches out of the container on each side. */
  bleed: number
}

const LABEL_FONT = '10px ui-monospace, SFMono-Regular, Menlo, Consolas, monospace'

/** Puts a letter's picture at its place, moved by an offset. */
export function place(
  { context, ratio }: Pen,
  { image, left, top }: GlyphSprite,
  offset: Point,
  alpha: number,
) {
  context.globalAlpha = alpha
  context.drawImage(image, Math.round((left + offset.x) * ratio), Math.round((top + offset.y) * ratio))
}

/** How many pixels wide a line of one CSS pixel is. */
const lineWidthFor = (ratio: number) => Math.max(1, Math.round(ratio))

/** The nearest place for the middle of such a line at which it covers whole pixels. */
const snap = (value: number, ratio: number) => {
  const half = (lineWidthFor(ratio) % 2) / 2
  return Math.round(value * ratio - half) + half
}

export function rectangle({ context, ratio }: Pen, { x1, y1, x2, y2 }: Box, alpha: number) {
  const left = snap(x1, ratio)
  const top = snap(y1, ratio)
  context.globalAlpha = alpha
  context.lineWidth = lineWidthFor(ratio)
  context.strokeRect(left, top, snap(x2, ratio) - left, snap(y2, ratio) - top)
}

/** `dashes` are the lengths of dash and gap in CSS pixels; without them, the line is solid. */
export function line({ context, ratio }: Pen, from: Point, to: Point, alpha: number, dashes: number[] = []) {
  context.globalAlpha = alpha
  context.lineWidth = lineWidthFor(ratio)
  context.setLineDash(dashes.map(length => length * ratio))
  context.beginPath()
  context.moveTo(snap(from.x, ratio), snap(from.y, ratio))
  context.lineTo(snap(to.x, ratio), snap(to.y, ratio))
  context.stroke()
  context.setLineDash([])
}

/** Whether a square lies on the canvas as a whole. */
export function fits({ context, ratio, bleed }: Pen, { x, y }: Point, size: number): boolean {
  const { width, height } = context.canvas
  const least = (size / 2) * ratio - bleed
  const greatestX = width - 2 * bleed - least
  const greatestY = height - 2 * bleed - least
  return x * ratio >= least && y * ratio >= least && x * ratio <= greatestX && y * ratio <= greatestY
}

/** Draws a square around its middle. */
export function square(
  { context, ratio }: Pen,
  { x, y }: Point,
  size: number,
  alpha: number,
  { isHollow = false } = {},
) {
  const edge = Math.max(1, Math.round(size * ratio))
  const left = Math.round(x * ratio - edge / 2)
  const top = Math.round(y * ratio - edge / 2)
  context.globalAlpha = alpha
  if (!isHollow) return context.fillRect(left, top, edge, edge)

  const width = lineWidthFor(ratio)
  context.lineWidth = width
  context.strokeRect(left + width / 2, top + width / 2, edge - width, edge - width)
}

interface LabelLook {
  at: Point
  alpha: number
  /** Which part of the text stands at that point. */
  align?: CanvasTextAlign
  baseline?: CanvasTextBaseline
}

export function label(
  { context, ratio }: Pen,
  text: string,
  { at, alpha, align = 'left', baseline = 'bottom' }: LabelLook,
) {
  context.save()
  context.scale(ratio, ratio)
  context.globalAlpha = alpha
  context.font = LABEL_FONT
  context.textAlign = align
  context.textBaseline = baseline
  context.fillText(text, at.x, at.y)
  context.restore()
}
