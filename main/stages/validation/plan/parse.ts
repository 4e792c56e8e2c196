// Reads the planning agent's answer. Scenarios that the browser can't walk are left out, and features that the agent has
// forgotten are added.

import { readAnswer } from '../../common/json-answer'
import { Unreadable } from '../../common/once-more'
import { pad2 } from '../../common/record'
import { isObject } from '../../common/text'
import { localeOf } from '../browser/locale'
import type { PlannedScenario, SignInEntry, ValidationPlan } from '../records'
import { pathOf, stepsOf } from './steps'
import { plainWords } from './words'

export const MAX_SCENARIOS = 60
const LONGEST = { id: 40, requirement: 300 }

interface PlanContext {
  /** The features document's file name. */
  document: string
  /** The features in scope. */
  features: readonly { name: string }[]
}

interface ParsedPlan {
  plan: ValidationPlan
  /** Sentences for the run's log on what was left out of the agent's plan. */
  notes: string[]
}

type Requirement = ValidationPlan['requirements'][number]

/** Throws when the plan has nothing to run. The message is read by the user, and by the agent that tries again. */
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
  const forgotten = requirementsOfForgotten(features, scenarios, requirements)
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

/** Requirements that no scenario tries. */
export const untriedRequirements = ({ requirements }: ValidationPlan): Requirement[] =>
  requirements.filter(({ scenarioIds }) => !scenarioIds.length)

/** Adds scenarios out of the agent's second answer, which it was asked for because some requirements had none. */
export function addScenarios(plan: ValidationPlan, text: string): ParsedPlan {
  const read = readAnswer(text)
  if (!read.answer) return { plan, notes: [] }
  const { scenarios, keys, notes } = scenariosIn(read.answer.scenarios, plan.scenarios.length)
  const newRequirements = requirementsIn(read.answer.requirements, keys)
  const requirements = plan.requirements.map(requirement => {
    if (requirement.scenarioIds.length) return requirement
    const { scenarioIds = [] } = newRequirements.find(({ id }) => id === requirement.id) ?? {}
    return { ...requirement, scenarioIds }
  })
  // Scenarios that belong to none of those requirements are left out: they would only take time.
  const used = new Set(requirements.flatMap(({ scenarioIds }) => scenarioIds))
  const more = scenarios.filter(({ key }) => used.has(key))
  return { plan: { ...plan, scenarios: [...plan.scenarios, ...more], requirements }, notes }
}

const objectsIn = (list: unknown) => (Array.isArray(list) ? list.filter(isObject) : [])

/** `countBefore`: how many scenarios the plan has already. */
function scenariosIn(list: unknown, countBefore = 0) {
  const scenarios: PlannedScenario[] = []
  const notes: string[] = []
  /** The scenarios' keys, by the ids that the agent has given them. */
  const keys = new Map<string, string>()
  const plannedScenarios = objectsIn(list)
  for (const [index, scenario] of plannedScenarios.entries()) {
    if (countBefore + scenarios.length === MAX_SCENARIOS) {
      notes.push(
        `The plan has more than ${MAX_SCENARIOS} scenarios: the last ${plannedScenarios.length - index} are left out.`,
      )
      break
    }
    const id = plainWords(scenario.id, LONGEST.id)
    const count = countBefore + scenarios.length + 1
    const name = plainWords(scenario.name) || id || `Scenario ${count}`
    const steps = stepsOf(scenario.steps)
    if (typeof steps === 'string') {
      notes.push(`“${name}” is left out of the plan: ${steps}.`)
      continue
    }
    const key = `S-${pad2(count)}`
    if (id) keys.set(id, key)
    const { as } = scenario
    const walker: Pick<PlannedScenario, 'as'> = as === 'user' || as === 'visitor' ? { as } : {}
    scenarios.push({ key, feature: plainWords(scenario.feature) || 'General', name, ...walker, steps })
  }
  return { scenarios, keys, notes }
}

function requirementsIn(list: unknown, keys: ReadonlyMap<string, string>): Requirement[] {
  const plannedRequirements = objectsIn(list).map(({ id, text, scenarioIds }) => ({
    id: plainWords(id, LONGEST.id),
    text: plainWords(text, LONGEST.requirement),
    scenarioIds: [
      ...new Set(
        (Array.isArray(scenarioIds) ? scenarioIds : []).flatMap(
          each => keys.get(plainWords(each, LONGEST.id)) ?? [],
        ),
      ),
    ],
  }))
  const usedIds = new Set(plannedRequirements.map(({ id }) => id))
  const requirements = new Map<string, Requirement>()
  for (const requirement of plannedRequirements) {
    if (!requirement.text) continue
    const { id } = requirement
    const uniqueId = id && !requirements.has(id) ? id : newId(requirements.size, usedIds)
    usedIds.add(uniqueId)
    requirements.set(uniqueId, { ...requirement, id: uniqueId })
  }
  return [...requirements.values()]
}

/** The next id that isn't used yet, as "R-04" when there are three requirements. */
function newId(count: number, usedIds: ReadonlySet<string>): string {
  let number = count + 1
  while (usedIds.has(`R-${pad2(number)}`)) number++
  return `R-${pad2(number)}`
}

/**
 * For each feature in scope that the agent has forgotten: a requirement with the feature's name. It has the feature's
 * scenarios, if any.
 */
function requirementsOfForgotten(
  features: PlanContext['features'],
  scenarios: readonly PlannedScenario[],
  requirements: readonly Requirement[],
): Requirement[] {
  const triedScenarioIds = new Set(requirements.flatMap(({ scenarioIds }) => scenarioIds))
  const usedIds = new Set(requirements.map(({ id }) => id))
  return features.flatMap(feature => {
    const scenarioIds = scenarios
      .filter(scenario => comparable(scenario.feature) === comparable(plainWords(feature.name)))
      .map(({ key }) => key)
    if (scenarioIds.some(key => triedScenarioIds.has(key))) return []
    const id = newId(usedIds.size, usedIds)
    usedIds.add(id)
    return { id, text: plainWords(feature.name, LONGEST.requirement), scenarioIds }
  })
}

/** Reduces a heading to its words, to compare it: agents change case and punctuation when they copy one. */
const comparable = (heading: string): string =>
  heading
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()

function signInOf(value: unknown): SignInEntry | null {
  const path = isObject(value) ? pathOf(value.path) : null
  return path && isObject(value) ? { path, click: plainWords(value.click) || null } : null
}
