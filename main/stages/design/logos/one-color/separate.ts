// Keeps a drawing apart where its colors touch and all of them become one: what lies on another color stays open, and
// between colors that lie side by side there is a gap.

import { Clipper, ClipType, FillRule, type Paths64, type PolyPath64, PolyTree64 } from 'clipper2-ts'
import { type Box, boxOf, joined, meet, shared, sizeOf, UNITS, wider, without } from './regions'

export interface PaintedRegion {
  /** Null: the color of the ground. */
  paint: string | null
  region: Paths64
}

/** How far apart two outlines may be that were drawn along the same edge. */
const NEAR = UNITS * 0.006
/** How much of a part's edge may lie on another color. */
const MOST = 0.6
const TOUCHING = 0.02
const GAP = UNITS * 0.016
/** What is left between two shapes that were meant to meet. */
const CRUMB = (UNITS * 0.004) ** 2
const MOST_PARTS = 400

interface Part {
  paint: string
  region: Paths64
  size: number
  box: Box
}

/** From the bottom up. Null: no two colors touch. Throws when there is too much of it. */
export function separate(painted: readonly PaintedRegion[]): Paths64 | null {
  const { inked: colors, light } = seen(painted)
  const parts = partsOf(colors).sort((one, other) => other.size - one.size)
  if (parts.length > MOST_PARTS) throw new Error('It has too many parts.')
  const inked: Part[] = []
  const touching = new Map<Part, Part[]>()
  let isOpen = false
  for (const part of parts) {
    const edge = without(wider(part.region, NEAR), part.region)
    const length = sizeOf(edge)
    const beside = inked
      .filter(other => other.paint !== part.paint && meet(part.box, other.box, NEAR))
      .map(other => ({ other, share: sizeOf(shared(edge, other.region)) / length }))
      .filter(({ share }) => share > TOUCHING)
    // A ring has the same color within as around it.
    const shareOf = (paint: string) =>
      beside.reduce((sum, { other, share }) => sum + (other.paint === paint ? share : 0), 0)
    if (beside.some(({ other }) => shareOf(other.paint) > MOST)) {
      isOpen = true
      continue
    }
    inked.push(part)
    touching.set(
      part,
      beside.map(({ other }) => other),
    )
    for (const { other } of beside) touching.get(other)!.push(part)
  }
  const apart = inked.some(part => touching.get(part)!.length)
  const alone = partsOf(new Map([['', light]])).filter(part => standsAlone(part, parts))
  if (!isOpen && !apart && !alone.length) return null
  return joined(...withGaps(inked, touching), ...alone.map(({ region }) => region))
}

/** Such as a white word beside a mark: nobody would draw it for any but dark backgrounds. */
function standsAlone({ region, box }: Part, colors: readonly Part[]): boolean {
  const around = wider(region, NEAR)
  return !colors.some(other => meet(box, other.box, NEAR) && shared(around, other.region).length)
}

/** All that can be seen, as one. */
export const together = (painted: readonly PaintedRegion[]): Paths64 =>
  joined(...seen(painted).inked.values())

/** Half of each gap is taken from either side, or all of it where the other side is too thin. */
function withGaps(parts: readonly Part[], touching: ReadonlyMap<Part, readonly Part[]>): Paths64[] {
  const cut = ({ region }: Part, others: readonly Part[], by: number) =>
    others.reduce((left, other) => without(left, wider(other.region, by)), region)
  const halves = new Map(parts.map(part => [part, cut(part, touching.get(part)!, GAP / 2)]))
  const isThin = (part: Part) => sizeOf(halves.get(part)!) < part.size / 2
  return parts.map(part => {
    if (isThin(part)) return part.region
    const thin = touching.get(part)!.filter(isThin)
    const left = thin.reduce((left, other) => without(left, wider(other.region, GAP)), halves.get(part)!)
    // Corners that only just looked out from under the other color.
    return left.filter(ring => sizeOf([ring]) > Math.min(GAP ** 2, part.size / 10))
  })
}

/** By its color, what can be seen of it. */
function seen(painted: readonly PaintedRegion[]): { inked: Map<string, Paths64>; light: Paths64 } {
  const byPaint = new Map<string, Paths64[]>()
  const light: Paths64[] = []
  /** Heaps of what lies above, apart from each other. */
  let above: { region: Paths64; box: Box }[] = []
  for (const { paint, region } of painted.toReversed()) {
    if (!region.length) continue
    const box = boxOf(region)
    const over = above.filter(heap => meet(heap.box, box)).map(heap => heap.region)
    const visible = without(region, over.flat())
    const others = paint === null ? light : byPaint.get(paint)
    if (others) others.push(visible)
    else byPaint.set(paint!, [visible])
    const heap = joined(...over, region)
    above = [...above.filter(other => !over.includes(other.region)), { region: heap, box: boxOf(heap) }]
  }
  const inked = new Map([...byPaint].map(([paint, regions]) => [paint, joined(...regions)]))
  return { inked, light: joined(...light) }
}

const partsOf = (seen: ReadonlyMap<string, Paths64>): Part[] =>
  [...seen].flatMap(([paint, region]) => {
    const tree = new PolyTree64()
    Clipper.booleanOpWithPolyTree(ClipType.Union, region, null, tree, FillRule.NonZero)
    return outlinesIn(tree).flatMap(outline => {
      const size = sizeOf(outline)
      return size > CRUMB ? { paint, region: outline, size, box: boxOf(outline) } : []
    })
  })

/** Each with its holes. */
function outlinesIn(tree: PolyPath64): Paths64[] {
  const children = Array.from({ length: tree.count }, (_, at) => tree.child(at))
  return children.flatMap(outline => {
    const holes = Array.from({ length: outline.count }, (_, at) => outline.child(at))
    return [
      [outline, ...holes].flatMap(({ poly }) => (poly && sizeOf([poly]) > CRUMB ? [poly] : [])),
      ...holes.flatMap(outlinesIn),
    ]
  })
}
