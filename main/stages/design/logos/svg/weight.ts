// How long a browser would draw. Where a mask has a mask that has a mask, the length of the text doesn't tell.

import { lengthOf, numbersOf } from './lengths'
import { pixelsIn } from './pictures'
import type { StyleRule } from './styles'
import { elementsOf, idsOf, MAX_DEPTH, type SvgElement, type SvgTree, TooMuch, targetOf } from './tree'
import { FILTER_STEPS, PROPERTIES } from './vocabulary'

/** In plain shapes: a browser draws so many in a second or two. */
export const MAX_WEIGHT = 50_000
const FILTER_STEP = 150
/** A share of the drawing's size: a step that reaches further takes longer in proportion. */
const NEAR = 0.02
const ANY_SIZE = 100
/** A shadow's region, for each side. Steps that follow each other in a larger region grow with it. */
const ORDINARY_REGION = 3
/** A mask, a pattern, a clip path: each is drawn on a ground of its own first. */
const LAYER = 20
/** To find out whether a rule of a stylesheet applies. */
const RULE = 0.1
const DASH = 0.08
/** For each pixel of a picture. */
const PIXEL = 0.0005

/** What an element's styles refer to. */
interface Load {
  /** For itself and everything in it. */
  paints: number
  /** For each of its points. */
  markers: number
  /** For each unit of length. */
  dashes: number
  once: number
}

const NOTHING: Load = { paints: 0, markers: 0, dashes: 0, once: 0 }

export function weightOf({ root, rules }: SvgTree): number {
  const ids = idsOf(root)
  const near = NEAR * sizeOf(root)
  const rulesOf = new Map<string, StyleRule[]>()
  for (const rule of rules) {
    for (const mark of new Set(rule.marks)) {
      const others = rulesOf.get(mark)
      if (others) others.push(rule)
      else rulesOf.set(mark, [rule])
    }
  }
  const points = summed(pointsOf, ids)
  const lengths = summed(lengthOf, ids)
  const weights = new Map<SvgElement, number>()
  const loads = new Map<string, Load>()

  function weigh(element: SvgElement, depth: number): number {
    const known = weights.get(element)
    if (known !== undefined) return known
    if (depth > 2 * MAX_DEPTH) throw new TooMuch()
    // What leads back to itself never ends.
    weights.set(element, Number.POSITIVE_INFINITY)
    let inner = FILTER_STEPS.has(element.name) ? FILTER_STEP * Math.max(1, reachOf(element) / near) : 1
    if (element.name === 'image') inner += PIXEL * pixelsIn(targetOf(element))
    for (const child of elementsOf(element)) inner += weigh(child, depth + 1)
    if (element.name === 'filter') inner *= timesItsSize(element, sizeOf(root))
    if (element.name === 'use') inner += weighTarget(targetOf(element), depth)
    let weight = inner
    for (const load of [
      loadOf(stylesOf(element), depth),
      ...marksOf(element).map(mark => ruleLoad(mark, depth)),
    ]) {
      weight += load.once + load.paints * inner
      if (load.markers) weight += load.markers * points(element)
      if (load.dashes) weight += load.dashes * DASH * lengths(element)
    }
    weights.set(element, weight)
    return weight
  }

  function weighTarget(id: string, depth: number): number {
    const target = ids.get(id)
    return target && !target.name.endsWith('Gradient') ? weigh(target, depth + 1) : 0
  }

  function layerOf(id: string, depth: number): number {
    const weight = weighTarget(id, depth)
    return weight && LAYER + weight
  }

  function loadOf(declarations: string, depth: number): Load {
    const load = { ...NOTHING }
    if (!/url\(#|dasharray/.test(declarations)) return load
    for (const declaration of declarations.split(';')) {
      const property = declaration.slice(0, declaration.indexOf(':'))
      const kind = /^(?:fill|stroke)$/.test(property)
        ? 'paints'
        : property.startsWith('marker')
          ? 'markers'
          : 'once'
      for (const [, id = ''] of declaration.matchAll(/url\(#([^)]*)\)/g)) load[kind] += layerOf(id, depth)
      const dashes = property === 'stroke-dasharray' ? numbersOf(declaration) : []
      const length = dashes.reduce((sum, dash) => sum + dash, 0)
      if (length > 0) load.dashes += dashes.length / length
    }
    return load
  }

  function ruleLoad(mark: string, depth: number): Load {
    const known = loads.get(mark)
    if (known) return known
    loads.set(mark, { ...NOTHING, once: Number.POSITIVE_INFINITY })
    const matching = rulesOf.get(mark) ?? []
    const load = loadOf(matching.map(({ declarations }) => declarations).join(';'), depth)
    load.once += matching.length * RULE
    loads.set(mark, load)
    return load
  }

  return weigh(root, 0)
}

/** Where nothing says it, the drawing counts as small: what it is shown in isn't known. */
function sizeOf({ attributes: { viewBox = '', width = '', height = '' } }: SvgElement): number {
  const box = numbersOf(viewBox)
  const sides = box.length === 4 ? box.slice(2) : [width, height].map(Number.parseFloat)
  const known = sides.filter(side => side > 0)
  return known.length ? Math.max(...known) : ANY_SIZE
}

/** How often what it is drawn for, or the whole drawing, fits into the region of a filter. */
function timesItsSize(
  { attributes: { filterUnits, width = '', height = '' } }: SvgElement,
  size: number,
): number {
  const isOwn = filterUnits === 'userSpaceOnUse'
  const sides = [width, height].map(length => {
    const number = Math.abs(Number.parseFloat(length)) || 0
    if (length.trim().endsWith('%')) return number / 100
    if (isOwn) return number / size
    return number
  })
  return sides.reduce((times, side) => times * Math.max(1, side / ORDINARY_REGION), 1)
}

/** How far around each pixel it looks. */
const reachOf = ({ attributes: { stdDeviation = '', radius = '', order = '' } }: SvgElement): number =>
  Math.max(0, ...numbersOf(`${stdDeviation} ${radius} ${order}`))

const marksOf = ({ name, attributes: { id, class: names = '' } }: SvgElement): string[] => [
  '*',
  name,
  ...(id ? [`#${id}`] : []),
  ...new Set(names.split(/\s+/).map(name => `.${name}`)),
]

const stylesOf = ({ attributes }: SvgElement): string =>
  Object.entries(attributes)
    .flatMap(([name, value]) => {
      if (name === 'style') return value
      if (PROPERTIES.has(name)) return `${name}:${value}`
      return []
    })
    .join(';')

const pointsOf = ({ attributes: { d = '', points = '' } }: SvgElement) => 1 + (d.length + points.length) / 2

type Measure = (element: SvgElement) => number

/** The same of an element and everything that is drawn in it. */
function summed(measure: Measure, ids: ReadonlyMap<string, SvgElement>): Measure {
  const sums = new Map<SvgElement, number>()
  return function sumOf(element): number {
    const known = sums.get(element)
    if (known !== undefined) return known
    sums.set(element, 0)
    const target = element.name === 'use' && ids.get(targetOf(element))
    const within = target ? [target] : elementsOf(element)
    const sum = within.reduce((all, one) => all + sumOf(one), measure(element))
    sums.set(element, sum)
    return sum
  }
}
