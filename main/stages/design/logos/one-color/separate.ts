// Keeps the parts of a drawing apart when all of its colors become one: a part that lies on another color becomes a hole in that, and
// between colors that lie side by side there is a gap.

import { Clipper, ClipType, FillRule, type Paths64, type PolyPath64, PolyTree64 } from 'clipper2-ts'
import {
  areaOf,
  type Box,
  boxesMeet,
  boxOf,
  difference,
  intersection,
  UNITS,
  union,
  widened,
} from './regions'

export interface PaintedRegion {
  /** Any name for the color. Null: that of the ground. */
  paint: string | null
  region: Paths64
}

// `UNITS` is the size of the whole drawing.

/** Two outlines that are no farther apart were drawn along the same edge. */
const SAME_EDGE = UNITS * 0.006
/** A part with a larger share of its edge on one other color lies on that color, and becomes a hole. */
const MOST_EDGE_ON_COLOR = 0.6
/** With a smaller share of its edge beside another part, it doesn't touch that part. */
const LEAST_SHARED_EDGE = 0.02
const GAP_WIDTH = UNITS * 0.016
/** Smaller pieces are only what is left between two shapes that were meant to meet. */
const CRUMB_AREA = (UNITS * 0.004) ** 2
const MOST_PARTS = 400

/** A connected piece of one color, with its holes. */
interface Part {
  paint: string
  region: Paths64
  size: number
  box: Box
}

/**
 * Gives the region that is drawn in the one color. `painted` has the regions from the bottom up. Null: no two colors touch, so nothing has to be
 * kept apart. Throws when the drawing has too many parts.
 */
export function separate(painted: readonly PaintedRegion[]): Paths64 | null {
  const { inked, light } = visibleRegions(painted)
  // The largest first: what lies on another color is smaller than that.
  const parts = partsOf(inked).sort((one, other) => other.size - one.size)
  if (parts.length > MOST_PARTS) throw new Error('It has too many parts.')

  const drawnParts: Part[] = []
  const touching = new Map<Part, Part[]>()
  for (const part of parts) {
    const neighbors = neighborsOf(part, drawnParts)
    if (liesOnColor(neighbors)) continue
    drawnParts.push(part)
    touching.set(
      part,
      neighbors.map(neighbor => neighbor.part),
    )
    for (const neighbor of neighbors) touching.get(neighbor.part)!.push(part)
  }

  const hasHoles = drawnParts.length < parts.length
  const needsGaps = drawnParts.some(part => touching.get(part)!.length)
  // Light parts all have the color of the ground, so they need no name for it.
  const loneLightParts = partsOf(new Map([['', light]])).filter(part => standsAlone(part, parts))
  if (!hasHoles && !needsGaps && !loneLightParts.length) return null
  return union(...withGaps(drawnParts, touching), ...loneLightParts.map(({ region }) => region))
}

interface Neighbor {
  part: Part
  /** The share of the edge that lies beside the neighbor. */
  share: number
}

/** The drawn parts of other colors that touch this one. */
function neighborsOf(part: Part, drawnParts: readonly Part[]): Neighbor[] {
  const edge = difference(widened(part.region, SAME_EDGE), part.region)
  const edgeArea = areaOf(edge)
  return drawnParts
    .filter(other => other.paint !== part.paint && boxesMeet(part.box, other.box, SAME_EDGE))
    .map(other => ({ part: other, share: areaOf(intersection(edge, other.region)) / edgeArea }))
    .filter(({ share }) => share > LEAST_SHARED_EDGE)
}

/** Whether most of a part's edge lies on one color. That may be several parts: a ring has them within and around it. */
function liesOnColor(neighbors: readonly Neighbor[]): boolean {
  const shareOf = (paint: string) =>
    neighbors.reduce((sum, { part, share }) => sum + (part.paint === paint ? share : 0), 0)
  return neighbors.some(({ part }) => shareOf(part.paint) > MOST_EDGE_ON_COLOR)
}

/**
 * Whether a light part touches no color, as a white word beside a mark. Such a logo is made for dark backgrounds, and the part has to be seen in
 * the one color, too.
 */
function standsAlone({ region, box }: Part, colors: readonly Part[]): boolean {
  const around = widened(region, SAME_EDGE)
  return !colors.some(
    other => boxesMeet(box, other.box, SAME_EDGE) && intersection(around, other.region).length,
  )
}

/** One region of all that can be seen, but for light parts. */
export const allVisible = (painted: readonly PaintedRegion[]): Paths64 =>
  union(...visibleRegions(painted).inked.values())

/** Half of each gap is taken from either side, or all of it from one side where the other is too thin. */
function withGaps(parts: readonly Part[], touching: ReadonlyMap<Part, readonly Part[]>): Paths64[] {
  const withDistance = (region: Paths64, others: readonly Part[], distance: number) =>
    others.reduce((rest, other) => difference(rest, widened(other.region, distance)), region)
  const narrowed = new Map(
    parts.map(part => [part, withDistance(part.region, touching.get(part)!, GAP_WIDTH / 2)]),
  )
  const isThin = (part: Part) => areaOf(narrowed.get(part)!) < part.size / 2
  return parts.map(part => {
    if (isThin(part)) return part.region
    const thinNeighbors = touching.get(part)!.filter(isThin)
    const rings = withDistance(narrowed.get(part)!, thinNeighbors, GAP_WIDTH)
    // Without the corners that only just looked out from under the other color.
    return rings.filter(ring => areaOf([ring]) > Math.min(GAP_WIDTH ** 2, part.size / 10))
  })
}

/** What can be seen of each color, since nothing lies above it. `light` is what has the color of the ground. */
function visibleRegions(painted: readonly PaintedRegion[]): { inked: Map<string, Paths64>; light: Paths64 } {
  const byPaint = new Map<string, Paths64[]>()
  const light: Paths64[] = []
  /** All that lies above the region that is looked at, in heaps that don't touch each other: small polygons are quick to cut out. */
  let heaps: { region: Paths64; box: Box }[] = []
  for (const { paint, region } of painted.toReversed()) {
    if (!region.length) continue
    const box = boxOf(region)
    const above = heaps.filter(heap => boxesMeet(heap.box, box))
    const regionsAbove = above.map(heap => heap.region)
    const visible = difference(region, regionsAbove.flat())
    const sameColor = paint === null ? light : byPaint.get(paint)
    if (sameColor) sameColor.push(visible)
    else byPaint.set(paint!, [visible])

    const heap = union(...regionsAbove, region)
    heaps = [...heaps.filter(other => !above.includes(other)), { region: heap, box: boxOf(heap) }]
  }
  const inked = new Map([...byPaint].map(([paint, regions]) => [paint, union(...regions)]))
  return { inked, light: union(...light) }
}

/** Takes the region of each color apart into its connected pieces. */
const partsOf = (regionsByPaint: ReadonlyMap<string, Paths64>): Part[] =>
  [...regionsByPaint].flatMap(([paint, region]) => {
    const tree = new PolyTree64()
    Clipper.booleanOpWithPolyTree(ClipType.Union, region, null, tree, FillRule.NonZero)
    return outlinesIn(tree).flatMap(outline => {
      const size = areaOf(outline)
      return size > CRUMB_AREA ? { paint, region: outline, size, box: boxOf(outline) } : []
    })
  })

/** The outline of each piece, together with those of its holes. In a hole, there may be further pieces. */
function outlinesIn(tree: PolyPath64): Paths64[] {
  const childrenOf = (path: PolyPath64) => Array.from({ length: path.count }, (_, index) => path.child(index))
  return childrenOf(tree).flatMap(outline => {
    const holes = childrenOf(outline)
    return [
      [outline, ...holes].flatMap(({ poly }) => (poly && areaOf([poly]) > CRUMB_AREA ? [poly] : [])),
      ...holes.flatMap(outlinesIn),
    ]
  })
}
