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

const REFUSED = new Set('style text image use mask clipPath filter pattern polyline line'.split(' '))
/** No path has these. With such a value they change nothing. */
const NEUTRAL = Object.entries({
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
const THIN = 0.25

/** Null: the logo has something that paths can't show, or nothing to be seen. */
export function logoShapes(svg: string): LogoShapes | null {
  const tree = readSvg(svg)
  if (!tree) return null
  try {
    const { ownLook, shapesIn } = drawingOf(tree)
    const isPlain = (element: SvgElement) => {
      const look = ownLook(element)
      return NEUTRAL.every(([name, neutral]) => look[name] === undefined || neutral.test(look[name]))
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
  const box = (viewBox ?? '')
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number)
  const [x = 0, y = 0, w = 0, h = 0] = box.length === 4 ? box : [0, 0, Number(width), Number(height)]
  if (![x, y, w, h].every(Number.isFinite) || w <= 0 || h <= 0) throw new Error('It has no size.')
  return [x, y, w, h]
}

function shapeOf({ d, look }: DrawnShape): LogoShape[] {
  const fill = colorOf(look.fill ?? 'black')
  const stroke = colorOf(look.stroke ?? 'none')
  const strokeWidth = Number.parseFloat(look['stroke-width'] ?? '1')
  if (stroke && strokeWidth > 0 && !(stroke === fill && strokeWidth <= THIN)) {
    throw new Error('A stroke is no filled path.')
  }
  return fill ? [{ d, fill, evenodd: look['fill-rule'] === 'evenodd' }] : []
}

/** Without transparency: a path has none. */
const PLAIN = /^(?:#[\da-f]+|black|white|rgb\(\s*\d+[\s,]+\d+[\s,]+\d+\s*\))$/i

/** Null: no color. Throws for one that can't be read, such as a gradient. */
function colorOf(value: string): string | null {
  if (/^(?:none|transparent)$/i.test(value)) return null
  const hex = PLAIN.test(value) && hexOfColor(value)
  if (!hex) throw new Error(`${value} is no plain color.`)
  return hex
}
