// Decides which failures the reviewer ignores. A waiver covers the failure that it was given for. If the same scenario fails
// for another reason later, the waiver doesn't count.

import type { RequirementCheck, ScenarioResult, Waiver, WaiverInForce, Waivers } from '../records'

/** The results of a run, or a part of them. */
export interface Results {
  scenarios: readonly ScenarioResult[]
  requirements: readonly RequirementCheck[]
}

/**
 * In characters. The pipeline service only gets the first 500 of an error, and a waiver has to fit the error that is read back from
 * there, too.
 */
const LONGEST_PROBLEM = 400

/**
 * The scenario's error with "#" for numbers, so that it is equal when the same failure comes back. HTTP statuses stay: 404
 * isn't 500.
 */
export const scenarioProblem = ({ error }: Pick<ScenarioResult, 'error'>): string =>
  (error ?? '')
    .replace(/(answered \d{3})|\d+/g, (_, status?: string) => status ?? '#')
    .slice(0, LONGEST_PROBLEM)

/**
 * The problems of the failed scenarios that should prove the requirement. The agent's note isn't a part of it, since it is
 * worded differently each time.
 */
export const requirementProblem = (
  { evidence }: Pick<RequirementCheck, 'evidence'>,
  scenarios: readonly ScenarioResult[],
): string =>
  scenarios
    .filter(({ key, status }) => status === 'failed' && evidence.includes(key))
    .map(scenario => `${scenario.key}: ${scenarioProblem(scenario)}`)
    .join('\n')

const entryOf = (entries: Record<string, Waiver>, id: string): Waiver | null =>
  Object.hasOwn(entries, id) ? entries[id]! : null

/** The waiver, if it was given for this very problem. */
function waiverIfCovered(entry: Waiver | null, name: string, problem: string): WaiverInForce | null {
  const covers = entry?.name === name && entry.problem === problem
  return covers ? { note: entry.note, at: entry.at, derived: false } : null
}

export const scenarioWaiver = (waivers: Waivers, scenario: ScenarioResult): WaiverInForce | null =>
  scenario.status === 'failed'
    ? waiverIfCovered(entryOf(waivers.scenarios, scenario.key), scenario.name, scenarioProblem(scenario))
    : null

/** The requirement's own waiver. Without one, the requirement is also ignored when all scenarios that would prove it are. */
export function requirementWaiver(
  waivers: Waivers,
  requirement: RequirementCheck,
  scenarios: readonly ScenarioResult[],
): WaiverInForce | null {
  const { id, text, verified, evidence } = requirement
  if (verified) return null
  const ownWaiver = waiverIfCovered(
    entryOf(waivers.requirements, id),
    text,
    requirementProblem(requirement, scenarios),
  )
  if (ownWaiver) return ownWaiver
  const evidenceScenarios = scenarios.filter(({ key }) => evidence.includes(key))
  const ignored = evidenceScenarios.flatMap(scenario => scenarioWaiver(waivers, scenario) ?? [])
  if (!evidenceScenarios.length || ignored.length < evidenceScenarios.length) return null
  const keys = evidenceScenarios.map(({ key }) => key).join(', ')
  return {
    note: `Every scenario that would prove it was ignored (${keys}).`,
    at: ignored
      .map(({ at }) => at)
      .sort()
      .at(-1)!,
    derived: true,
  }
}

/** Scenarios that have failed and requirements that aren't verified, without those that the reviewer ignores. */
export const openItems = (waivers: Waivers, { scenarios, requirements }: Results): Results => ({
  scenarios: scenarios.filter(each => each.status === 'failed' && !scenarioWaiver(waivers, each)),
  requirements: requirements.filter(each => !each.verified && !requirementWaiver(waivers, each, scenarios)),
})

/** A text for the approval's comment on what the reviewer ignores. Empty: nothing. */
export function waiverSummary(waivers: Waivers, { scenarios, requirements }: Results): string {
  const scenarioLines = scenarios.flatMap(scenario => {
    const waiver = scenarioWaiver(waivers, scenario)
    return waiver ? `- ${scenario.key} ${scenario.name}: ${waiver.note}` : []
  })
  const waivedRequirements = requirements.flatMap(requirement => {
    const waiver = requirementWaiver(waivers, requirement, scenarios)
    return waiver ? [{ ...requirement, waiver }] : []
  })
  const requirementLines = waivedRequirements
    .filter(({ waiver }) => !waiver.derived)
    .map(({ id, text, waiver }) => `- ${id} ${text}: ${waiver.note}`)
  const derivedIds = waivedRequirements.filter(({ waiver }) => waiver.derived).map(({ id }) => id)
  if (!scenarioLines.length && !requirementLines.length) return ''
  return [
    ...(scenarioLines.length
      ? [[`Failed scenarios ignored in the review (${scenarioLines.length}):`, ...scenarioLines]]
      : []),
    ...(requirementLines.length
      ? [[`Unverified requirements ignored in the review (${requirementLines.length}):`, ...requirementLines]]
      : []),
    ...(derivedIds.length
      ? [[`Also not verified, as their scenarios were ignored: ${derivedIds.join(', ')}.`]]
      : []),
  ]
    .map(lines => lines.join('\n'))
    .join('\n\n')
}
