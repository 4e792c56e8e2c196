// The list of a product's screens and of the ways through them. The agent writes it, the repository keeps it, and later
// stages find a screen's frame by it.

import { idOf, isObject, oneLine, parseJson, uniqueId, visible } from '../../common/text'
import type { Breakpoint, Flow, Gap, Screen, ScreensInventory, ShownScreen } from './records'

export const SCREENS_FILE = '.vask/design/screens.json'
export const SOURCE_FILE = '.vask/design/source.json'
export const DESIGN_MD = '.vask/specs/DESIGN.md'
export const LOGO_FILE = '.vask/identity/logo.svg'

const MOST = { screens: 80, steps: 30, features: 40, components: 200, breakpoints: 6 }
const LONGEST = {
  id: 48,
  nodeId: 40,
  name: 80,
  purpose: 80,
  feature: 60,
  note: 240,
  breakpoint: 30,
  item: 200,
}
const WIDEST = 9999

/** What the agent is shown of the file. */
export const SHAPE = JSON.stringify(
  {
    screens: [
      {
        id: 'dashboard',
        nodeId: '<id of the screen’s top-level frame in design.pen>',
        name: 'Dashboard',
        purpose: 'Today’s events at a glance',
        features: ['<feature id>'],
      },
    ],
    flows: [
      { id: 'event-check-in', name: 'Event check-in', steps: ['<screen id>'], features: ['<feature id>'] },
    ],
    gaps: [
      {
        feature: '<feature id>',
        screen: '<screen id, or null>',
        note: 'Nothing asks before a guest is removed.',
      },
    ],
    components: ['Button / Primary', 'Input', 'Event card'],
    breakpoints: [{ name: 'desktop', width: 1440 }],
  },
  null,
  2,
)

const textOf = (value: unknown, longest: number): string =>
  typeof value === 'string' ? oneLine(visible(value), longest) : ''

const itemsOf = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter(isObject) : []

const textsOf = (value: unknown, most: number): string[] =>
  Array.isArray(value)
    ? [...new Set(value.map(item => textOf(item, LONGEST.item)).filter(Boolean))].slice(0, most)
    : []

/** Null: it lists no screen that can be used. Without known features, whatever the agent names is taken for one. */
export function parseInventory(raw: string, knownFeatures: ReadonlySet<string>): ScreensInventory | null {
  const file = parseJson(raw)
  if (!isObject(file)) return null
  const isFeature = (id: string) => !knownFeatures.size || knownFeatures.has(id)
  const featuresOf = (value: unknown) => textsOf(value, MOST.features).filter(isFeature)
  const { screens, idFor } = screensOf(file.screens, featuresOf)
  if (!screens.length) return null
  return {
    screens,
    flows: flowsOf(file.flows, idFor, featuresOf),
    gaps: itemsOf(file.gaps).flatMap((gap): Gap[] => {
      const featureId = textOf(gap.feature ?? gap.featureId, LONGEST.feature)
      if (!featureId || !isFeature(featureId)) return []
      const screenId = idFor(textOf(gap.screen ?? gap.screenId, LONGEST.id)) ?? null
      return [{ featureId, screenId, note: textOf(gap.note, LONGEST.note) || 'Not fully covered.' }]
    }),
    components: textsOf(file.components, MOST.components),
    breakpoints: itemsOf(file.breakpoints).flatMap(breakpointOf).slice(0, MOST.breakpoints),
  }
}

type FeaturesOf = (value: unknown) => string[]
type IdFor = (given: string) => string | undefined

/** `idFor` also knows a screen by the id that the agent gave it, where that had to be changed. */
function screensOf(raw: unknown, featuresOf: FeaturesOf): { screens: Screen[]; idFor: IdFor } {
  const screens: Screen[] = []
  const given = new Map<string, string>()
  const taken = new Set<string>()
  for (const item of itemsOf(raw)) {
    if (screens.length === MOST.screens) break
    const name = textOf(item.name, LONGEST.name)
    const nodeId = textOf(item.nodeId, LONGEST.nodeId)
    // The screen's picture is a file of this name.
    if (!name || !nodeId || /[/\\]/.test(nodeId)) continue
    const own = textOf(item.id, LONGEST.id)
    const id = uniqueId(idOf(own || name, 'screen'), taken)
    taken.add(id)
    if (own && !given.has(own)) given.set(own, id)
    const purpose = textOf(item.purpose, LONGEST.purpose)
    screens.push({ id, nodeId, name, purpose, features: featuresOf(item.features) })
  }
  return { screens, idFor: id => (taken.has(id) ? id : given.get(id)) }
}

function flowsOf(raw: unknown, idFor: IdFor, featuresOf: FeaturesOf): Flow[] {
  const taken = new Set<string>()
  return itemsOf(raw).flatMap((item): Flow[] => {
    const name = textOf(item.name, LONGEST.name)
    const steps = [...new Set(textsOf(item.steps, MOST.steps).flatMap(step => idFor(step) ?? []))]
    if (!name || !steps.length) return []
    const id = uniqueId(idOf(textOf(item.id, LONGEST.id) || name, 'flow'), taken)
    taken.add(id)
    return [{ id, name, steps, features: featuresOf(item.features) }]
  })
}

function breakpointOf(item: Record<string, unknown>): Breakpoint[] {
  const name = textOf(item.name, LONGEST.breakpoint)
  const width = typeof item.width === 'boolean' ? 0 : Math.round(Number(item.width))
  return name && width > 0 && width <= WIDEST ? [{ name, width }] : []
}

/** Only what belongs into the file, in its order. */
export function renderInventory(inventory: ScreensInventory): string {
  const { flows, gaps, components, breakpoints } = inventory
  const screens = inventory.screens.map(screenOf)
  return `${JSON.stringify({ screens, flows, gaps, components, breakpoints }, null, 2)}\n`
}

/** Without what the design itself has told of its frame. */
export const screenOf = ({ id, nodeId, name, purpose, features }: Screen): Screen => ({
  id,
  nodeId,
  name,
  purpose,
  features,
})

/** The gaps that the agent has told of, and the features that no screen in the design shows. */
export function coverageOf(
  features: readonly { id: string }[],
  screens: readonly ShownScreen[],
  claimed: readonly Gap[],
): { gaps: Gap[]; covered: number } {
  const known = new Set(features.map(({ id }) => id))
  const isDrawn = ({ found, doubt }: ShownScreen) => found && doubt !== 'empty'
  const shown = new Set(screens.filter(isDrawn).flatMap(screen => screen.features))
  const told = claimed.filter(({ featureId }) => !known.size || known.has(featureId))
  const hasGap = new Set(told.map(({ featureId }) => featureId))
  const missing = [...known].filter(id => !shown.has(id) && !hasGap.has(id))
  return {
    gaps: [
      ...told,
      ...missing.map(featureId => {
        const empty = screens.find(({ found, features }) => found && features.includes(featureId))
        return empty
          ? { featureId, screenId: empty.id, note: 'Nothing is drawn on its screen yet.' }
          : { featureId, screenId: null, note: 'No screen covers it.' }
      }),
    ],
    covered: [...known].filter(id => shown.has(id) && !hasGap.has(id)).length,
  }
}
