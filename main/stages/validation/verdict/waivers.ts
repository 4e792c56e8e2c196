// What the reviewer has chosen to ignore, and which of it still counts: a waiver covers the failure that it was given for, and
// no other one.

import type { RequirementCheck, ScenarioResult, Waiver, WaiverInForce, Waivers } from '../records'

/** What came of a run. */
export interface Results {
  scenarios: readonly ScenarioResult[]
  requirements: readonly RequirementCheck[]
}

/** The pipeline service keeps no more of a reason than its beginning. */
const LONGEST_PROBLEM = 400

/** The same for a failure that has come back. A page that is missing is another one than a page that breaks. */
export const scenarioProblem = ({ error }: Pick<ScenarioResult, 'error'>): string =>
  (error ?? '')
    .replace(/(answered \d{3})|\d+/g, (_, status?: string) => status ?? '#')
    .slice(0, LONGEST_PROBLEM)

/** What failed of that which would prove it. How an agent words its doubts is another matter each time. */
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

function inForce(entry: Waiver | null, name: string, problem: string): WaiverInForce | null {
  const covers = entry?.name === name && entry.problem === problem
  return covers ? { note: entry.note, at: entry.at, derived: false } : null
}

export const scenarioWaiver = (waivers: Waivers, scenario: ScenarioResult): WaiverInForce | null =>
  scenario.status === 'failed'
    ? inForce(entryOf(waivers.scenarios, scenario.key), scenario.name, scenarioProblem(scenario))
    : null

/** The requirement's own waiver, or that of all scenarios which would prove it. */
export function requirementWaiver(
  waivers: Waivers,
  requirement: RequirementCheck,
  scenarios: readonly ScenarioResult[],
): WaiverInForce | null {
  const { id, text, verified, evidence } = requirement
  if (verified) return null
  const own = inForce(entryOf(waivers.requirements, id), text, requirementProblem(requirement, scenarios))
  if (own) return own
  const named = scenarios.filter(({ key }) => evidence.includes(key))
  const ignored = named.flatMap(scenario => scenarioWaiver(waivers, scenario) ?? [])
  if (!named.length || ignored.length < named.length) return null
  const keys = named.map(({ key }) => key).join(', ')
  return {
    note: `Every scenario that would prove it was ignored (${keys}).`,
    at: ignored
      .map(({ at }) => at)
      .sort()
      .at(-1)!,
    derived: true,
  }
}

/** What has failed or isn't verified, and nobody has ignored. */
export const openItems = (waivers: Waivers, { scenarios, requirements }: Results): Results => ({
  scenarios: scenarios.filter(each => each.status === 'failed' && !scenarioWaiver(waivers, each)),
  requirements: requirements.filter(each => !each.verified && !requirementWaiver(waivers, each, scenarios)),
})

/** For the approval's comment. Empty: nobody has ignored anything. */
export function waiverSummary(waivers: Waivers, { scenarios, requirements }: Results): string {
  const failed = scenarios.flatMap(scenario => {
    const waiver = scenarioWaiver(waivers, scenario)
    return waiver ? `- ${scenario.key} ${scenario.name}: ${waiver.note}` : []
  })
  const waived = requirements.flatMap(requirement => {
    const waiver = requirementWaiver(waivers, requirement, scenarios)
    return waiver ? [{ ...requirement, waiver }] : []
  })
  const own = waived
    .filter(({ waiver }) => !waiver.derived)
    .map(({ id, text, waiver }) => `- ${id} ${text}: ${waiver.note}`)
  const derived = waived.filter(({ waiver }) => waiver.derived).map(({ id }) => id)
  if (!failed.length && !own.length) return ''
  return [
    ...(failed.length ? [[`Failed scenarios ignored in the review (${failed.length}):`, ...failed]] : []),
    ...(own.length ? [[`Unverified requirements ignored in the review (${own.length}):`, ...own]] : []),
    ...(derived.length
      ? [[`Also not verified, as their scenarios were ignored: ${derived.join(', ')}.`]]
      : []),
  ]
    .map(lines => lines.join('\n'))
    .join('\n\n')
}
