// What shapes cover, as polygons that can be cut out of each other.

import { Clipper, EndType, FillRule, JoinType, type Path64, type Paths64 } from 'clipper2-ts'
import svgpath from 'svgpath'
import type { DrawnShape } from '../svg/look'

/** The drawing's size: whole numbers are what polygons are reckoned in. */
export const UNITS = 50_000
/** How far a line may be off its curve. */
const OFF = 8
const FARTHEST = 100 * UNITS

interface Line {
  points: Path64
  isClosed: boolean
}

/** Throws when it can't be read. */
export function linesOf(d: string, transforms: readonly string[], scale: number): Line[] {
  const path = svgpath(d)
  for (const transform of transforms) {
    if (transform !== 'none') path.transform(transform)
  }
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

/** Points along a curve, or the end of a line. */
function pointsOn(curve: readonly number[]): [x: number, y: number][] {
  const points = Array.from(
    { length: curve.length / 2 },
    (_, at) => [curve[at * 2]!, curve[at * 2 + 1]!] as const,
  )
  if (points.length < 3) return points.slice(1).map(([x, y]) => [x, y])
  const bend = Math.max(
    ...points.slice(2).map(([x, y], at) => {
      const [x0, y0] = points[at]!
      const [x1, y1] = points[at + 1]!
      return Math.hypot(x0 - 2 * x1 + x, y0 - 2 * y1 + y)
    }),
  )
  const steps = Math.min(500, Math.max(1, Math.ceil(Math.sqrt((0.75 * bend) / OFF))))
  return Array.from({ length: steps }, (_, step) => {
    let between = points
    for (const share = (step + 1) / steps; between.length > 1; ) {
      between = between.slice(1).map(([x, y], at) => {
        const [fromX, fromY] = between[at]!
        return [fromX + (x - fromX) * share, fromY + (y - fromY) * share] as const
      })
    }
    return [between[0]![0], between[0]![1]]
  })
}

/** An edge that turns back on itself can keep the union from ever ending. */
export const filled = (lines: readonly Line[], rule?: string): Paths64 =>
  Clipper.union(
    lines.map(({ points }) => Clipper.trimCollinear(points)).filter(ring => ring.length),
    rule === 'evenodd' ? FillRule.EvenOdd : FillRule.NonZero,
  )

const JOINS: Record<string, JoinType> = { round: JoinType.Round, bevel: JoinType.Bevel }
const ENDS: Record<string, EndType> = { round: EndType.Round, square: EndType.Square }

export function stroked(lines: readonly Line[], width: number, look: DrawnShape['look']): Paths64 {
  // A line without a width would leave all that it surrounds.
  if (width < 1) return []
  const join = JOINS[look['stroke-linejoin'] ?? ''] ?? JoinType.Miter
  const sharpest = Number(look['stroke-miterlimit'] ?? 4)
  const around = (isClosed: boolean, end: EndType) =>
    Clipper.inflatePaths(
      lines.filter(line => line.isClosed === isClosed).map(({ points }) => points),
      width / 2,
      join,
      end,
      sharpest,
      OFF,
    )
  const open = around(false, ENDS[look['stroke-linecap'] ?? ''] ?? EndType.Butt)
  return Clipper.union([...around(true, EndType.Joined), ...open], FillRule.NonZero)
}

export const without = (one: Paths64, other: Paths64): Paths64 =>
  one.length && other.length ? Clipper.difference(one, other, FillRule.NonZero) : one

export const shared = (one: Paths64, other: Paths64): Paths64 =>
  one.length && other.length ? Clipper.intersect(one, other, FillRule.NonZero) : []

export const joined = (...regions: Paths64[]): Paths64 => Clipper.union(regions.flat(), FillRule.NonZero)

export const wider = (region: Paths64, by: number): Paths64 =>
  Clipper.inflatePaths(region, by, JoinType.Round, EndType.Polygon, 2, 4 * OFF)

export type Box = ReturnType<typeof boxOf>

export const boxOf = (region: Paths64) => Clipper.getBoundsPaths(region)

export const meet = (one: Box, other: Box, near = 0): boolean =>
  one.left - near < other.right &&
  other.left - near < one.right &&
  one.top - near < other.bottom &&
  other.top - near < one.bottom

export const sizeOf = (region: Paths64): number => Math.abs(Clipper.areaPaths(region))
