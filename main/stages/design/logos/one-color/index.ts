// Keeps a logo recognizable when all of it gets one color. Where two colors touch, they would run together, so a drawing is made that has
// gaps there.

import type { Paths64 } from 'clipper2-ts'
import { paintsOf } from '../colors'
import { numbersOf } from '../svg/lengths'
import { type Drawing, drawingOf } from '../svg/look'
import { readSvg } from '../svg/read'
import { elementsOf, everyElement, type SvgTree } from '../svg/tree'
import { writeSvg } from '../svg/write'
import { isAllLight, isLight } from '../variants'
import { fadesToLight, isPaper } from './paints'
import { filledRegion, intersection, linesOf, UNITS, union } from './regions'
import { allVisible, type PaintedRegion, separate } from './separate'
import { regionsOfShapes, type ShapeRegion } from './shape-regions'

/** In characters of path data. */
const LONGEST_DRAWING = 400_000
const LONGEST_MARK = 100_000
const MOST_SHAPES = 1000

/** Path data for a mark in one color, made of its layers, which have one color each. Null: the layers will do as they are. */
export function separateLayers(layers: readonly { d: string }[], size: number): string | null {
  // The outlines are computed with whole numbers, so the drawing is enlarged for that.
  const scale = UNITS / size
  if (layers.reduce((length, { d }) => length + d.length, 0) > LONGEST_MARK) return null
  try {
    const layerRegions = layers.map(({ d }, index) => ({
      paint: `${index}`,
      region: filledRegion(linesOf(d, [], scale)),
    }))
    const separated = separate(layerRegions)
    return separated && pathData(separated, scale)
  } catch {
    return null
  }
}

/** A black drawing that takes the logo's place in one color. Its `svg` is null when the logo itself will do. Null: that can't be told. */
export function separateShapes(text: string): { svg: string | null } | null {
  const tree = readSvg(text)
  if (!tree) return null
  try {
    const outlines = outlinesOf(tree)
    return { svg: outlines && inBlack(tree, outlines) }
  } catch {
    return hasOneInk(tree) ? { svg: null } : null
  }
}

/** Path data for the drawing in one color. Null: the logo itself will do. Throws when its shapes can't be told. */
function outlinesOf(tree: SvgTree): string | null {
  const scale = UNITS / sizeOf(tree)
  const drawing = drawingOf(tree)
  const shapes = drawing.shapesIn(tree.root)
  const length = shapes.reduce((sum, { d }) => sum + d.length, 0)
  if (shapes.length > MOST_SHAPES || length > LONGEST_DRAWING) throw new Error('It has too much in it.')

  const isForDark = isAllLight(tree)
  const regions = regionsOfShapes(shapes, drawing, scale, { isAllLight: isForDark })
  const faint = regions.filter(region => region.isFaint)
  const solid = regions.filter(region => !region.isFaint)
  const canRecolor = canBeRecolored(tree, drawing, { faint, solid, isForDark })
  // Shine and shadow go to the bottom: in one color they would cover the drawing.
  const painted = [...faint, ...solid]
  const separated = separate(painted) ?? (canRecolor ? null : allVisible(painted))
  return separated && pathData(separated, scale)
}

/** The longer side of the drawing. */
function sizeOf({ root }: SvgTree): number {
  const { viewBox = '', width = '', height = '' } = root.attributes
  const box = numbersOf(viewBox)
  const sides = box.length === 4 ? box.slice(2) : [width, height].map(Number.parseFloat)
  const size = Math.max(...sides)
  if (!(size > 0)) throw new Error('It has no size.')
  return size
}

/** Whether the logo still shows the same when each of its colors is replaced by the one, or by that of the ground. */
function canBeRecolored(
  tree: SvgTree,
  drawing: Drawing,
  { faint, solid, isForDark }: { faint: ShapeRegion[]; solid: ShapeRegion[]; isForDark: boolean },
): boolean {
  const isShaded = intersection(allOf(faint), allOf(solid)).length > 0
  if (isShaded || hasMask(tree) || fadesToLight(tree, drawing)) return false
  // A light yellow would get the color of the ground, although it is a part of the drawing.
  return isForDark || !paintsOf(tree).some(hex => isLight(hex) && !isPaper(hex))
}

const allOf = (regions: readonly PaintedRegion[]): Paths64 => union(...regions.map(({ region }) => region))

/** What a mask lets through depends on its colors, so it can't get others. */
const hasMask = ({ root }: SvgTree): boolean => everyElement(root).some(({ name }) => name === 'mask')

/** Whether the logo has only one color beside that of the ground. */
const hasOneInk = (tree: SvgTree): boolean =>
  new Set(paintsOf(tree).filter(hex => !isPaper(hex))).size < 2 &&
  !hasMask(tree) &&
  !everyElement(tree.root).some(({ name }) => name === 'image')

/** The attributes of the root that the new drawing keeps: none of them paints anything. */
const FRAME_ATTRIBUTES = new Set(
  'viewBox width height preserveAspectRatio role aria-label aria-labelledby'.split(' '),
)

function inBlack({ root }: SvgTree, outlines: string): string {
  const attributes = Object.fromEntries(
    Object.entries(root.attributes).filter(([name]) => FRAME_ATTRIBUTES.has(name)),
  )
  const names = elementsOf(root).filter(({ name }) => name === 'title' || name === 'desc')
  const path = { name: 'path', attributes: { fill: '#000000', d: outlines }, children: [] }
  return writeSvg({ ...root, attributes, children: [...names, path] })
}

/** `region` in the drawing's own coordinates, with as many digits as can be seen. */
function pathData(region: Paths64, scale: number): string {
  const digits = Math.max(0, 4 - Math.floor(Math.log10(UNITS / scale)))
  const rounded = (length: number) => String(Number((length / scale).toFixed(digits)))
  const rings = region.map(ring => {
    const points = ring.map(({ x, y }) => `${rounded(x)} ${rounded(y)}`)
    return `M${points.join('L')}Z`
  })
  return rings.join('')
}
