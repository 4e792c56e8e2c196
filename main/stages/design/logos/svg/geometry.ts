// Turns plain shapes, such as rectangles and circles, into path data.

import { numbersOf } from './lengths'
import type { SvgElement } from './tree'

/**
 * `read` gives as many numbers as it gets names. The cast doesn't check that there are four.
 */
type FourNumbers = [number, number, number, number]

/** Null: the element draws nothing. Throws when it can't be read, since a part of the logo would be missing without a word. */
export function geometryOf({ name, attributes }: SvgElement): string | null {
  const read = (...names: string[]) => {
    // A missing attribute counts as 0, but one with a unit, such as "5px", becomes NaN and throws.
    const values = names.map(name => Number(attributes[name] ?? 0))
    if (!values.every(Number.isFinite)) throw new Error(`The size of a ${name} can’t be read.`)
    return values as FourNumbers
  }
  switch (name) {
    case 'path':
      return attributes.d?.replace(/\s+/g, ' ').trim() || null
    case 'rect':
      return rectangle(read('x', 'y', 'width', 'height'), Number(attributes.rx ?? attributes.ry ?? 0))
    case 'circle':
      // The radius is read twice, so that a circle is an ellipse with equal radii.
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
      const isClosed = name === 'polygon'
      // The first point is split off for the "M". "0,0 9,0 9,9" leaves four numbers, so two other
      // points, and becomes "M0 0L9 0 9 9Z".
      const [startX, startY, ...otherNumbers] = numbersOf(points)
      const isReadable = otherNumbers.length % 2 === 0 && /^[\d\s,.e+-]*$/i.test(points)
      if (!isReadable) throw new Error('A point can’t be read.')
      const otherPoints = otherNumbers.length / 2
      // A polygon needs three points in all, a polyline two. An empty list ends here as well, and
      // draws nothing.
      if (otherPoints < (isClosed ? 2 : 1)) return null
      return `M${startX} ${startY}L${otherNumbers.join(' ')}${isClosed ? 'Z' : ''}`
    }
    default:
      return null
  }
}

/** `cornerRadius`: 0 for a rectangle with sharp corners. */
function rectangle([left, top, width, height]: FourNumbers, cornerRadius: number): string | null {
  if (!(width > 0 && height > 0)) return null
  const right = left + width
  const bottom = top + height
  // Corners can't take more than half of a side: in a rectangle of 10 by 4, a radius of 5 becomes
  // 2, and the upright sides shrink to nothing.
  const radius = Math.min(cornerRadius, width / 2, height / 2)
  if (!(radius > 0)) return `M${left} ${top}H${right}V${bottom}H${left}Z`

  const arcTo = (x: number, y: number) => `A${radius} ${radius} 0 0 1 ${x} ${y}`
  // Clockwise from the end of the top left corner. Each arc starts where the line before it stops,
  // so the order matters.
  return [
    `M${left + radius} ${top}H${right - radius}${arcTo(right, top + radius)}`,
    `V${bottom - radius}${arcTo(right - radius, bottom)}`,
    `H${left + radius}${arcTo(left, bottom - radius)}`,
    `V${top + radius}${arcTo(left + radius, top)}Z`,
  ].join('')
}

function ellipse([centerX, centerY, radiusX, radiusY]: FourNumbers): string | null {
  if (!(radiusX > 0 && radiusY > 0)) return null
  const left = centerX - radiusX
  // Two halves are needed, since an arc that ends at its own start draws nothing. With center 5
  // and radius 3, the path goes from 2 to 8 and back. Both halves turn the same way, so they lie
  // on opposite sides.
  const halfTo = (x: number) => `A${radiusX} ${radiusY} 0 1 0 ${x} ${centerY}`
  return `M${left} ${centerY}${halfTo(centerX + radiusX)}${halfTo(left)}Z`
}
