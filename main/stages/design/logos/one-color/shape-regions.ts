// Finds out which region each shape of a logo covers, and in which color. Throws for shapes that can't be told exactly, such as dashed
// lines.

import type { Paths64 } from 'clipper2-ts'
import { DARK, luminance } from '../../../../core/bridge/brand'
import { hexOfColor } from '../colors'
import { type Drawing, type DrawnShape, shareOf } from '../svg/look'
import { elementsOf, type SvgElement } from '../svg/tree'
import { isFaint, isLightPaint } from './paints'
import {
  areaOf,
  difference,
  filledRegion,
  intersection,
  linesOf,
  strokedRegion,
  UNITS,
  union,
} from './regions'
import type { PaintedRegion } from './separate'

/** Stands for the color of all blurred shapes: none of them has an edge of its own. */
const BLURRED = 'blurred'

export interface ShapeRegion extends PaintedRegion {
  /** The shape only tints what is under it. */
  isFaint: boolean
  isBlurred: boolean
}

/** From the bottom up. `isAllLight`: the logo is for dark backgrounds, so its light colors are no ground. */
export const regionsOfShapes = (
  shapes: readonly DrawnShape[],
  drawing: Drawing,
  scale: number,
  { isAllLight }: { isAllLight: boolean },
): ShapeRegion[] =>
  withBlurredSpots(shapes.flatMap(shape => regionsOf(shape, drawing, scale, { isAllLight })))

/** One region for the shape's fill, and one for its line. */
function regionsOf(
  shape: DrawnShape,
  drawing: Drawing,
  scale: number,
  { isAllLight }: { isAllLight: boolean },
): ShapeRegion[] {
  const { d, transforms, look, cuts } = shape
  if (look['stroke-dasharray'] && look['stroke-dasharray'] !== 'none') throw new Error('A line has dashes.')
  const lines = linesOf(d, transforms, scale)
  const width = strokeWidthOf(shape, scale)
  const cutRegions = cuts.map(cut => cutRegion(cut, drawing, scale))
  const paintedParts = [
    {
      paint: look.fill ?? 'black',
      alpha: look['fill-opacity'],
      region: () => filledRegion(lines, look['fill-rule']),
    },
    {
      paint: look.stroke ?? 'none',
      alpha: look['stroke-opacity'],
      region: () => strokedRegion(lines, width, look),
    },
  ]
  const isBlurred = shape.filters.some(id => endsBlurred(drawing.ids.get(id)))

  /** The name of a color. Null: it is that of the ground. */
  const paintOf = (color: string, opacity: number): string | null => {
    if (!isAllLight && isLightPaint(color, drawing)) return null
    return isBlurred ? BLURRED : `${hexOfColor(color) ?? color} ${opacity}`
  }
  return paintedParts.flatMap(({ paint, alpha = '1', region }) => {
    const opacity = shareOf(alpha) * shape.opacity
    const color = /^currentcolor$/i.test(paint) ? (look.color ?? 'black') : paint
    if (/^(?:none|transparent)$/i.test(color) || !(opacity > 0)) return []
    return {
      paint: paintOf(color, opacity),
      region: cutRegions.reduce((visible, cut) => intersection(visible, cut), region()),
      isFaint: isBlurred || isFaint(color, opacity, drawing),
      isBlurred,
    }
  })
}

/** How wide the shape's line is after its transforms, which may stretch it. */
function strokeWidthOf({ look, transforms }: DrawnShape, scale: number): number {
  const size = UNITS / scale
  // The area that a square of that size gets by the transforms tells how much they stretch.
  const [corner] = linesOf(`M0 0L${size} 0L0 ${size}`, transforms, scale)
  const [origin, right, down] = corner!.points
  const area = (right!.x - origin!.x) * (down!.y - origin!.y) - (right!.y - origin!.y) * (down!.x - origin!.x)
  const stretchedSize = Math.sqrt(Math.abs(area))

  const strokeWidth = look['stroke-width'] ?? '1'
  if (!/^[\d.]+(?:px)?$/.test(strokeWidth)) throw new Error('The width of a line can’t be read.')
  return (Number.parseFloat(strokeWidth) * stretchedSize) / size
}

/** What a clip path or a mask leaves to be seen. */
function cutRegion({ id, transforms }: DrawnShape['cuts'][number], drawing: Drawing, scale: number): Paths64 {
  const cut = drawing.ids.get(id)
  if (!cut) throw new Error('It is cut by nothing.')
  const { clipPathUnits, maskContentUnits, transform } = cut.attributes
  if ([clipPathUnits, maskContentUnits].includes('objectBoundingBox')) {
    throw new Error('It is cut to its box.')
  }
  const shapes = drawing.shapesIn(cut).map(shape => {
    if (shape.cuts.length) throw new Error('It is cut by what is cut.')
    const ownTransform = transform ? [transform] : []
    return { ...shape, transforms: [...shape.transforms, ...ownTransform, ...transforms] }
  })
  if (cut.name !== 'mask') {
    const regions = shapes.map(({ d, transforms, look }) =>
      filledRegion(linesOf(d, transforms, scale), look['clip-rule']),
    )
    return union(...regions)
  }

  const isAlpha = drawing.ownLook(cut)['mask-type'] === 'alpha'
  let visible: Paths64 = []
  for (const { paint, region } of shapes.flatMap(shape =>
    regionsOf(shape, drawing, scale, { isAllLight: false }),
  )) {
    visible = isAlpha || !isDark(paint) ? union(visible, region) : difference(visible, region)
  }
  return visible
}

/** Nothing is seen through the dark parts of a mask. `paint`: the hex and the opacity, or null for light ones. */
function isDark(paint: PaintedRegion['paint']): boolean {
  const hex = paint && hexOfColor(paint.split(' ', 1).join())
  return hex !== null && luminance(hex) < DARK
}

/** Some drawings make their gradients of blurred spots on white. What is mostly under such spots isn't seen as white any more. */
function withBlurredSpots(regions: readonly ShapeRegion[]): ShapeRegion[] {
  return regions.map((shape, index) => {
    if (shape.paint !== null) return shape
    const blurredAbove = regions.slice(index + 1).filter(({ isBlurred }) => isBlurred)
    if (!blurredAbove.length) return shape
    const spots = intersection(shape.region, union(...blurredAbove.map(({ region }) => region)))
    return areaOf(spots) > areaOf(shape.region) / 2 ? { ...shape, paint: BLURRED } : shape
  })
}

/** Whether the filter blurs the shape itself. A shadow is blurred, too, but has the sharp shape above it. */
const endsBlurred = (filter: SvgElement | undefined): boolean =>
  filter !== undefined && elementsOf(filter).at(-1)?.name === 'feGaussianBlur'
