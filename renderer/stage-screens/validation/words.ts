/** What the screen of the validation decides by: which failures are still open, whether a run may start, and what the user does next. */
import type { Stage09View } from '../../../main/stages/validation/records'
import type { SignState } from '../../ui/kit'

export type ScenarioView = Stage09View['scenarios'][number]
export type RequirementView = Stage09View['requirements'][number]

/** The scenario has failed, and nobody has chosen to ignore that. */
export const isOpenFailure = ({ status, ignored }: Pick<ScenarioView, 'status' | 'ignored'>) =>
  status === 'failed' && !ignored
/** No scenario proves the requirement, and nobody has chosen to ignore that. */
export const isOpenRequirement = ({ verified, ignored }: Pick<RequirementView, 'verified' | 'ignored'>) =>
  !verified && !ignored

/** There are failures that an agent could fix. */
export const hasProblems = ({ phase, scenarios, requirements }: Stage09View) =>
  phase === 'review' && (scenarios.some(isOpenFailure) || requirements.some(isOpenRequirement))

/** The last run validated something else than what is deployed, or planned, by now. */
export const isOutdated = ({ outdated, stage }: Pick<Stage09View, 'outdated' | 'stage'>) =>
  outdated !== null || stage.stale

/** Whether a new run may begin. It may not while this computer or another one (`elsewhere`) is at work. */
export function canStart09(state: Stage09View): boolean {
  const { working, elsewhere, autoFix, phase, stage } = state
  if (working || elsewhere || autoFix.active) return false
  if (phase === 'approved') return isOutdated(state) || stage.carried !== null
  return ['not_started', 'review', 'ready', 'failed', 'interrupted'].includes(phase)
}

/** Some scenarios need a signed-in user, but there is no test account, or signing in with it has failed. */
export const needsAccount = ({ phase, testAccount: { username, needed, error } }: Stage09View) =>
  needed > 0 && phase !== 'running' && phase !== 'approved' && (username === null || error !== null)

/** There are no results to show, so the screen tells what a run will do. */
export const hasNothingToShow = ({ phase, scenarios }: Pick<Stage09View, 'phase' | 'scenarios'>) =>
  phase === 'locked' || phase === 'no_target' || (phase === 'not_started' && scenarios.length === 0)

/**
 * The action whose button is the primary one, wherever on the screen it stands:
 *
 * - "run": run the validation again
 * - "account": add a test account, or change it
 * - "answer": answer the question that the agent has stopped on
 * - "fix": have the agent fix what fails
 * - "approve": approve the result
 * - "next": go to the next stage
 *
 * Null: nobody has to do anything here.
 */
export function leadingAction(
  state: Stage09View,
): 'run' | 'account' | 'answer' | 'fix' | 'approve' | 'next' | null {
  const { phase, autoFix, elsewhere } = state
  const isUnderWay = autoFix.active !== null || Boolean(elsewhere) || phase === 'running'
  if (isUnderWay || hasNothingToShow(state)) return null
  if (phase === 'approved') return isOutdated(state) ? 'run' : 'next'
  if (phase === 'ready') return 'approve'
  if (isOutdated(state)) return 'run'
  if (needsAccount(state)) return 'account'
  if (!hasProblems(state)) return 'run'
  return autoFix.question ? 'answer' : 'fix'
}

/** The last run was canceled. The scenarios that it had got to are still shown. */
export const wasCanceled = ({ phase, run, scenarios }: Pick<Stage09View, 'phase' | 'run' | 'scenarios'>) =>
  phase === 'not_started' && run?.status === 'canceled' && scenarios.length > 0

/** How many notes the approval keeps. A requirement that is ignored only because its scenarios are has no note of its own. */
export const ignoredCount = ({ scenarios, requirements }: Pick<Stage09View, 'scenarios' | 'requirements'>) =>
  scenarios.filter(({ ignored }) => ignored).length +
  requirements.filter(({ ignored }) => ignored && !ignored.derived).length

// ── Scenarios ────────────────────────────────────────────────────────────────────────────────────────────────────

/** The order counts: scenarios that need a look come first. */
export const SIGN_OF_STATUS: Record<ScenarioView['status'], SignState> = {
  failed: 'failed',
  flaky: 'retried',
  running: 'running',
  queued: 'queued',
  passed: 'passed',
}
const ORDER = Object.keys(SIGN_OF_STATUS)

/** The scenarios of each feature. Features keep their order, and within each, the scenarios that need a look come first. */
export function byFeature(
  scenarios: readonly ScenarioView[],
): [feature: string, scenarios: ScenarioView[]][] {
  const groups = new Map<string, ScenarioView[]>()
  for (const scenario of scenarios) {
    groups.set(scenario.feature, [...(groups.get(scenario.feature) ?? []), scenario])
  }
  const rank = ({ status }: ScenarioView) => ORDER.indexOf(status)
  return [...groups].map(([feature, group]) => [
    feature,
    group.toSorted((a, b) => rank(a) - rank(b) || a.key.localeCompare(b.key)),
  ])
}

/** Whether there is a screenshot of the scenario. While it waits or runs, the one that it names isn’t there yet. */
export function hasPicture({ status, screenshot }: ScenarioView): boolean {
  const hasEnded = status !== 'queued' && status !== 'running'
  return hasEnded && screenshot !== null
}
