// How each shape of a drawing is painted, after its groups, its stylesheets and its own styles.

import { geometryOf } from './geometry'
import { declarationsIn, type StyleRule } from './styles'
import { elementsOf, idsOf, MAX_DEPTH, type SvgElement, type SvgTree, targetOf } from './tree'
import { PROPERTIES } from './vocabulary'

type Look = Readonly<Record<string, string | undefined>>

export interface DrawnShape {
  /** In its own coordinates. */
  d: string
  /** What moves them, the innermost first. */
  transforms: readonly string[]
  look: Look
  /** The opacity of the shape and of all groups around it. */
  opacity: number
  /** The clip paths and masks that it is cut by. */
  cuts: readonly { id: string; transforms: readonly string[] }[]
  /** Ids, as far as they can be read. */
  filters: readonly string[]
}

/** What the elements within take over. */
const INHERITED = new Set(
  `clip-rule color fill fill-opacity fill-rule stroke stroke-dasharray stroke-linecap stroke-linejoin stroke-miterlimit
  stroke-opacity stroke-width visibility`.split(/\s+/),
)
const GROUPS = new Set(['svg', 'g', 'switch'])
const SHAPES = new Set(['path', 'rect', 'circle', 'ellipse', 'polygon', 'polyline', 'line'])
const UNREADABLE = new Set(['text', 'image'])
const NONE = /^none$/i
const MARKERS = ['marker', 'marker-start', 'marker-mid', 'marker-end']

type Around = Omit<DrawnShape, 'd'>

const FIRST: Around = { transforms: [], look: {}, opacity: 1, cuts: [], filters: [] }

export interface Drawing {
  ids: ReadonlyMap<string, SvgElement>
  /** From the bottom up, of the whole drawing or of a mask or clip path. Throws when a part can't be taken for shapes. */
  shapesIn: (element: SvgElement) => DrawnShape[]
  ownLook: (element: SvgElement) => Look
}

export function drawingOf({ root, rules }: SvgTree): Drawing {
  const ids = idsOf(root)
  const ownLook = lookWith(rules)

  function shapesOf(element: SvgElement, around: Around, depth: number): DrawnShape[] {
    if (depth > MAX_DEPTH) throw new Error('Too deep.')
    if (UNREADABLE.has(element.name)) throw new Error(`A ${element.name} is no shape.`)
    const within = (isRoot: boolean) => placed(element, ownLook(element), around, isRoot)
    if (GROUPS.has(element.name)) {
      if (element.name === 'svg' && depth) throw new Error('A drawing within a drawing.')
      const inner = within(!depth)
      return inner ? elementsOf(element).flatMap(child => shapesOf(child, inner, depth + 1)) : []
    }
    if (element.name === 'use') {
      const target = ids.get(targetOf(element))
      if (target?.name === 'symbol') throw new Error('A symbol has a size of its own.')
      const inner = within(false)
      return target && inner ? shapesOf(target, inner, depth + 1) : []
    }
    const d = SHAPES.has(element.name) && geometryOf(element)
    const shape = d && within(false)
    return shape && !/^(?:hidden|collapse)$/.test(shape.look.visibility ?? '') ? [{ d, ...shape }] : []
  }

  return {
    ids,
    ownLook,
    shapesIn(element) {
      if (element === root) return shapesOf(root, FIRST, 0)
      const inner = placed(element, ownLook(element), FIRST, true) ?? FIRST
      return elementsOf(element).flatMap(child => shapesOf(child, inner, 1))
    },
  }
}

/** Reads "0.5" or "50%". What can't be read hides nothing. */
export function shareOf(value: string): number {
  const number = Number.parseFloat(value)
  return Number.isNaN(number) ? 1 : number / (value.endsWith('%') ? 100 : 1)
}

/** Null: it isn't drawn. */
function placed({ name, attributes }: SvgElement, own: Look, around: Around, isRoot: boolean): Around | null {
  if (NONE.test(own.display ?? '')) return null
  const { transform, ...others } = own
  if (transform !== attributes.transform || others['transform-origin']) throw new Error('A style moves it.')
  if (MARKERS.some(marker => !NONE.test(own[marker] ?? 'none'))) {
    throw new Error('A line has ends of its own.')
  }
  const look = { ...around.look }
  for (const [property, value] of Object.entries(others)) {
    if (INHERITED.has(property) && value !== 'inherit') look[property] = value
  }
  const move =
    name === 'use' ? `translate(${Number(attributes.x ?? 0)} ${Number(attributes.y ?? 0)})` : undefined
  const transforms = [move, isRoot ? undefined : transform].filter(step => step !== undefined)
  const inForce = [...transforms, ...around.transforms]
  const cuts = [own['clip-path'], own.mask].flatMap(value => {
    if (!value || NONE.test(value)) return []
    const id = idIn(value)
    if (!id) throw new Error('It is cut by what can’t be read.')
    return { id, transforms: inForce }
  })
  const filter = idIn(own.filter ?? '')
  return {
    look,
    transforms: inForce,
    opacity: around.opacity * shareOf(own.opacity ?? '1'),
    cuts: [...around.cuts, ...cuts],
    filters: filter === undefined ? around.filters : [...around.filters, filter],
  }
}

/** The "a" in "url(#a)". */
const idIn = (value: string) => /^url\(#([^)]*)\)$/.exec(value)?.[1]

/** Attributes first, then the rules that apply, the more exact ones last, then the element's own style. */
function lookWith(rules: readonly StyleRule[]) {
  const sorted = rules
    .flatMap(({ selector, declarations }) =>
      selector.split(',').map(one => ({ selector: one.trim(), declared: declarationsIn(declarations) })),
    )
    .sort((one, other) => exactness(one.selector) - exactness(other.selector))
  if (sorted.some(({ selector }) => /[\s>+~]/.test(selector))) throw new Error('A rule looks around.')
  return (element: SvgElement): Look => {
    const { attributes } = element
    return Object.fromEntries(
      [
        ...Object.entries(attributes).filter(([name]) => PROPERTIES.has(name)),
        ...sorted.flatMap(({ selector, declared }) => (applies(selector, element) ? declared : [])),
        ...declarationsIn(attributes.style ?? ''),
      ].map(([name, value]) => [name, value.split('!', 1).join().trim()]),
    )
  }
}

const partsOf = (selector: string) => selector.match(/[.#]?[^.#*]+/g) ?? []

const exactness = (selector: string): number =>
  partsOf(selector).reduce(
    (sum, part) => sum + (part.startsWith('#') ? 10_000 : part.startsWith('.') ? 100 : 1),
    0,
  )

const applies = (selector: string, { name, attributes: { id, class: names = '' } }: SvgElement): boolean =>
  partsOf(selector).every(part => {
    if (part.startsWith('#')) return part.slice(1) === id
    if (part.startsWith('.')) return names.split(/\s+/).includes(part.slice(1))
    return part === name
  })
