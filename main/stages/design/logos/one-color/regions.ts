// Turns shapes into polygons, which can be joined and cut out of each other.

import { Clipper, EndType, FillRule, JoinType, type Path64, type Paths64 } from 'clipper2-ts'
import svgpath from 'svgpath'
import type { DrawnShape } from '../svg/look'

/** The size of a drawing in the units of its polygons, whose points have whole numbers. */
export const UNITS = 50_000
/** How many units a polygon may be off the curve that it stands for. */
const MOST_DEVIATION = 8
const MOST_CURVE_POINTS = 500
const FARTHEST = 100 * UNITS

interface Line {
  points: Path64
  isClosed: boolean
}

type Point = readonly [x: number, y: number]

/** The lines of path data, with points along its curves. Throws when it can't be read. */
export function linesOf(d: string, transforms: readonly string[], scale: number): Line[] {
  const path = svgpath(d)
  for (const transform of transforms) {
    if (transform !== 'none') path.transform(transform)
  }
  // Afterwards there are only straight lines and Bézier curves, and all their points are absolute.
  path.scale(scale).abs().unshort().unarc()
  if (path.err) throw new Error(path.err)

  const lines: Line[] = []
  const add = (x: number, y: number) => {
    if (!(Math.abs(x) < FARTHEST && Math.abs(y) < FARTHEST)) throw new Error('It reaches too far.')
    lines.at(-1)?.points.push({ x: Math.round(x), y: Math.round(y) })
  }
  path.iterate((segment, _, fromX, fromY) => {
    const [letter, ...numbers] = segment as [string, ...number[]]
    if (letter === 'Z' || letter === 'z') {
      const last = lines.at(-1)
      if (last) last.isClosed = true
      return
    }
    // After a closed line, the next one may begin at its start without an "M".
    if (letter === 'M' || lines.at(-1)?.isClosed !== false) {
      lines.push({ points: [], isClosed: false })
      if (letter !== 'M') add(fromX, fromY)
    }
    if (letter === 'H') {
      add(numbers[0]!, fromY)
    } else if (letter === 'V') {
      add(fromX, numbers[0]!)
    } else {
      for (const [x, y] of pointsOn([fromX, fromY, ...numbers])) add(x, y)
    }
  })
  return lines
}

/** Points along a curve, without its start, or the end of a straight line. `curve`: its start, its control points and its end. */
function pointsOn(curve: readonly number[]): readonly Point[] {
  const points = Array.from(
    { length: curve.length / 2 },
    (_, index): Point => [curve[index * 2]!, curve[index * 2 + 1]!],
  )
  const isStraight = points.length < 3
  if (isStraight) return points.slice(1)

  // The more a curve bends, the more points it takes to stay close to it.
  const bend = Math.max(
    ...points.slice(2).map(([x, y], index) => {
      const [x0, y0] = points[index]!
      const [x1, y1] = points[index + 1]!
      return Math.hypot(x0 - 2 * x1 + x, y0 - 2 * y1 + y)
    }),
  )
  // By the known bound for cubic curves. Quadratic ones would need fewer points.
  const needed = Math.ceil(Math.sqrt((0.75 * bend) / MOST_DEVIATION))
  const count = Math.min(MOST_CURVE_POINTS, Math.max(1, needed))
  return Array.from({ length: count }, (_, index) => pointAt(points, (index + 1) / count))
}

/** The point of a Bézier curve at a share of the way: the points between its control points are taken until one is left. */
function pointAt(controlPoints: readonly Point[], share: number): Point {
  let points = controlPoints
  while (points.length > 1) {
    const before = points
    points = before.slice(1).map(([x, y], index): Point => {
      const [fromX, fromY] = before[index]!
      return [fromX + (x - fromX) * share, fromY + (y - fromY) * share]
    })
  }
  return points[0]!
}

/** `trimCollinear`, since an edge that turns back on itself can keep the union from ever ending. */
export const filledRegion = (lines: readonly Line[], rule?: string): Paths64 =>
  Clipper.union(
    lines.map(({ points }) => Clipper.trimCollinear(points)).filter(ring => ring.length),
    rule === 'evenodd' ? FillRule.EvenOdd : FillRule.NonZero,
  )

const JOINS: Record<string, JoinType> = { round: JoinType.Round, bevel: JoinType.Bevel }
const ENDS: Record<string, EndType> = { round: EndType.Round, square: EndType.Square }

/** The region that is covered by lines of this width. */
export function strokedRegion(lines: readonly Line[], width: number, look: DrawnShape['look']): Paths64 {
  // For a line without a width, the library would give all that it surrounds.
  if (width < 1) return []

  const join = JOINS[look['stroke-linejoin'] ?? ''] ?? JoinType.Miter
  const miterLimit = Number(look['stroke-miterlimit'] ?? 4)
  const regionOf = (someLines: readonly Line[], end: EndType) => {
    const paths = someLines.map(({ points }) => points)
    return Clipper.inflatePaths(paths, width / 2, join, end, miterLimit, MOST_DEVIATION)
  }

  const lineEnd = ENDS[look['stroke-linecap'] ?? ''] ?? EndType.Butt
  const openRegion = regionOf(
    lines.filter(line => !line.isClosed),
    lineEnd,
  )
  const closedRegion = regionOf(
    lines.filter(line => line.isClosed),
    EndType.Joined,
  )
  return Clipper.union([...closedRegion, ...openRegion], FillRule.NonZero)
}

/** What the first region has and the second hasn't. */
export const difference = (one: Paths64, other: Paths64): Paths64 =>
  one.length && other.length ? Clipper.difference(one, other, FillRule.NonZero) : one

export const intersection = (one: Paths64, other: Paths64): Paths64 =>
  one.length && other.length ? Clipper.intersect(one, other, FillRule.NonZero) : []

export const union = (...regions: Paths64[]): Paths64 => Clipper.union(regions.flat(), FillRule.NonZero)

export const widened = (region: Paths64, by: number): Paths64 =>
  Clipper.inflatePaths(region, by, JoinType.Round, EndType.Polygon, 2, 4 * MOST_DEVIATION)

export type Box = ReturnType<typeof boxOf>

export const boxOf = (region: Paths64) => Clipper.getBoundsPaths(region)

/** Whether the boxes are less than `near` units apart. */
export const boxesMeet = (one: Box, other: Box, near = 0): boolean =>
  one.left - near < other.right &&
  other.left - near < one.right &&
  one.top - near < other.bottom &&
  other.top - near < one.bottom

export const areaOf = (region: Paths64): number => Math.abs(Clipper.areaPaths(region))
