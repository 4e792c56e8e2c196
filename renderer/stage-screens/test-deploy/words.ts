/**
 * What the screen of the test deployment tells and suggests: how far the steps are, which setup an agent has suggested, and what the
 * user can do next after a failure.
 */
import { deployRouteOf } from '../../../common/deployments'
import type { DeployRoute } from '../../../main/deploy/records'
import type { SetupView } from '../../../main/stages/common/deploying/setup/records'
import type { SetupChanges, Stage08View } from '../../../main/stages/test-deploy/records'

/** The project has never been deployed, and the setup is missing. Deployments may wait for it already. */
export const isFirstSetup = ({ phase, recent }: Pick<Stage08View, 'phase' | 'recent'>): boolean =>
  phase === 'setup' && recent.every(({ state }) => state === 'waiting')

interface CountLineOptions {
  /** Nobody works on the deployment, so the step that the counts have as running stands still. */
  isInterrupted?: boolean
}

/** “2 done · 1 running · 3 to go” */
export function countLine(
  { done, running, failed, skipped, pending }: Stage08View['counts'],
  { isInterrupted = false }: CountLineOptions = {},
): string {
  const hasBegun = done + failed + running > 0
  const parts = [
    done && `${done} done`,
    running && `${running} ${isInterrupted ? 'interrupted' : 'running'}`,
    failed && `${failed} failed`,
    skipped && `${skipped} skipped`,
    hasBegun && pending && `${pending} to go`,
  ].filter(Boolean)
  return parts.join(' · ') || `${pending} steps`
}

// ── Trying again after a failure ─────────────────────────────────────────────────────────────────────────────────

type RetryState = Pick<Stage08View, 'retryFrom' | 'steps'>

/**
 * The index of the step that a retry begins with, if that isn't the failed one: when the setup has changed since, earlier steps have to
 * run again. Null: a retry begins with the failed step.
 */
function earlierRetryStep({ steps, retryFrom }: RetryState): number | null {
  const failedStep = steps.find(({ status }) => status === 'failed')
  const index = steps.findIndex(({ key }) => key === retryFrom)
  if (!failedStep || index < 0 || failedStep.key === retryFrom) return null
  return index
}

export function retryLabel(state: RetryState): string {
  const index = earlierRetryStep(state)
  if (index === null) return 'Retry from failed step'
  return `Retry from step ${index + 1} · ${state.steps[index]!.label.trim()}`
}

export function retryTitle(state: RetryState): string | undefined {
  if (earlierRetryStep(state) === null) return undefined
  return 'The setup changed since this attempt (or a fix needs it): the deployment restarts from the first step the change affects.'
}

/** Nobody knows why it has failed, and nothing has changed since: a retry would only fail in the same way. */
function isUnexplained(state: Stage08View): boolean {
  const hasExplanation =
    Boolean(state.diagnosis) ||
    state.problem?.toolId != null ||
    state.preflight?.checks.some(({ status }) => status === 'fail') === true
  const hasChangedSetup = earlierRetryStep(state) !== null
  return !hasExplanation && !hasChangedSetup && !state.wasCanceled
}

// ── What an agent has suggested for the setup ────────────────────────────────────────────────────────────────────

/** A value of the setup, as people read it: “on”, “/, /health”, or “—” for none. */
export function shown(value: unknown): string {
  if (Array.isArray(value)) return value.join(', ') || '—'
  if (typeof value === 'boolean') return value ? 'on' : 'off'
  return String(value ?? '') || '—'
}

/** Whether the setup has all these values already. */
export const isInSetup = (changes: SetupChanges, config: SetupView | null): boolean =>
  (Object.keys(changes) as (keyof SetupChanges)[]).every(key => shown(config?.[key]) === shown(changes[key]))

/**
 * The likeliest change of the setup that is still to be made. Fixes that set the same field are alternatives: once one of them is in the
 * setup, the others aren't suggested any more.
 */
export function suggestedSetup({ diagnosis, config }: Pick<Stage08View, 'diagnosis' | 'config'>) {
  if (!config) return null
  const suggestions = (diagnosis?.fixes ?? []).map(({ setup }) => setup).filter(setup => setup !== null)
  const settledKeys = suggestions
    .filter(setup => isInSetup(setup, config))
    .flatMap(setup => Object.keys(setup))
  return suggestions.find(setup => !Object.keys(setup).some(key => settledKeys.includes(key))) ?? null
}

/** What the diagnosis asks for before a retry makes sense: a change of the setup, or one of the code. */
function suggestedRemedy(state: Stage08View): 'apply' | 'change' | null {
  if (suggestedSetup(state)) return 'apply'
  const fixes = state.diagnosis?.fixes ?? []
  const canOnlyChangeCode = fixes.length > 0 && fixes.every(({ where }) => where === 'code')
  return canOnlyChangeCode ? 'change' : null
}

// ── What the user can do next ────────────────────────────────────────────────────────────────────────────────────

/**
 * The stage’s tools have changed since the deployment, and with them how it deploys. That doesn’t matter while it is `early`: until the
 * tests are approved, the whole product can’t be deployed anew.
 */
const isRerouted = ({ route, stage, early }: Pick<Stage08View, 'route' | 'stage' | 'early'>) =>
  route !== deployRouteOf(stage.tools) && !early

const DEPLOY_LABELS: Record<DeployRoute, string> = {
  docker: 'Deploy with Docker',
  vercel: 'Deploy on Vercel',
  github_actions: 'Deploy with GitHub Actions',
}
export const rerouteLabel = ({ tools }: Stage08View['stage']) => DEPLOY_LABELS[deployRouteOf(tools)]

/**
 * After a failure, the action whose button is the primary one:
 *
 * - "route": deploy in the way that the stage's tools ask for by now
 * - "agent": let an agent look for the cause
 * - "apply": take over the setup that the agent suggests
 * - "change": let the agent change the code
 * - "retry": try again
 *
 * Null: the failure is being fixed already, or changes out of the conversation are to be deployed first.
 */
export function leadingAction(state: Stage08View): 'route' | 'agent' | 'apply' | 'change' | 'retry' | null {
  if (isRerouted(state)) return 'route'
  if (state.autoFix.active || state.agent.undeployed) return null
  if (isUnexplained(state)) return 'agent'
  // A setup that has changed since the failure may have mended it: that is tried before anything else is changed.
  if (earlierRetryStep(state) !== null) return 'retry'
  return suggestedRemedy(state) ?? 'retry'
}

/** A sentence that tells the user what to do next. `product` is the name of the coding agent, as “Claude Code”. */
export function nextStepText(state: Stage08View, product: string): string | null {
  const { agent, phase, outcome, stage } = state
  if (phase === 'failed' && isRerouted(state)) return `${rerouteLabel(stage)} to go on.`
  if (agent.undeployed) return 'Deploy the changes to go on.'
  if (phase !== 'failed') return outcome?.onward ?? null

  switch (leadingAction(state)) {
    case 'agent':
      return `Let ${product} find the cause, then retry.`
    case 'apply':
      return 'Apply the suggested setup, then retry.'
    case 'change':
      return `Let ${product} change the code, then deploy it.`
    default:
      return outcome?.onward ?? null
  }
}
