// Takes a logo apart into filled paths, the one form in which Pen.dev shows it exactly. A logo with anything else in it is
// left to the agent: half of a logo, or a black one, would be in every screen.

import { SaxesParser } from 'saxes'
import { hexOfColor } from '../../logos'

export interface LogoShape {
  /** Path data, in the coordinates of the view box. */
  d: string
  /** "#1D4ED8" */
  fill: string
  evenodd: boolean
}

export interface LogoShapes {
  /** Its corner, its width and its height. */
  viewBox: [number, number, number, number]
  shapes: LogoShape[]
}

const REFUSED = new Set(
  'style text image use mask clippath filter pattern foreignobject line polyline'.split(' '),
)
/** What stands in them isn't drawn. */
const UNSEEN = new Set(['defs', 'symbol', 'marker', 'title', 'desc', 'metadata'])
/** No path has these. With such a value they change nothing. */
const NEUTRAL = {
  transform: /^none$/,
  opacity: /^1$/,
  'fill-opacity': /^1$/,
  'stroke-opacity': /^1$/,
  display: /^(?!none)/,
  visibility: /^visible$/,
  filter: /^none$/,
  mask: /^none$/,
  'clip-path': /^none$/,
}
/** Traced marks have such a stroke in the color of the fill, against gaps between their layers. */
const THIN = 0.25

/** How a shape is painted, unless it says so itself. */
interface Paint {
  /** Null: not at all. */
  fill: string | null
  evenodd: boolean
  stroke: string | null
  strokeWidth: number
  isSeen: boolean
}

const FIRST: Paint = { fill: '#000000', evenodd: false, stroke: null, strokeWidth: 1, isSeen: true }

type Attributes = Record<string, string>

/** Null: the logo has something that paths can't show, or nothing to be seen. */
export function logoShapes(svg: string): LogoShapes | null {
  const shapes: LogoShape[] = []
  const open: Paint[] = []
  let viewBox: LogoShapes['viewBox'] | null = null
  const parser = new SaxesParser()
  parser.on('opentag', ({ name, attributes }) => {
    const tag = name.toLowerCase()
    if (REFUSED.has(tag) || (tag === 'svg') !== !open.length) throw new Error(`<${tag}> is no path.`)
    viewBox ??= viewBoxOf(attributes)
    const paint = paintOf(tag, attributes, open.at(-1) ?? FIRST)
    open.push(paint)
    const d = paint.isSeen && geometryOf(tag, attributes)
    if (!d) return
    const { fill, evenodd, stroke, strokeWidth } = paint
    if (stroke && strokeWidth > 0 && !(stroke === fill && strokeWidth <= THIN))
      throw new Error('A stroke is no filled path.')
    if (fill) shapes.push({ d, fill, evenodd })
  })
  parser.on('closetag', () => void open.pop())
  try {
    parser.write(svg).close()
  } catch {
    return null
  }
  return viewBox && shapes.length ? { viewBox, shapes } : null
}

function viewBoxOf({ viewBox, width, height }: Attributes): LogoShapes['viewBox'] {
  const box = numbersOf(viewBox)
  const [x = 0, y = 0, w = 0, h = 0] = box.length === 4 ? box : [0, 0, Number(width), Number(height)]
  if (![x, y, w, h].every(Number.isFinite) || w <= 0 || h <= 0) throw new Error('It has no size.')
  return [x, y, w, h]
}

const numbersOf = (text = '') =>
  text
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number)

function paintOf(tag: string, attributes: Attributes, parent: Paint): Paint {
  const style = new Map(
    attributes.style?.split(';').map(rule => {
      const [name = '', ...value] = rule.split(':')
      return [name.trim().toLowerCase(), value.join(':').trim()] as const
    }),
  )
  // A rule in the style wins, as it does in a browser.
  const look = (name: string) => style.get(name) ?? attributes[name]
  for (const [name, neutral] of Object.entries(NEUTRAL)) {
    const value = look(name)
    if (value !== undefined && !neutral.test(value)) throw new Error(`A path has no ${name}.`)
  }
  const [fill, rule, stroke, width] = ['fill', 'fill-rule', 'stroke', 'stroke-width'].map(look)
  return {
    fill: fill === undefined ? parent.fill : colorOf(fill),
    evenodd: rule === undefined ? parent.evenodd : rule === 'evenodd',
    stroke: stroke === undefined ? parent.stroke : colorOf(stroke),
    strokeWidth: width === undefined ? parent.strokeWidth : Number.parseFloat(width),
    isSeen: parent.isSeen && !UNSEEN.has(tag),
  }
}

/** Without transparency: a path has none. */
const PLAIN = /^(?:#[\da-f]+|black|white|rgb\(\s*\d+[\s,]+\d+[\s,]+\d+\s*\))$/i

/** Null: no color. Throws for one that can't be read, such as a gradient. */
function colorOf(value: string): string | null {
  const text = value.trim()
  if (/^(?:none|transparent)$/i.test(text)) return null
  const hex = PLAIN.test(text) && hexOfColor(text)
  if (!hex) throw new Error(`${text} is no plain color.`)
  return hex
}

/** Path data. Null: the element draws nothing. Throws when it can't be read: a part of the logo would be missing. */
function geometryOf(tag: string, attributes: Attributes): string | null {
  const read = (...names: string[]) => {
    const values = names.map(name => Number(attributes[name] ?? 0))
    if (!values.every(Number.isFinite)) throw new Error(`The size of a ${tag} can’t be read.`)
    return values as [number, number, number, number]
  }
  switch (tag) {
    case 'path':
      return attributes.d?.replace(/\s+/g, ' ').trim() || null
    case 'rect':
      return rectangle(read('x', 'y', 'width', 'height'), Number(attributes.rx ?? attributes.ry ?? 0))
    case 'circle':
      return ellipse(read('cx', 'cy', 'r', 'r'))
    case 'ellipse':
      return ellipse(read('cx', 'cy', 'rx', 'ry'))
    case 'polygon': {
      const points = numbersOf(attributes.points)
      if (points.length < 6) return null
      if (points.length % 2 || !points.every(Number.isFinite)) throw new Error('A point can’t be read.')
      const [x, y, ...others] = points
      return `M${x} ${y}L${others.join(' ')}Z`
    }
    default:
      return null
  }
}

function rectangle([x, y, w, h]: [number, number, number, number], radius: number): string | null {
  if (!(w > 0 && h > 0)) return null
  const [right, bottom] = [x + w, y + h]
  const r = Math.min(radius, w / 2, h / 2)
  if (!(r > 0)) return `M${x} ${y}H${right}V${bottom}H${x}Z`
  const arc = `A${r} ${r} 0 0 1`
  return `M${x + r} ${y}H${right - r}${arc} ${right} ${y + r}V${bottom - r}${arc} ${right - r} ${bottom}H${x + r}${arc} ${x} ${bottom - r}V${y + r}${arc} ${x + r} ${y}Z`
}

function ellipse([cx, cy, rx, ry]: [number, number, number, number]): string | null {
  if (!(rx > 0 && ry > 0)) return null
  const half = `A${rx} ${ry} 0 1 0`
  return `M${cx - rx} ${cy}${half} ${cx + rx} ${cy}${half} ${cx - rx} ${cy}Z`
}
