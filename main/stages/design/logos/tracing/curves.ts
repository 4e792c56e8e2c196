// Draws a smooth line through the steps of a pixel's edge, with as few pieces as will do.

export interface Point {
  x: number
  y: number
}

/** `control` is there for a quadratic curve, else the line is straight. */
export interface Segment {
  from: Point
  control: Point | null
  to: Point
}

/** In points along the edge: what turns within so few is a corner. */
const REACH = 6
const CORNER = Math.cos((40 / 180) * Math.PI)
/** So close to a corner, its pixels are no guide to where it is. */
const BLUNT = 3
/** How much of the edge to either side is. */
const STRETCH = 14
/** How many steps to either side make a point's true place. */
const SMOOTHED = 4
/** In pixels, how far a line may lie beside them. */
const TOLERANCE = 0.6
const LONG = 100

/** The curves along a closed edge. */
export function curvesOf(edge: readonly Point[]): Segment[] {
  const around = (from: number, to: number) =>
    Array.from(
      { length: Math.max(0, to - from + 1) },
      (_, step) => edge[(from + step + edge.length) % edge.length]!,
    )
  const corners = cornersOf(edge)
  // Without a corner, it may begin anywhere.
  if (!corners.length) {
    return fitted(smoothed(around(0, edge.length + 2 * SMOOTHED)).slice(SMOOTHED, -SMOOTHED))
  }

  const next = (index: number) => corners[index + 1] ?? corners[0]! + edge.length
  const before = (index: number) => corners[index - 1] ?? corners.at(-1)! - edge.length
  const tips = corners.map((corner, index) => {
    const reach = Math.min(STRETCH, Math.floor(Math.min(corner - before(index), next(index) - corner) / 2))
    const there = edge[corner]!
    if (reach < 2 * BLUNT) return there
    const tip = crossing(around(corner - reach, corner - BLUNT), around(corner + BLUNT, corner + reach))
    return tip && Math.hypot(tip.x - there.x, tip.y - there.y) <= BLUNT ? tip : there
  })
  return corners.flatMap((corner, index) => {
    const inner = around(corner + BLUNT, next(index) - BLUNT)
    return fitted(smoothed([tips[index]!, ...inner, tips[(index + 1) % tips.length]!]))
  })
}

/** Where two stretches of an edge would meet if they went straight on. */
function crossing(one: readonly Point[], other: readonly Point[]): Point | null {
  const lineOf = (points: readonly Point[]) => {
    const half = Math.ceil(points.length / 2)
    const from = meanOf(points.slice(0, half))
    const to = meanOf(points.slice(-half))
    return { from, x: to.x - from.x, y: to.y - from.y }
  }
  const first = lineOf(one)
  const second = lineOf(other)
  const turn = first.x * second.y - first.y * second.x
  if (!turn) return null
  const along = ((second.from.x - first.from.x) * second.y - (second.from.y - first.from.y) * second.x) / turn
  return { x: first.from.x + along * first.x, y: first.from.y + along * first.y }
}

const meanOf = (points: readonly Point[]): Point => ({
  x: points.reduce((sum, { x }) => sum + x, 0) / points.length,
  y: points.reduce((sum, { y }) => sum + y, 0) / points.length,
})

/** Both ends stay where they are. */
function smoothed(points: readonly Point[]): Point[] {
  return points.map((_, at) => {
    const reach = Math.min(SMOOTHED, at, points.length - 1 - at)
    return meanOf(points.slice(at - reach, at + reach + 1))
  })
}

function cornersOf(edge: readonly Point[]): number[] {
  const at = (index: number) => edge[(index + edge.length) % edge.length]!
  const turns = edge.map((point, index) => {
    const before = at(index - REACH)
    const after = at(index + REACH)
    const ax = point.x - before.x
    const ay = point.y - before.y
    const bx = after.x - point.x
    const by = after.y - point.y
    return (ax * bx + ay * by) / (Math.hypot(ax, ay) * Math.hypot(bx, by) || 1)
  })
  const sharpest: number[] = []
  turns.forEach((turn, index) => {
    if (turn > CORNER) return
    const last = sharpest.at(-1)
    if (last === undefined || index - last > REACH) sharpest.push(index)
    else if (turn < turns[last]!) sharpest[sharpest.length - 1] = index
  })
  // The edge goes on where it began.
  const first = sharpest[0]
  const last = sharpest.at(-1)
  if (first !== undefined && last !== first && first + edge.length - last! <= REACH) {
    sharpest.splice(turns[first]! <= turns[last!]! ? -1 : 0, 1)
  }
  return sharpest
}

function fitted(points: readonly Point[]): Segment[] {
  const from = points[0]!
  const to = points.at(-1)!
  const straight = { from, control: null, to }
  // Lines that hardly rise have long steps, and their ends may be on any of them.
  const tolerance = points.length > LONG ? 1.5 * TOLERANCE : TOLERANCE
  if (points.length < 4 || points.every(point => offLine(point, from, to) <= tolerance)) return [straight]
  const { control, worst, off } = curveThrough(points)
  if (off <= TOLERANCE) return [{ from, control, to }]
  // Pieces of like length meet without a kink.
  const quarter = Math.ceil(points.length / 4)
  const middle = Math.min(points.length - 1 - quarter, Math.max(quarter, worst))
  return [...fitted(points.slice(0, middle + 1)), ...fitted(points.slice(middle))]
}

function offLine(point: Point, from: Point, to: Point): number {
  const x = to.x - from.x
  const y = to.y - from.y
  const length = Math.hypot(x, y)
  if (!length) return Math.hypot(point.x - from.x, point.y - from.y)
  return Math.abs((point.x - from.x) * y - (point.y - from.y) * x) / length
}

/** The curve between the ends whose squared distances to the points are the least. */
function curveThrough(points: readonly Point[]): { control: Point; worst: number; off: number } {
  const from = points[0]!
  const to = points.at(-1)!
  const lengths = [0]
  for (let at = 1; at < points.length; at++) {
    lengths.push(
      lengths[at - 1]! + Math.hypot(points[at]!.x - points[at - 1]!.x, points[at]!.y - points[at - 1]!.y),
    )
  }
  const shares = lengths.map(length => length / lengths.at(-1)!)
  let x = 0
  let y = 0
  let weight = 0
  points.forEach((point, at) => {
    const t = shares[at]!
    const pull = 2 * t * (1 - t)
    x += pull * (point.x - (1 - t) ** 2 * from.x - t ** 2 * to.x)
    y += pull * (point.y - (1 - t) ** 2 * from.y - t ** 2 * to.y)
    weight += pull ** 2
  })
  const control = { x: x / weight, y: y / weight }
  let worst = 0
  let off = 0
  points.forEach((point, at) => {
    const t = shares[at]!
    const on = (axis: 'x' | 'y') =>
      (1 - t) ** 2 * from[axis] + 2 * t * (1 - t) * control[axis] + t ** 2 * to[axis]
    const distance = Math.hypot(point.x - on('x'), point.y - on('y'))
    if (distance > off) [worst, off] = [at, distance]
  })
  return { control, worst, off }
}
