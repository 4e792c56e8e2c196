// Estimates how long a browser would need to draw an SVG. The length of its text doesn't tell: masks may have masks that have masks, and
// each of them is drawn again wherever it is used.

import { lengthOf, numbersOf } from './lengths'
import { pixelsIn } from './pictures'
import type { StyleRule } from './styles'
import { elementsOf, idsOf, MAX_DEPTH, type SvgElement, type SvgTree, TooMuch, targetOf } from './tree'
import { FILTER_STEPS, PROPERTIES } from './vocabulary'

// All weights count plain shapes: what takes a browser as long as 20 of them weighs 20.

/** A browser draws so many plain shapes in a second or two. */
export const MAX_WEIGHT = 50_000
const FILTER_STEP_WEIGHT = 150
/** How far a filter's step may look around each pixel, as a share of the drawing's size. Beyond that, it takes longer in proportion. */
const NEAR_REACH = 0.02
/** The size of a drawing that doesn't say it. */
const USUAL_SIZE = 100
/** How many times as wide and high as its element a filter may be, as for a shadow. A larger one takes longer in proportion. */
const USUAL_REGION = 3
/** A mask, a pattern or a clip path is drawn by itself first, on a layer of its own. */
const LAYER_WEIGHT = 20
/** For finding out whether a rule of a stylesheet applies to an element. */
const RULE_WEIGHT = 0.1
const DASH_WEIGHT = 0.08
/** For each pixel of an embedded picture. */
const PIXEL_WEIGHT = 0.0005

/** The weight that styles give to an element, by how often it counts. */
interface Load {
  /** Counts for the element and for each one in it. */
  paints: number
  /** Counts for each point of its lines. */
  markers: number
  /** Counts for each unit of its lines' length. */
  dashes: number
  /** Counts once. */
  once: number
}

const NOTHING: Load = { paints: 0, markers: 0, dashes: 0, once: 0 }

/** Infinite, or no number at all, for drawings that lead back to themselves. Throws `TooMuch` for those that go too deep. */
export function weightOf({ root, rules }: SvgTree): number {
  const ids = idsOf(root)
  const size = sizeOf(root)
  const rulesByMark = groupByMark(rules)
  const points = summedOver(pointsOf, ids)
  const lengths = summedOver(lengthOf, ids)
  const weights = new Map<SvgElement, number>()
  const loads = new Map<string, Load>()

  function weigh(element: SvgElement, depth: number): number {
    const finishedWeight = weights.get(element)
    if (finishedWeight !== undefined) return finishedWeight
    // The elements themselves are never deeper than `MAX_DEPTH`, but references lead on from there.
    if (depth > 2 * MAX_DEPTH) throw new TooMuch()
    // Found again below the element itself: it leads back to itself, and drawing it would never end.
    weights.set(element, Number.POSITIVE_INFINITY)

    let inner = ownWeight(element, size)
    for (const child of elementsOf(element)) inner += weigh(child, depth + 1)
    if (element.name === 'filter') inner *= regionFactor(element, size)
    if (element.name === 'use') inner += weighTarget(targetOf(element), depth)

    const styleLoad = loadOf(stylesOf(element), depth)
    const ruleLoads = marksOf(element).map(mark => ruleLoad(mark, depth))
    let weight = inner
    for (const load of [styleLoad, ...ruleLoads]) {
      weight += load.once + load.paints * inner
      if (load.markers) weight += load.markers * points(element)
      if (load.dashes) weight += load.dashes * DASH_WEIGHT * lengths(element)
    }
    weights.set(element, weight)
    return weight
  }

  /** Gradients weigh nothing. */
  function weighTarget(id: string, depth: number): number {
    const target = ids.get(id)
    return target && !target.name.endsWith('Gradient') ? weigh(target, depth + 1) : 0
  }

  function weighLayer(id: string, depth: number): number {
    const weight = weighTarget(id, depth)
    return weight && LAYER_WEIGHT + weight
  }

  function loadOf(declarations: string, depth: number): Load {
    const load = { ...NOTHING }
    if (!/url\(#|dasharray/.test(declarations)) return load
    for (const declaration of declarations.split(';')) {
      const property = declaration.slice(0, declaration.indexOf(':'))
      const kind = loadKindOf(property)
      for (const [, id = ''] of declaration.matchAll(/url\(#([^)]*)\)/g)) load[kind] += weighLayer(id, depth)

      const dashes = property === 'stroke-dasharray' ? numbersOf(declaration) : []
      const length = dashes.reduce((sum, dash) => sum + dash, 0)
      if (length > 0) load.dashes += dashes.length / length
    }
    return load
  }

  /** The load of all rules that may apply to elements with this mark. */
  function ruleLoad(mark: string, depth: number): Load {
    const finishedLoad = loads.get(mark)
    if (finishedLoad) return finishedLoad
    loads.set(mark, { ...NOTHING, once: Number.POSITIVE_INFINITY })
    const matching = rulesByMark.get(mark) ?? []
    const load = loadOf(matching.map(({ declarations }) => declarations).join(';'), depth)
    load.once += matching.length * RULE_WEIGHT
    loads.set(mark, load)
    return load
  }

  return weigh(root, 0)
}

function groupByMark(rules: readonly StyleRule[]): Map<string, StyleRule[]> {
  const rulesByMark = new Map<string, StyleRule[]>()
  for (const rule of rules) {
    for (const mark of new Set(rule.marks)) {
      const sameMark = rulesByMark.get(mark)
      if (sameMark) sameMark.push(rule)
      else rulesByMark.set(mark, [rule])
    }
  }
  return rulesByMark
}

/** How often a reference in this property is drawn. */
function loadKindOf(property: string): 'paints' | 'markers' | 'once' {
  if (property === 'fill' || property === 'stroke') return 'paints'
  return property.startsWith('marker') ? 'markers' : 'once'
}

/** Without the elements in it. */
function ownWeight(element: SvgElement, size: number): number {
  const weight = FILTER_STEPS.has(element.name)
    ? FILTER_STEP_WEIGHT * Math.max(1, reachOf(element) / (NEAR_REACH * size))
    : 1
  return element.name === 'image' ? weight + PIXEL_WEIGHT * pixelsIn(targetOf(element)) : weight
}

/** The longer side of the drawing. */
function sizeOf({ attributes: { viewBox = '', width = '', height = '' } }: SvgElement): number {
  const box = numbersOf(viewBox)
  const sides = box.length === 4 ? box.slice(2) : [width, height].map(Number.parseFloat)
  const sidesGiven = sides.filter(side => side > 0)
  return sidesGiven.length ? Math.max(...sidesGiven) : USUAL_SIZE
}

/** How much larger than usual the region of a filter is, and so how much longer its steps take. */
function regionFactor(
  { attributes: { filterUnits, width = '', height = '' } }: SvgElement,
  size: number,
): number {
  const isInDrawingsUnits = filterUnits === 'userSpaceOnUse'
  /** How many times as long as the element's side, or as the whole drawing. */
  const sides = [width, height].map(length => {
    const number = Math.abs(Number.parseFloat(length)) || 0
    if (length.trim().endsWith('%')) return number / 100
    return isInDrawingsUnits ? number / size : number
  })
  return sides.reduce((factor, side) => factor * Math.max(1, side / USUAL_REGION), 1)
}

/** How far around each pixel a filter's step looks. */
const reachOf = ({ attributes: { stdDeviation = '', radius = '', order = '' } }: SvgElement): number =>
  Math.max(0, ...numbersOf(`${stdDeviation} ${radius} ${order}`))

/** All marks by which the rules of a stylesheet may mean the element, as `StyleRule` has them. */
const marksOf = ({ name, attributes: { id, class: names = '' } }: SvgElement): string[] => [
  '*',
  name,
  ...(id ? [`#${id}`] : []),
  ...new Set(names.split(/\s+/).map(name => `.${name}`)),
]

/** The element's own styles, whether they are attributes or declarations. */
const stylesOf = ({ attributes }: SvgElement): string =>
  Object.entries(attributes)
    .flatMap(([name, value]) => {
      if (name === 'style') return value
      if (PROPERTIES.has(name)) return `${name}:${value}`
      return []
    })
    .join(';')

/** At most: each point of a line takes two characters or more. */
const pointsOf = ({ attributes: { d = '', points = '' } }: SvgElement) => 1 + (d.length + points.length) / 2

type Measure = (element: SvgElement) => number

/** Measures an element together with everything that is drawn in it. */
function summedOver(measure: Measure, ids: ReadonlyMap<string, SvgElement>): Measure {
  const sums = new Map<SvgElement, number>()
  return function sumOf(element): number {
    const finishedSum = sums.get(element)
    if (finishedSum !== undefined) return finishedSum
    sums.set(element, 0)
    const target = element.name === 'use' && ids.get(targetOf(element))
    const within = target ? [target] : elementsOf(element)
    const sum = within.reduce((total, inner) => total + sumOf(inner), measure(element))
    sums.set(element, sum)
    return sum
  }
}
