// Draws smooth curves through the steps that the edge of a shape has between pixels, with as few pieces as will do.

export interface Point {
  x: number
  y: number
}

/** A quadratic curve. Without `control`, it is a straight line. */
export interface Segment {
  from: Point
  control: Point | null
  to: Point
}

/** How many points of the edge to either side tell whether a point is a corner. */
const CORNER_REACH = 6
/** An edge that turns by more than 40 degrees has a corner. */
const CORNER_COSINE = Math.cos((40 / 180) * Math.PI)
/** So many points from a corner, the pixels are rounded off, and don't say where its tip is. */
const BLUNTED = 3
/** How many points of the edge to either side say where the tip of a corner is. */
const SIDE_LENGTH = 14
/** A point's true place is the mean of so many points to either side. */
const SMOOTHED = 4
/** How many pixels a curve may lie beside the points. */
const TOLERANCE = 0.6
/** In points. */
const LONG_EDGE = 100

/** The curves along a closed edge. */
export function curvesOf(edge: readonly Point[]): Segment[] {
  const pointsBetween = (from: number, to: number) =>
    Array.from(
      { length: Math.max(0, to - from + 1) },
      (_, step) => edge[(from + step + edge.length) % edge.length]!,
    )
  const corners = cornersOf(edge)
  if (!corners.length) {
    // The curves may begin anywhere. The edge is gone around a little further, so that it is as smooth there.
    const around = pointsBetween(0, edge.length + 2 * SMOOTHED)
    return fittedCurves(smoothed(around).slice(SMOOTHED, -SMOOTHED))
  }

  const next = (index: number) => corners[index + 1] ?? corners[0]! + edge.length
  const previous = (index: number) => corners[index - 1] ?? corners.at(-1)! - edge.length
  const tips = corners.map((corner, index) => {
    const nearestCorner = Math.min(corner - previous(index), next(index) - corner)
    const reach = Math.min(SIDE_LENGTH, Math.floor(nearestCorner / 2))
    const cornerPoint = edge[corner]!
    if (reach < 2 * BLUNTED) return cornerPoint
    const tip = crossing(
      pointsBetween(corner - reach, corner - BLUNTED),
      pointsBetween(corner + BLUNTED, corner + reach),
    )
    return tip && distanceOf(tip, cornerPoint) <= BLUNTED ? tip : cornerPoint
  })
  return corners.flatMap((corner, index) => {
    const inner = pointsBetween(corner + BLUNTED, next(index) - BLUNTED)
    return fittedCurves(smoothed([tips[index]!, ...inner, tips[(index + 1) % tips.length]!]))
  })
}

const distanceOf = (one: Point, other: Point): number => Math.hypot(one.x - other.x, one.y - other.y)

/** Where two stretches of an edge would meet if they went straight on. Null: they are parallel. */
function crossing(one: readonly Point[], other: readonly Point[]): Point | null {
  const lineThrough = (points: readonly Point[]) => {
    const half = Math.ceil(points.length / 2)
    const from = meanOf(points.slice(0, half))
    const to = meanOf(points.slice(-half))
    return { from, x: to.x - from.x, y: to.y - from.y }
  }
  const first = lineThrough(one)
  const second = lineThrough(other)
  const turn = first.x * second.y - first.y * second.x
  if (!turn) return null
  const share = ((second.from.x - first.from.x) * second.y - (second.from.y - first.from.y) * second.x) / turn
  return { x: first.from.x + share * first.x, y: first.from.y + share * first.y }
}

const meanOf = (points: readonly Point[]): Point => ({
  x: points.reduce((sum, { x }) => sum + x, 0) / points.length,
  y: points.reduce((sum, { y }) => sum + y, 0) / points.length,
})

/** Takes the steps out of the edge. Both ends stay where they are. */
function smoothed(points: readonly Point[]): Point[] {
  return points.map((_, index) => {
    const reach = Math.min(SMOOTHED, index, points.length - 1 - index)
    return meanOf(points.slice(index - reach, index + reach + 1))
  })
}

/** The places of the corners along the edge. */
function cornersOf(edge: readonly Point[]): number[] {
  const pointAt = (index: number) => edge[(index + edge.length) % edge.length]!
  /** For each point, the cosine of the angle by which the edge turns there: 1 goes straight on. */
  const cosines = edge.map((point, index) => {
    const before = pointAt(index - CORNER_REACH)
    const after = pointAt(index + CORNER_REACH)
    const inX = point.x - before.x
    const inY = point.y - before.y
    const outX = after.x - point.x
    const outY = after.y - point.y
    return (inX * outX + inY * outY) / (Math.hypot(inX, inY) * Math.hypot(outX, outY) || 1)
  })

  // Around a corner, several points turn. Only the sharpest of them counts.
  const corners: number[] = []
  cosines.forEach((cosine, index) => {
    if (cosine > CORNER_COSINE) return
    const last = corners.at(-1)
    if (last === undefined || index - last > CORNER_REACH) corners.push(index)
    else if (cosine < cosines[last]!) corners[corners.length - 1] = index
  })

  // The last corner may be the same as the first: the edge ends where it began.
  const first = corners[0]
  const last = corners.at(-1)
  if (first !== undefined && last !== first && first + edge.length - last! <= CORNER_REACH) {
    const isFirstSharper = cosines[first]! <= cosines[last!]!
    if (isFirstSharper) corners.pop()
    else corners.shift()
  }
  return corners
}

/** A single line or curve if that is close enough to the points, or else one for each half. */
function fittedCurves(points: readonly Point[]): Segment[] {
  const from = points[0]!
  const to = points.at(-1)!
  const straight = { from, control: null, to }
  // A line that hardly rises has long steps, and its ends may be anywhere on them.
  const tolerance = points.length > LONG_EDGE ? 1.5 * TOLERANCE : TOLERANCE
  const isStraight = points.length < 4 || points.every(point => offLine(point, from, to) <= tolerance)
  if (isStraight) return [straight]

  const { control, worst, off } = curveThrough(points)
  if (off <= TOLERANCE) return [{ from, control, to }]

  // Parted where the curve is furthest off, but not close to an end: pieces of like length meet without a kink.
  const quarter = Math.ceil(points.length / 4)
  const middle = Math.min(points.length - 1 - quarter, Math.max(quarter, worst))
  return [...fittedCurves(points.slice(0, middle + 1)), ...fittedCurves(points.slice(middle))]
}

function offLine(point: Point, from: Point, to: Point): number {
  const x = to.x - from.x
  const y = to.y - from.y
  const length = Math.hypot(x, y)
  if (!length) return distanceOf(point, from)
  return Math.abs((point.x - from.x) * y - (point.y - from.y) * x) / length
}

/**
 * The curve between the ends whose squared distances to the points are the least. `worst` is the place of the point that is furthest from it, and
 * `off` its distance.
 */
function curveThrough(points: readonly Point[]): { control: Point; worst: number; off: number } {
  const from = points[0]!
  const to = points.at(-1)!
  const lengths = [0]
  for (let index = 1; index < points.length; index++) {
    lengths.push(lengths[index - 1]! + distanceOf(points[index]!, points[index - 1]!))
  }
  /** How far along the curve each point is, from 0 to 1. */
  const shares = lengths.map(length => length / lengths.at(-1)!)

  let x = 0
  let y = 0
  let weight = 0
  points.forEach((point, index) => {
    const share = shares[index]!
    const pull = 2 * share * (1 - share)
    x += pull * (point.x - (1 - share) ** 2 * from.x - share ** 2 * to.x)
    y += pull * (point.y - (1 - share) ** 2 * from.y - share ** 2 * to.y)
    weight += pull ** 2
  })
  const control = { x: x / weight, y: y / weight }

  let worst = 0
  let off = 0
  points.forEach((point, index) => {
    const share = shares[index]!
    const onCurve = (axis: 'x' | 'y') =>
      (1 - share) ** 2 * from[axis] + 2 * share * (1 - share) * control[axis] + share ** 2 * to[axis]
    const distance = Math.hypot(point.x - onCurve('x'), point.y - onCurve('y'))
    if (distance > off) {
      worst = index
      off = distance
    }
  })
  return { control, worst, off }
}
