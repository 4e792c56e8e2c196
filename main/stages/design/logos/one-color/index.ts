// The outlines of a logo for one color.

import type { Paths64 } from 'clipper2-ts'
import { DARK, luminance, rgbOf } from '../../../../core/bridge/brand'
import { hexOfColor, paintsOf } from '../colors'
import { numbersOf } from '../svg/lengths'
import { type Drawing, type DrawnShape, drawingOf, shareOf } from '../svg/look'
import { readSvg } from '../svg/read'
import { elementsOf, everyElement, type SvgElement, type SvgTree, targetOf } from '../svg/tree'
import { writeSvg } from '../svg/write'
import { PAPER } from '../tracing/pixels'
import { isAllLight, isLight } from '../variants'
import { filled, joined, linesOf, shared, sizeOf, stroked, UNITS, without } from './regions'
import { type PaintedRegion, separate, together } from './separate'

/** In characters of path data, and in shapes. */
const LONGEST = 400_000
const LONGEST_MARK = 100_000
const MOST_SHAPES = 1000
/** Such an opacity shades what is under it and draws nothing of its own. */
const FAINT = 0.35
const FAINT_GRADIENT = 0.5
/** The paint of all that has no edges of its own. */
const BLURRED = 'blurred'

/** Path data of a mark's layers, one for each color. Null: they can stay as they are. */
export function separateLayers(layers: readonly { d: string }[], size: number): string | null {
  const scale = UNITS / size
  if (layers.reduce((length, { d }) => length + d.length, 0) > LONGEST_MARK) return null
  try {
    const painted = layers.map(({ d }, at) => ({ paint: `${at}`, region: filled(linesOf(d, [], scale)) }))
    const separated = separate(painted)
    return separated && pathData(separated, scale)
  } catch {
    return null
  }
}

/** A drawing for one color, in black. `svg` is null where no two colors touch. Null: it can't be told. */
export function separateShapes(text: string): { svg: string | null } | null {
  const tree = readSvg(text)
  if (!tree) return null
  try {
    const d = outlinesOf(tree)
    return { svg: d && inBlack(tree, d) }
  } catch {
    return hasOneInk(tree) ? { svg: null } : null
  }
}

function outlinesOf(tree: SvgTree): string | null {
  const { viewBox = '', width = '', height = '' } = tree.root.attributes
  const box = numbersOf(viewBox)
  const size = Math.max(...(box.length === 4 ? box.slice(2) : [width, height].map(Number.parseFloat)))
  if (!(size > 0)) throw new Error('It has no size.')
  const scale = UNITS / size
  const drawing = drawingOf(tree)
  const shapes = drawing.shapesIn(tree.root)
  const length = shapes.reduce((sum, { d }) => sum + d.length, 0)
  if (shapes.length > MOST_SHAPES || length > LONGEST) throw new Error('It has too much in it.')
  const allLight = isAllLight(tree)
  const regions = tinted(shapes.flatMap(shape => regionsOf(shape, drawing, scale, allLight)))
  // Shine and shadow over a drawing would cover it.
  const faint = regions.filter(({ isFaint }) => isFaint)
  const painted = [...faint, ...regions.filter(({ isFaint }) => !isFaint)]
  const isShaded = shared(allOf(faint), allOf(painted.slice(faint.length))).length > 0
  const isRecolored =
    !isShaded &&
    !hasMask(tree) &&
    !fadesToLight(tree, drawing) &&
    (allLight || !paintsOf(tree).some(hex => isLight(hex) && !isPaper(hex)))
  const separated = separate(painted) ?? (isRecolored ? null : together(painted))
  return separated && pathData(separated, scale)
}

/** Yellow is as light, but a part of the drawing. */
const isPaper = (hex: string): boolean => isLight(hex) && Math.min(...rgbOf(hex)) >= PAPER

/** In other colors, it would let something else through. */
const hasMask = ({ root }: SvgTree): boolean => everyElement(root).some(({ name }) => name === 'mask')

/** Such a gradient would be none of one color. */
const fadesToLight = ({ root }: SvgTree, drawing: Drawing): boolean =>
  everyElement(root).some(({ name, attributes: { id } }) => {
    const stops = name.endsWith('Gradient') && id ? stopsOf(`url(#${id})`, drawing) : null
    return new Set(stops?.map(stop => isLightPaint(stop['stop-color'] ?? 'black', drawing))).size > 1
  })

const hasOneInk = (tree: SvgTree): boolean =>
  new Set(paintsOf(tree).filter(hex => !isPaper(hex))).size < 2 &&
  !hasMask(tree) &&
  !everyElement(tree.root).some(({ name }) => name === 'image')

/** What of a root says no paint. */
const FRAME = new Set('viewBox width height preserveAspectRatio role aria-label aria-labelledby'.split(' '))

function inBlack({ root }: SvgTree, d: string): string {
  const attributes = Object.fromEntries(Object.entries(root.attributes).filter(([name]) => FRAME.has(name)))
  const names = elementsOf(root).filter(({ name }) => name === 'title' || name === 'desc')
  const path = { name: 'path', attributes: { fill: '#000000', d }, children: [] }
  return writeSvg({ ...root, attributes, children: [...names, path] })
}

interface ShapeRegion extends PaintedRegion {
  /** The shape only tints what is under it. */
  isFaint: boolean
  isBlurred: boolean
}

function regionsOf(shape: DrawnShape, drawing: Drawing, scale: number, isAllLight: boolean): ShapeRegion[] {
  const { d, transforms, look, cuts } = shape
  if (look['stroke-dasharray'] && look['stroke-dasharray'] !== 'none') throw new Error('A line has dashes.')
  const lines = linesOf(d, transforms, scale)
  const size = UNITS / scale
  const [across] = linesOf(`M0 0L${size} 0L0 ${size}`, transforms, scale)
  const [zero, one, other] = across!.points
  const stretch = Math.sqrt(
    Math.abs((one!.x - zero!.x) * (other!.y - zero!.y) - (one!.y - zero!.y) * (other!.x - zero!.x)),
  )
  const strokeWidth = look['stroke-width'] ?? '1'
  if (!/^[\d.]+(?:px)?$/.test(strokeWidth)) throw new Error('The width of a line can’t be read.')
  const width = (Number.parseFloat(strokeWidth) * stretch) / size
  const within = cuts.map(cut => cutRegion(cut, drawing, scale))
  const painted = [
    {
      paint: look.fill ?? 'black',
      alpha: look['fill-opacity'],
      region: () => filled(lines, look['fill-rule']),
    },
    {
      paint: look.stroke ?? 'none',
      alpha: look['stroke-opacity'],
      region: () => stroked(lines, width, look),
    },
  ]
  const isBlurred = shape.filters.some(id => blurs(drawing.ids.get(id)))
  return painted.flatMap(({ paint, alpha = '1', region }) => {
    const opacity = shareOf(alpha) * shape.opacity
    const color = /^currentcolor$/i.test(paint) ? (look.color ?? 'black') : paint
    if (/^(?:none|transparent)$/i.test(color) || !(opacity > 0)) return []
    const isLight = !isAllLight && isLightPaint(color, drawing)
    return {
      paint: isLight ? null : isBlurred ? BLURRED : `${hexOfColor(color) ?? color} ${opacity}`,
      region: within.reduce(shared, region()),
      isFaint: isBlurred || isFaint(color, opacity, drawing),
      isBlurred,
    }
  })
}

function cutRegion({ id, transforms }: DrawnShape['cuts'][number], drawing: Drawing, scale: number): Paths64 {
  const cut = drawing.ids.get(id)
  if (!cut) throw new Error('It is cut by nothing.')
  const { clipPathUnits, maskContentUnits, transform } = cut.attributes
  if ([clipPathUnits, maskContentUnits].includes('objectBoundingBox')) {
    throw new Error('It is cut to its box.')
  }
  const shapes = drawing.shapesIn(cut).map(shape => {
    if (shape.cuts.length) throw new Error('It is cut by what is cut.')
    return { ...shape, transforms: [...shape.transforms, ...(transform ? [transform] : []), ...transforms] }
  })
  if (cut.name !== 'mask') {
    return joined(
      ...shapes.map(({ d, transforms, look }) => filled(linesOf(d, transforms, scale), look['clip-rule'])),
    )
  }
  const isAlpha = drawing.ownLook(cut)['mask-type'] === 'alpha'
  return shapes
    .flatMap(shape => regionsOf(shape, drawing, scale, false))
    .reduce<Paths64>(
      (open, { paint, region }) => (isAlpha || !isDark(paint) ? joined(open, region) : without(open, region)),
      [],
    )
}

/** Nothing is seen through the dark parts of a mask. */
function isDark(paint: PaintedRegion['paint']): boolean {
  const hex = paint && hexOfColor(paint.split(' ', 1).join())
  return hex !== null && luminance(hex) < DARK
}

/** Many gradients are blurred spots on white: it isn't seen as white any more. */
function tinted(regions: readonly ShapeRegion[]): ShapeRegion[] {
  return regions.map((one, at) => {
    const over = one.paint === null ? regions.slice(at + 1).filter(({ isBlurred }) => isBlurred) : []
    if (!over.length) return one
    const spots = shared(one.region, allOf(over))
    return sizeOf(spots) > sizeOf(one.region) / 2 ? { ...one, paint: BLURRED } : one
  })
}

const allOf = (regions: readonly PaintedRegion[]): Paths64 => joined(...regions.map(({ region }) => region))

/** Unlike a shadow, which has the shape itself above it. */
const blurs = (filter: SvgElement | undefined): boolean =>
  filter !== undefined && elementsOf(filter).at(-1)?.name === 'feGaussianBlur'

const isLightPaint = (paint: string, drawing: Drawing): boolean =>
  stopsOf(paint, drawing)?.every(stop => isLightPaint(stop['stop-color'] ?? 'black', drawing)) ??
  isPaper(hexOfColor(paint) ?? '#000000')

function isFaint(paint: string, opacity: number, drawing: Drawing): boolean {
  const stops = stopsOf(paint, drawing)?.map(stop => shareOf(stop['stop-opacity'] ?? '1'))
  if (!stops) return opacity < FAINT
  return (opacity * stops.reduce((sum, share) => sum + share, 0)) / stops.length < FAINT_GRADIENT
}

/** The stops of a gradient. Null: the paint is a color. */
function stopsOf(paint: string, drawing: Drawing): DrawnShape['look'][] | null {
  const id = /^url\(#([^)]*)\)/.exec(paint)?.[1]
  if (id === undefined) return null
  let gradient = drawing.ids.get(id)
  for (let steps = 0; gradient && !elementsOf(gradient).length && steps < 9; steps++) {
    gradient = drawing.ids.get(targetOf(gradient))
  }
  if (!gradient?.name.endsWith('Gradient')) throw new Error('A paint is no color.')
  return elementsOf(gradient).map(drawing.ownLook)
}

function pathData(region: Paths64, scale: number): string {
  const digits = Math.max(0, 4 - Math.floor(Math.log10(UNITS / scale)))
  const rounded = (length: number) => String(Number((length / scale).toFixed(digits)))
  return region.map(ring => `M${ring.map(({ x, y }) => `${rounded(x)} ${rounded(y)}`).join('L')}Z`).join('')
}
