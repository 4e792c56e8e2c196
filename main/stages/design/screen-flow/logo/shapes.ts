// Takes a logo apart into filled paths, the one form in which Pen.dev shows it exactly. A logo with anything else in it is
// left to the agent: half of a logo, or a black one, would be in every screen.

import { type DrawnShape, drawingOf, everyElement, hexOfColor, readSvg, type SvgElement } from '../../logos'

interface LogoShape {
  /** Path data, in the coordinates of the view box. */
  d: string
  /** "#1D4ED8" */
  fill: string
  evenodd: boolean
}

export interface LogoShapes {
  /** The drawing's corner, its width and its height. */
  viewBox: [number, number, number, number]
  shapes: LogoShape[]
}

/** Elements that a filled path can't stand for. */
const REFUSED = new Set('style text image use mask clipPath filter pattern polyline line'.split(' '))
/** Properties that Pen.dev's paths don't have, with the values that change nothing. */
const NEUTRAL_VALUES = Object.entries({
  transform: /^none$/,
  opacity: /^1$/,
  'fill-opacity': /^1$/,
  'stroke-opacity': /^1$/,
  display: /^(?!none)/,
  visibility: /^visible$/,
  filter: /^none$/,
  mask: /^none$/,
  'clip-path': /^none$/,
})
/** Traced marks have such a stroke in the color of the fill, against gaps between their layers. */
const THIN_STROKE = 0.25

/** Null: the logo has something that paths can't show, or nothing to be seen. */
export function logoShapes(svg: string): LogoShapes | null {
  const tree = readSvg(svg)
  if (!tree) return null
  try {
    const { ownLook, shapesIn } = drawingOf(tree)
    const isPlain = (element: SvgElement) => {
      const look = ownLook(element)
      return NEUTRAL_VALUES.every(([name, neutral]) => look[name] === undefined || neutral.test(look[name]))
    }
    if (!everyElement(tree.root).every(element => !REFUSED.has(element.name) && isPlain(element))) return null
    const viewBox = viewBoxOf(tree.root.attributes)
    const shapes = shapesIn(tree.root).flatMap(shapeOf)
    return shapes.length ? { viewBox, shapes } : null
  } catch {
    return null
  }
}

function viewBoxOf({ viewBox, width, height }: SvgElement['attributes']): LogoShapes['viewBox'] {
  const numbers = (viewBox ?? '')
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number)
  const box = numbers.length === 4 ? numbers : [0, 0, Number(width), Number(height)]
  const [left = 0, top = 0, boxWidth = 0, boxHeight = 0] = box
  if (!box.every(Number.isFinite) || boxWidth <= 0 || boxHeight <= 0) throw new Error('It has no size.')
  return [left, top, boxWidth, boxHeight]
}

function shapeOf({ d, look }: DrawnShape): LogoShape[] {
  const fill = colorOf(look.fill ?? 'black')
  const stroke = colorOf(look.stroke ?? 'none')
  const strokeWidth = Number.parseFloat(look['stroke-width'] ?? '1')
  if (stroke && strokeWidth > 0 && !(stroke === fill && strokeWidth <= THIN_STROKE)) {
    throw new Error('A stroke is no filled path.')
  }
  return fill ? [{ d, fill, evenodd: look['fill-rule'] === 'evenodd' }] : []
}

/** Colors without transparency, which Pen.dev's paths don't have. */
const PLAIN_COLOR = /^(?:#[\da-f]+|black|white|rgb\(\s*\d+[\s,]+\d+[\s,]+\d+\s*\))$/i

/** Null: no color. Throws for one that can't be read, such as a gradient. */
function colorOf(value: string): string | null {
  if (/^(?:none|transparent)$/i.test(value)) return null
  const hex = PLAIN_COLOR.test(value) && hexOfColor(value)
  if (!hex) throw new Error(`${value} is no plain color.`)
  return hex
}
