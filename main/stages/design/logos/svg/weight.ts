// How long a browser would draw. Where a mask has a mask that has a mask, the length of the text doesn't tell.

import type { StyleRule } from './styles'
import {
  elementsOf,
  everyElement,
  idsOf,
  MAX_DEPTH,
  type SvgElement,
  type SvgTree,
  TooMuch,
  targetOf,
} from './tree'
import { FILTER_STEPS, PROPERTIES } from './vocabulary'

/** In plain shapes: a browser draws so many in a second or two. */
export const MAX_WEIGHT = 100_000
const FILTER_STEP = 150
const LAYER = 5
/** To find out whether a rule of a stylesheet applies. */
const RULE = 0.1

/** What an element's styles refer to. */
interface Load {
  /** For itself and everything in it. */
  paints: number
  /** For each of its points. */
  markers: number
  once: number
}

export function weightOf({ root, rules }: SvgTree): number {
  const ids = idsOf(root)
  const rulesOf = new Map<string, StyleRule[]>()
  for (const rule of rules) {
    for (const mark of new Set(rule.marks)) {
      const others = rulesOf.get(mark)
      if (others) others.push(rule)
      else rulesOf.set(mark, [rule])
    }
  }
  const weights = new Map<SvgElement, number>()
  const loads = new Map<string, Load>()

  function weigh(element: SvgElement, depth: number): number {
    const known = weights.get(element)
    if (known !== undefined) return known
    if (depth > 2 * MAX_DEPTH) throw new TooMuch()
    // What leads back to itself never ends.
    weights.set(element, Number.POSITIVE_INFINITY)
    let inner = FILTER_STEPS.has(element.name) ? FILTER_STEP : 1
    for (const child of elementsOf(element)) inner += weigh(child, depth + 1)
    if (element.name === 'use') inner += weighTarget(targetOf(element), depth)
    let weight = inner
    for (const load of [
      loadOf(stylesOf(element), depth),
      ...marksOf(element).map(mark => ruleLoad(mark, depth)),
    ]) {
      weight += load.once + load.paints * inner
      if (load.markers) weight += load.markers * pointsOf(element)
    }
    weights.set(element, weight)
    return weight
  }

  function weighTarget(id: string, depth: number): number {
    const target = ids.get(id)
    return target && !target.name.endsWith('Gradient') ? LAYER + weigh(target, depth + 1) : 0
  }

  function loadOf(declarations: string, depth: number): Load {
    const load: Load = { paints: 0, markers: 0, once: 0 }
    if (!declarations.includes('url(#')) return load
    for (const declaration of declarations.split(';')) {
      const kind = /^(?:fill|stroke):/.test(declaration)
        ? 'paints'
        : declaration.startsWith('marker')
          ? 'markers'
          : 'once'
      for (const [, id = ''] of declaration.matchAll(/url\(#([^)]*)\)/g)) load[kind] += weighTarget(id, depth)
    }
    return load
  }

  function ruleLoad(mark: string, depth: number): Load {
    const known = loads.get(mark)
    if (known) return known
    const endless = Number.POSITIVE_INFINITY
    loads.set(mark, { paints: endless, markers: endless, once: endless })
    const matching = rulesOf.get(mark) ?? []
    const load = loadOf(matching.map(({ declarations }) => declarations).join(';'), depth)
    load.once += matching.length * RULE
    loads.set(mark, load)
    return load
  }

  return weigh(root, 0)
}

const marksOf = ({ name, attributes: { id, class: names = '' } }: SvgElement): string[] => [
  '*',
  name,
  ...(id ? [`#${id}`] : []),
  ...new Set(names.split(/\s+/).map(name => `.${name}`)),
]

const stylesOf = ({ attributes }: SvgElement): string =>
  Object.entries(attributes)
    .flatMap(([name, value]) => (name === 'style' ? value : PROPERTIES.has(name) ? `${name}:${value}` : []))
    .join(';')

/** At most, of itself and everything in it. */
const pointsOf = (element: SvgElement): number =>
  everyElement(element).reduce(
    (points, { attributes: { d = '', points: corners = '' } }) => points + (d.length + corners.length) / 2,
    1,
  )
