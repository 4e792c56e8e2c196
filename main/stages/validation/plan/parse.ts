// Reads the planner's answer. Only what the browser can really walk gets into the plan, and every feature in scope does.

import { readAnswer } from '../../common/json-answer'
import { Unreadable } from '../../common/once-more'
import { pad2 } from '../../common/record'
import { isObject } from '../../common/text'
import { localeOf } from '../browser/locale'
import type { PlannedScenario, SignInEntry, ValidationPlan } from '../records'
import { pathOf, stepsOf } from './steps'
import { words } from './words'

export const MAX_SCENARIOS = 60
const LONGEST = { id: 40, requirement: 300 }

interface PlanContext {
  /** The features document's file name. */
  document: string
  /** Those in scope. */
  features: readonly { name: string }[]
}

interface ParsedPlan {
  plan: ValidationPlan
  /** What isn't in the plan as the agent meant it, for the run's log. */
  notes: string[]
}

type Requirement = ValidationPlan['requirements'][number]

/** Throws with what the agent and the user should know when there is nothing to run. */
export function parsePlan(text: string, { document, features }: PlanContext): ParsedPlan {
  const read = readAnswer(text)
  if (!read.answer) throw new Unreadable(`The agent ended without the plan (${read.wrong}).`)
  const { answer } = read
  const { scenarios, keys, notes } = scenariosIn(answer.scenarios)
  if (!scenarios.length) {
    const why = 'The agent’s plan has no scenario Plovin can run (each must start with goto on a path).'
    throw new Unreadable([why, ...notes.slice(0, 1)].join(' '))
  }
  const requirements = requirementsIn(answer.requirements, keys)
  if (!requirements.length) {
    throw new Unreadable(`The agent’s plan maps no requirement of ${document} to the scenarios.`)
  }
  const forgotten = forgottenFeatures(features, scenarios, requirements)
  const locale = localeOf(answer.locale)
  const signIn = signInOf(answer.signIn)
  const plan = {
    ...(locale && { locale }),
    ...(signIn && { signIn }),
    scenarios,
    requirements: [...requirements, ...forgotten],
  }
  return { plan, notes }
}

export const untried = ({ requirements }: ValidationPlan): Requirement[] =>
  requirements.filter(({ scenarioIds }) => !scenarioIds.length)

/** The plan with what the agent was asked for once more: new scenarios for those that had none. */
export function withMore(plan: ValidationPlan, text: string): ParsedPlan {
  const read = readAnswer(text)
  if (!read.answer) return { plan, notes: [] }
  const { scenarios, keys, notes } = scenariosIn(read.answer.scenarios, plan.scenarios.length)
  const found = requirementsIn(read.answer.requirements, keys)
  const requirements = plan.requirements.map(requirement => {
    if (requirement.scenarioIds.length) return requirement
    const { scenarioIds = [] } = found.find(({ id }) => id === requirement.id) ?? {}
    return { ...requirement, scenarioIds }
  })
  // One that nothing needs would only take its time.
  const used = new Set(requirements.flatMap(({ scenarioIds }) => scenarioIds))
  const more = scenarios.filter(({ key }) => used.has(key))
  return { plan: { ...plan, scenarios: [...plan.scenarios, ...more], requirements }, notes }
}

const objectsIn = (list: unknown) => (Array.isArray(list) ? list.filter(isObject) : [])

/** `before`: how many the plan has already. */
function scenariosIn(list: unknown, before = 0) {
  const scenarios: PlannedScenario[] = []
  const notes: string[] = []
  /** By the agent's own ids. */
  const keys = new Map<string, string>()
  const planned = objectsIn(list)
  for (const [index, scenario] of planned.entries()) {
    if (before + scenarios.length === MAX_SCENARIOS) {
      notes.push(
        `The plan has more than ${MAX_SCENARIOS} scenarios: the last ${planned.length - index} are left out.`,
      )
      break
    }
    const id = words(scenario.id, LONGEST.id)
    const count = before + scenarios.length + 1
    const name = words(scenario.name) || id || `Scenario ${count}`
    const steps = stepsOf(scenario.steps)
    if (typeof steps === 'string') {
      notes.push(`“${name}” is left out of the plan: ${steps}.`)
      continue
    }
    const key = `S-${pad2(count)}`
    if (id) keys.set(id, key)
    const { as } = scenario
    const who: Pick<PlannedScenario, 'as'> = as === 'user' || as === 'visitor' ? { as } : {}
    scenarios.push({ key, feature: words(scenario.feature) || 'General', name, ...who, steps })
  }
  return { scenarios, keys, notes }
}

function requirementsIn(list: unknown, keys: ReadonlyMap<string, string>): Requirement[] {
  const planned = objectsIn(list).map(({ id, text, scenarioIds }) => ({
    id: words(id, LONGEST.id),
    text: words(text, LONGEST.requirement),
    scenarioIds: [
      ...new Set(
        (Array.isArray(scenarioIds) ? scenarioIds : []).flatMap(
          each => keys.get(words(each, LONGEST.id)) ?? [],
        ),
      ),
    ],
  }))
  const named = new Set(planned.map(({ id }) => id))
  const requirements = new Map<string, Requirement>()
  for (const requirement of planned) {
    if (!requirement.text) continue
    const { id } = requirement
    const own = id && !requirements.has(id) ? id : newId(requirements.size, named)
    named.add(own)
    requirements.set(own, { ...requirement, id: own })
  }
  return [...requirements.values()]
}

function newId(before: number, taken: ReadonlySet<string>): string {
  let number = before + 1
  while (taken.has(`R-${pad2(number)}`)) number++
  return `R-${pad2(number)}`
}

/** Those in scope that no requirement of the agent's stands for. Without a scenario they can't be verified. */
function forgottenFeatures(
  features: PlanContext['features'],
  scenarios: readonly PlannedScenario[],
  requirements: readonly Requirement[],
): Requirement[] {
  const tried = new Set(requirements.flatMap(({ scenarioIds }) => scenarioIds))
  const taken = new Set(requirements.map(({ id }) => id))
  return features.flatMap(feature => {
    const scenarioIds = scenarios
      .filter(scenario => plain(scenario.feature) === plain(words(feature.name)))
      .map(({ key }) => key)
    if (scenarioIds.some(key => tried.has(key))) return []
    const id = newId(taken.size, taken)
    taken.add(id)
    return { id, text: words(feature.name, LONGEST.requirement), scenarioIds }
  })
}

/** Agents copy headings freely. */
const plain = (heading: string): string =>
  heading
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()

function signInOf(value: unknown): SignInEntry | null {
  const path = isObject(value) ? pathOf(value.path) : null
  return path && isObject(value) ? { path, click: words(value.click) || null } : null
}
