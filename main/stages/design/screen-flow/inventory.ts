// The inventory: a list of a product's screens and of the ways through them. The agent writes it as screens.json, the repository keeps
// it, and later stages find a screen's frame by it.

import { idOf, isObject, oneLine, parseJson, uniqueId, visibleText } from '../../common/text'
import type { Breakpoint, Flow, Gap, Screen, ScreensInventory, ShownScreen } from './records'

export const SCREENS_FILE = '.vask/design/screens.json'
export const SOURCE_FILE = '.vask/design/source.json'
export const DESIGN_MD = '.vask/specs/DESIGN.md'
export const LOGO_FILE = '.vask/identity/logo.svg'

/** Whatever an agent lists beyond these numbers is left out. */
const MOST = { screens: 80, steps: 30, features: 40, components: 200, breakpoints: 6 }
/** In characters. */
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
const WIDEST_PIXELS = 9999

/** The example by which the prompts explain the file. */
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
  typeof value === 'string' ? oneLine(visibleText(value), longest) : ''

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
/** The id of the screen that the agent has named. */
type IdFor = (agentsId: string) => string | undefined

/** An id of the agent's may have to be changed: to be kebab-case, or to be unique. */
function screensOf(raw: unknown, featuresOf: FeaturesOf): { screens: Screen[]; idFor: IdFor } {
  const screens: Screen[] = []
  const idsByAgentsId = new Map<string, string>()
  const takenIds = new Set<string>()
  for (const item of itemsOf(raw)) {
    if (screens.length === MOST.screens) break
    const name = textOf(item.name, LONGEST.name)
    const nodeId = textOf(item.nodeId, LONGEST.nodeId)
    // The screen's picture is a file with the node's id as its name, and must not lie in another folder.
    if (!name || !nodeId || /[/\\]/.test(nodeId)) continue
    const agentsId = textOf(item.id, LONGEST.id)
    const id = uniqueId(idOf(agentsId || name, 'screen'), takenIds)
    takenIds.add(id)
    if (agentsId && !idsByAgentsId.has(agentsId)) idsByAgentsId.set(agentsId, id)
    const purpose = textOf(item.purpose, LONGEST.purpose)
    screens.push({ id, nodeId, name, purpose, features: featuresOf(item.features) })
  }
  return { screens, idFor: id => (takenIds.has(id) ? id : idsByAgentsId.get(id)) }
}

function flowsOf(raw: unknown, idFor: IdFor, featuresOf: FeaturesOf): Flow[] {
  const takenIds = new Set<string>()
  return itemsOf(raw).flatMap((item): Flow[] => {
    const name = textOf(item.name, LONGEST.name)
    const steps = [...new Set(textsOf(item.steps, MOST.steps).flatMap(step => idFor(step) ?? []))]
    if (!name || !steps.length) return []
    const id = uniqueId(idOf(textOf(item.id, LONGEST.id) || name, 'flow'), takenIds)
    takenIds.add(id)
    return [{ id, name, steps, features: featuresOf(item.features) }]
  })
}

function breakpointOf(item: Record<string, unknown>): Breakpoint[] {
  const name = textOf(item.name, LONGEST.breakpoint)
  const width = typeof item.width === 'boolean' ? 0 : Math.round(Number(item.width))
  return name && width > 0 && width <= WIDEST_PIXELS ? [{ name, width }] : []
}

/** The text of screens.json. */
export function renderInventory(inventory: ScreensInventory): string {
  const { flows, gaps, components, breakpoints } = inventory
  const screens = inventory.screens.map(screenOf)
  return `${JSON.stringify({ screens, flows, gaps, components, breakpoints }, null, 2)}\n`
}

/** A screen as the inventory has it, without what was read from its frame, as the width. */
export const screenOf = ({ id, nodeId, name, purpose, features }: Screen): Screen => ({
  id,
  nodeId,
  name,
  purpose,
  features,
})

/**
 * How well the screens cover the features. `gaps`: those that the agent has listed, and one for each feature that no drawn screen shows.
 * `covered`: how many features have no gap.
 */
export function coverageOf(
  features: readonly { id: string }[],
  screens: readonly ShownScreen[],
  listedGaps: readonly Gap[],
): { gaps: Gap[]; covered: number } {
  const featureIds = new Set(features.map(({ id }) => id))
  const isDrawn = ({ found, doubt }: ShownScreen) => found && doubt !== 'empty'
  const drawnFeatures = new Set(screens.filter(isDrawn).flatMap(screen => screen.features))
  const agentsGaps = listedGaps.filter(({ featureId }) => !featureIds.size || featureIds.has(featureId))
  const featuresWithGap = new Set(agentsGaps.map(({ featureId }) => featureId))
  const otherFeatures = [...featureIds].filter(id => !featuresWithGap.has(id))

  const missingGaps = otherFeatures
    .filter(id => !drawnFeatures.has(id))
    .map((featureId): Gap => {
      const emptyScreen = screens.find(({ found, features }) => found && features.includes(featureId))
      return emptyScreen
        ? { featureId, screenId: emptyScreen.id, note: 'Nothing is drawn on its screen yet.' }
        : { featureId, screenId: null, note: 'No screen covers it.' }
    })
  return {
    gaps: [...agentsGaps, ...missingGaps],
    covered: otherFeatures.filter(id => drawnFeatures.has(id)).length,
  }
}
