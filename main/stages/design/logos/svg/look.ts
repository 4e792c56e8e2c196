// Finds the shapes of a drawing and how each of them looks, after its groups, its stylesheets and its own styles. Throws for drawings that
// it can't read exactly.

import { geometryOf } from './geometry'
import { declarationsIn, type StyleRule } from './styles'
import { elementsOf, idsOf, MAX_DEPTH, type SvgElement, type SvgTree, targetOf } from './tree'
import { PROPERTIES } from './vocabulary'

/** The properties that count for an element: "fill" to "#1D4ED8" */
type Look = Readonly<Record<string, string | undefined>>

export interface DrawnShape {
  /** Path data, in the shape's own coordinates. */
  d: string
  /** What moves it from there to its place in the drawing, the innermost first. */
  transforms: readonly string[]
  look: Look
  /** The opacity of the shape and of all groups around it. */
  opacity: number
  /** The clip paths and masks that it is cut by. */
  cuts: readonly { id: string; transforms: readonly string[] }[]
  /** The ids of the filters on the shape and on the groups around it. */
  filters: readonly string[]
}

/** Properties that a group hands on to the elements in it. */
const INHERITED = new Set(
  `clip-rule color fill fill-opacity fill-rule stroke stroke-dasharray stroke-linecap stroke-linejoin stroke-miterlimit
  stroke-opacity stroke-width visibility`.split(/\s+/),
)
const GROUPS = new Set(['svg', 'g', 'switch'])
const SHAPES = new Set(['path', 'rect', 'circle', 'ellipse', 'polygon', 'polyline', 'line'])
/** Elements that draw something, and can't be turned into shapes. */
const NO_SHAPES = new Set(['text', 'image'])
const NONE = /^none$/i
const MARKERS = ['marker', 'marker-start', 'marker-mid', 'marker-end']

/** What an element takes over from all that is around it. */
type Surroundings = Omit<DrawnShape, 'd'>

const NO_SURROUNDINGS: Surroundings = { transforms: [], look: {}, opacity: 1, cuts: [], filters: [] }

export interface Drawing {
  ids: ReadonlyMap<string, SvgElement>
  /**
   * The shapes of the drawing's root, or of a mask or clip path, from the bottom up. Throws when one of its parts can't be turned into shapes.
   */
  shapesIn: (element: SvgElement) => DrawnShape[]
  /** How an element looks without what it takes over from its groups. */
  ownLook: (element: SvgElement) => Look
}

export function drawingOf({ root, rules }: SvgTree): Drawing {
  const ids = idsOf(root)
  const ownLook = lookWith(rules)

  function shapesOf(element: SvgElement, around: Surroundings, depth: number): DrawnShape[] {
    if (depth > MAX_DEPTH) throw new Error('Too deep.')
    if (NO_SHAPES.has(element.name)) throw new Error(`A ${element.name} is no shape.`)
    if (GROUPS.has(element.name)) {
      const isRoot = depth === 0
      if (element.name === 'svg' && !isRoot) throw new Error('A drawing within a drawing.')
      const inner = surroundingsIn(element, ownLook(element), around, { isRoot })
      return inner ? elementsOf(element).flatMap(child => shapesOf(child, inner, depth + 1)) : []
    }
    if (element.name === 'use') {
      const target = ids.get(targetOf(element))
      if (target?.name === 'symbol') throw new Error('A symbol has a size of its own.')
      const inner = surroundingsIn(element, ownLook(element), around)
      return target && inner ? shapesOf(target, inner, depth + 1) : []
    }

    const d = SHAPES.has(element.name) && geometryOf(element)
    const shape = d && surroundingsIn(element, ownLook(element), around)
    if (!shape) return []
    const isHidden = /^(?:hidden|collapse)$/.test(shape.look.visibility ?? '')
    return isHidden ? [] : [{ d, ...shape }]
  }

  return {
    ids,
    ownLook,
    shapesIn(element) {
      if (element === root) return shapesOf(root, NO_SURROUNDINGS, 0)
      const inner = surroundingsIn(element, ownLook(element), NO_SURROUNDINGS, { isRoot: true })
      return elementsOf(element).flatMap(child => shapesOf(child, inner ?? NO_SURROUNDINGS, 1))
    },
  }
}

/** Reads an opacity, as "0.5" or "50%". What can't be read counts as 1. */
export function shareOf(value: string): number {
  const number = Number.parseFloat(value)
  return Number.isNaN(number) ? 1 : number / (value.endsWith('%') ? 100 : 1)
}

/** `around` with what the element adds to it. Null: the element isn't drawn. The transform of a root moves nothing in it. */
function surroundingsIn(
  { name, attributes }: SvgElement,
  own: Look,
  around: Surroundings,
  { isRoot = false } = {},
): Surroundings | null {
  if (NONE.test(own.display ?? '')) return null
  const { transform } = own
  if (transform !== attributes.transform || own['transform-origin']) throw new Error('A style moves it.')
  if (MARKERS.some(marker => !NONE.test(own[marker] ?? 'none'))) {
    throw new Error('A line has ends of its own.')
  }

  const look = { ...around.look }
  for (const [property, value] of Object.entries(own)) {
    if (INHERITED.has(property) && value !== 'inherit') look[property] = value
  }

  const transforms = [...around.transforms]
  if (transform !== undefined && !isRoot) transforms.unshift(transform)
  if (name === 'use') {
    transforms.unshift(`translate(${Number(attributes.x ?? 0)} ${Number(attributes.y ?? 0)})`)
  }

  const cuts = [own['clip-path'], own.mask].flatMap(value => {
    if (!value || NONE.test(value)) return []
    const id = idIn(value)
    if (!id) throw new Error('It is cut by what can’t be read.')
    return { id, transforms }
  })
  const filter = idIn(own.filter ?? '')
  return {
    look,
    transforms,
    opacity: around.opacity * shareOf(own.opacity ?? '1'),
    cuts: [...around.cuts, ...cuts],
    filters: filter === undefined ? around.filters : [...around.filters, filter],
  }
}

/** The "a" in "url(#a)". */
const idIn = (value: string) => /^url\(#([^)]*)\)$/.exec(value)?.[1]

/**
 * Gives the look of elements under these rules. Of a property that is set several times, the last value counts: attributes come first, then the
 * rules, the more exact ones last, and then the element's own style.
 */
function lookWith(rules: readonly StyleRule[]): (element: SvgElement) => Look {
  const rulesByExactness = rules
    .flatMap(({ selector, declarations }) =>
      selector
        .split(',')
        .map(single => ({ selector: single.trim(), properties: declarationsIn(declarations) })),
    )
    .sort((one, other) => exactness(one.selector) - exactness(other.selector))
  // Selectors such as "g > path" also depend on the elements around.
  const looksAround = rulesByExactness.some(({ selector }) => /[\s>+~]/.test(selector))
  if (looksAround) throw new Error('A rule looks around.')

  return element => {
    const { attributes } = element
    const properties = [
      ...Object.entries(attributes).filter(([name]) => PROPERTIES.has(name)),
      ...rulesByExactness.flatMap(rule => (applies(rule.selector, element) ? rule.properties : [])),
      ...declarationsIn(attributes.style ?? ''),
    ]
    return Object.fromEntries(properties.map(([name, value]) => [name, withoutImportant(value)]))
  }
}

const withoutImportant = (value: string): string => value.split('!', 1).join().trim()

/** Takes "path#logo.cls-1" apart into "path", "#logo" and ".cls-1". */
const partsOf = (selector: string) => selector.match(/[.#]?[^.#*]+/g) ?? []

const exactness = (selector: string): number =>
  partsOf(selector).reduce((sum, part) => sum + exactnessOfPart(part), 0)

function exactnessOfPart(part: string): number {
  if (part.startsWith('#')) return 10_000
  return part.startsWith('.') ? 100 : 1
}

const applies = (selector: string, { name, attributes: { id, class: names = '' } }: SvgElement): boolean =>
  partsOf(selector).every(part => {
    if (part.startsWith('#')) return part.slice(1) === id
    if (part.startsWith('.')) return names.split(/\s+/).includes(part.slice(1))
    return part === name
  })
