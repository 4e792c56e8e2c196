// The outlines of plain shapes, as path data.

import { numbersOf } from './lengths'
import type { SvgElement } from './tree'

/** Null: the element draws nothing. Throws when it can't be read: a part of the logo would be missing. */
export function geometryOf({ name, attributes }: SvgElement): string | null {
  const read = (...names: string[]) => {
    const values = names.map(name => Number(attributes[name] ?? 0))
    if (!values.every(Number.isFinite)) throw new Error(`The size of a ${name} can’t be read.`)
    return values as [number, number, number, number]
  }
  switch (name) {
    case 'path':
      return attributes.d?.replace(/\s+/g, ' ').trim() || null
    case 'rect':
      return rectangle(read('x', 'y', 'width', 'height'), Number(attributes.rx ?? attributes.ry ?? 0))
    case 'circle':
      return ellipse(read('cx', 'cy', 'r', 'r'))
    case 'ellipse':
      return ellipse(read('cx', 'cy', 'rx', 'ry'))
    case 'line': {
      const [x1, y1, x2, y2] = read('x1', 'y1', 'x2', 'y2')
      return `M${x1} ${y1}L${x2} ${y2}`
    }
    case 'polyline':
    case 'polygon': {
      const { points = '' } = attributes
      const [x, y, ...others] = numbersOf(points)
      if (others.length % 2 || !/^[\d\s,.e+-]*$/i.test(points)) throw new Error('A point can’t be read.')
      if (others.length < (name === 'polygon' ? 4 : 2)) return null
      return `M${x} ${y}L${others.join(' ')}${name === 'polygon' ? 'Z' : ''}`
    }
    default:
      return null
  }
}

function rectangle([x, y, w, h]: [number, number, number, number], radius: number): string | null {
  if (!(w > 0 && h > 0)) return null
  const right = x + w
  const bottom = y + h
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
