/** How a validation stands: what is still open, and which one thing leads on. */
import type { Stage09View } from '../../../main/stages/validation/records'
import type { SignState } from '../../ui/kit'

export type ScenarioView = Stage09View['scenarios'][number]
export type RequirementView = Stage09View['requirements'][number]

/** Failed, and nobody has said that it doesn’t matter. */
export const isOpenFailure = ({ status, ignored }: Pick<ScenarioView, 'status' | 'ignored'>) =>
  status === 'failed' && !ignored
export const isOpenRequirement = ({ verified, ignored }: Pick<RequirementView, 'verified' | 'ignored'>) =>
  !verified && !ignored

/** There is something that an agent could mend. */
export const hasProblems = ({ phase, scenarios, requirements }: Stage09View) =>
  phase === 'review' && (scenarios.some(isOpenFailure) || requirements.some(isOpenRequirement))

/** What was validated isn’t what there is by now. */
export const isOutdated = ({ outdated, stage }: Pick<Stage09View, 'outdated' | 'stage'>) =>
  outdated !== null || stage.stale

/** Whether a new run may begin. */
export function canStart09(state: Stage09View): boolean {
  const { working, elsewhere, autoFix, phase, stage } = state
  if (working || elsewhere || autoFix.active) return false
  if (phase === 'approved') return isOutdated(state) || stage.carried !== null
  return ['not_started', 'review', 'ready', 'failed', 'interrupted'].includes(phase)
}

/** Some scenarios need somebody who is signed in, and nobody could be. */
export const needsAccount = ({ phase, testAccount: { username, needed, error } }: Stage09View) =>
  needed > 0 && phase !== 'running' && phase !== 'approved' && (username === null || error !== null)

/** There is nothing to show but what a run will do. */
export const hasNothingToShow = ({ phase, scenarios }: Pick<Stage09View, 'phase' | 'scenarios'>) =>
  phase === 'locked' || phase === 'no_target' || (phase === 'not_started' && scenarios.length === 0)

/** The one thing that leads on, wherever its button stands; null: nobody has to do anything here. */
export function leadingAction(
  state: Stage09View,
): 'run' | 'account' | 'answer' | 'fix' | 'approve' | 'next' | null {
  const { phase, autoFix, elsewhere } = state
  if (autoFix.active || elsewhere || phase === 'running' || hasNothingToShow(state)) return null
  if (phase === 'approved') return isOutdated(state) ? 'run' : 'next'
  if (phase === 'ready') return 'approve'
  if (isOutdated(state)) return 'run'
  if (needsAccount(state)) return 'account'
  if (!hasProblems(state)) return 'run'
  return autoFix.question ? 'answer' : 'fix'
}

/** Somebody has stopped it, and what it had found by then still stands there. */
export const wasCanceled = ({ phase, run, scenarios }: Pick<Stage09View, 'phase' | 'run' | 'scenarios'>) =>
  phase === 'not_started' && run?.status === 'canceled' && scenarios.length > 0

/** What the approval keeps a note of: a requirement that only follows from its scenarios has none of its own. */
export const ignoredCount = ({ scenarios, requirements }: Pick<Stage09View, 'scenarios' | 'requirements'>) =>
  scenarios.filter(({ ignored }) => ignored).length +
  requirements.filter(({ ignored }) => ignored && !ignored.derived).length

// ── Scenarios ────────────────────────────────────────────────────────────────────────────────────────────────────

export const SIGN_OF_STATUS: Record<ScenarioView['status'], SignState> = {
  failed: 'failed',
  flaky: 'retried',
  running: 'running',
  queued: 'queued',
  passed: 'passed',
}
/** What needs a look comes first. */
const ORDER = Object.keys(SIGN_OF_STATUS)

/** In the features’ own order; within each, what needs a look comes first. */
export function byFeature(
  scenarios: readonly ScenarioView[],
): [feature: string, scenarios: ScenarioView[]][] {
  const groups = new Map<string, ScenarioView[]>()
  for (const scenario of scenarios) {
    groups.set(scenario.feature, [...(groups.get(scenario.feature) ?? []), scenario])
  }
  const rank = ({ status }: ScenarioView) => ORDER.indexOf(status)
  return [...groups].map(([feature, own]) => [
    feature,
    own.toSorted((a, b) => rank(a) - rank(b) || a.key.localeCompare(b.key)),
  ])
}

const hasEnded = ({ status }: ScenarioView) => status !== 'queued' && status !== 'running'
export const hasPicture = (scenario: ScenarioView) => scenario.screenshot !== null && hasEnded(scenario)
