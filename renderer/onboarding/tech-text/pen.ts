/** Draws on whole pixels of the display, so that nothing blurs. Places and sizes are CSS pixels. */
import type { GlyphSprite } from './sprites'
import type { Box, Point } from './word'

export interface Pen {
  /** The canvas has the accent's colors, and the display's pixels as units, counted from the container's corner. */
  context: CanvasRenderingContext2D
  ratio: number
  /** How many of those pixels the canvas reaches out of the container on each side. */
  bleed: number
}

const LABEL_FONT = '10px ui-monospace, SFMono-Regular, Menlo, Consolas, monospace'

export function place(
  { context, ratio }: Pen,
  { image, left, top }: GlyphSprite,
  offset: Point,
  alpha: number,
) {
  context.globalAlpha = alpha
  context.drawImage(image, Math.round((left + offset.x) * ratio), Math.round((top + offset.y) * ratio))
}

/** A line of one CSS pixel, and where its middle lies so that it covers whole pixels. */
const lineOf = (ratio: number) => Math.max(1, Math.round(ratio))
const snap = (value: number, ratio: number) => {
  const half = (lineOf(ratio) % 2) / 2
  return Math.round(value * ratio - half) + half
}

export function rectangle({ context, ratio }: Pen, { x1, y1, x2, y2 }: Box, alpha: number) {
  const left = snap(x1, ratio)
  const top = snap(y1, ratio)
  context.globalAlpha = alpha
  context.lineWidth = lineOf(ratio)
  context.strokeRect(left, top, snap(x2, ratio) - left, snap(y2, ratio) - top)
}

export function line({ context, ratio }: Pen, from: Point, to: Point, alpha: number, dashes: number[] = []) {
  context.globalAlpha = alpha
  context.lineWidth = lineOf(ratio)
  context.setLineDash(dashes.map(length => length * ratio))
  context.beginPath()
  context.moveTo(snap(from.x, ratio), snap(from.y, ratio))
  context.lineTo(snap(to.x, ratio), snap(to.y, ratio))
  context.stroke()
  context.setLineDash([])
}

/** Whether a square lies on the canvas as a whole. */
export function fits({ context, ratio, bleed }: Pen, { x, y }: Point, size: number): boolean {
  const edge = (size / 2) * ratio - bleed
  const { width, height } = context.canvas
  const right = width - 2 * bleed - edge
  const bottom = height - 2 * bleed - edge
  return x * ratio >= edge && y * ratio >= edge && x * ratio <= right && y * ratio <= bottom
}

export function square(
  { context, ratio }: Pen,
  { x, y }: Point,
  size: number,
  alpha: number,
  hollow = false,
) {
  const edge = Math.max(1, Math.round(size * ratio))
  const left = Math.round(x * ratio - edge / 2)
  const top = Math.round(y * ratio - edge / 2)
  context.globalAlpha = alpha
  if (!hollow) return context.fillRect(left, top, edge, edge)
  const width = lineOf(ratio)
  context.lineWidth = width
  context.strokeRect(left + width / 2, top + width / 2, edge - width, edge - width)
}

export function label(
  { context, ratio }: Pen,
  text: string,
  { x, y }: Point,
  alpha: number,
  align: CanvasTextAlign = 'left',
  baseline: CanvasTextBaseline = 'bottom',
) {
  context.save()
  context.scale(ratio, ratio)
  context.globalAlpha = alpha
  context.font = LABEL_FONT
  context.textAlign = align
  context.textBaseline = baseline
  context.fillText(text, x, y)
  context.restore()
}
