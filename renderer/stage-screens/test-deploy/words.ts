/** How a test deployment stands, in the words and choices of its screen. */
import { deployRouteOf } from '../../../common/deployments'
import type { DeployRoute } from '../../../main/deploy/records'
import type { SetupView } from '../../../main/stages/common/deploying/setup/records'
import type { SetupChanges, Stage08View } from '../../../main/stages/test-deploy/records'

type Steps = Pick<Stage08View, 'steps'>

const failedStep = ({ steps }: Steps) => steps.find(({ status }) => status === 'failed') ?? null

/** Nothing was ever deployed, and what waits to be needs the setup first. */
export const isNew = ({ phase, recent }: Pick<Stage08View, 'phase' | 'recent'>): boolean =>
  phase === 'setup' && recent.every(({ state }) => state === 'waiting')

/** “2 done · 1 running · 3 to go” */
export function countLine(
  { done, running, failed, skipped, pending }: Stage08View['counts'],
  interrupted = false,
): string {
  const begun = done + failed + running > 0
  const parts = [
    done && `${done} done`,
    running && `${running} ${interrupted ? 'interrupted' : 'running'}`,
    failed && `${failed} failed`,
    skipped && `${skipped} skipped`,
    begun && pending && `${pending} to go`,
  ].filter(Boolean)
  return parts.join(' · ') || `${pending} steps`
}

// ── Going on after a failure ─────────────────────────────────────────────────────────────────────────────────────

/** A changed setup leads further back than the step that has failed. */
const earlierStep = (state: Pick<Stage08View, 'retryFrom' | 'steps'>) => {
  const failed = failedStep(state)
  const index = state.steps.findIndex(({ key }) => key === state.retryFrom)
  return failed && index >= 0 && failed.key !== state.retryFrom ? index : null
}

export function retryLabel(state: Pick<Stage08View, 'retryFrom' | 'steps'>): string {
  const index = earlierStep(state)
  return index === null
    ? 'Retry from failed step'
    : `Retry from step ${index + 1} · ${state.steps[index]!.label.trim()}`
}

export const retryTitle = (state: Pick<Stage08View, 'retryFrom' | 'steps'>) =>
  earlierStep(state) === null
    ? undefined
    : 'The setup changed since this attempt (or a fix needs it): the deployment restarts from the first step the change affects.'

/** Nobody has looked for the reason yet, and nothing has changed: the same would only fail the same way. */
const isUnexplained = (state: Stage08View) =>
  !state.diagnosis &&
  state.problem?.toolId == null &&
  earlierStep(state) === null &&
  !state.preflight?.checks.some(({ status }) => status === 'fail') &&
  !state.wasCanceled

/** A value of the setup, as people read it. */
export function shown(value: unknown): string {
  if (Array.isArray(value)) return value.join(', ') || '—'
  if (typeof value === 'boolean') return value ? 'on' : 'off'
  return String(value ?? '') || '—'
}

export const isInSetup = (changes: SetupChanges, config: SetupView | null): boolean =>
  (Object.keys(changes) as (keyof SetupChanges)[]).every(key => shown(config?.[key]) === shown(changes[key]))

/** The likeliest change of the setup that is still to make. One that sets the same as a made one was the alternative. */
export function suggestedSetup({ diagnosis, config }: Pick<Stage08View, 'diagnosis' | 'config'>) {
  if (!config) return null
  const suggested = (diagnosis?.fixes ?? []).map(({ setup }) => setup).filter(setup => setup !== null)
  const made = suggested.filter(setup => isInSetup(setup, config)).flatMap(setup => Object.keys(setup))
  return suggested.find(setup => !Object.keys(setup).some(key => made.includes(key))) ?? null
}

/** What was found out comes first: the same would only fail again. */
function remedy(state: Stage08View): 'apply' | 'change' | null {
  if (suggestedSetup(state)) return 'apply'
  const fixes = state.diagnosis?.fixes ?? []
  return fixes.length > 0 && fixes.every(({ where }) => where === 'code') ? 'change' : null
}

/** The stage’s tools have changed, and with them how it deploys. */
const isRerouted = ({ route, stage, early }: Pick<Stage08View, 'route' | 'stage' | 'early'>) =>
  route !== deployRouteOf(stage.tools) && !early

const DEPLOY_ON: Record<DeployRoute, string> = {
  docker: 'Deploy with Docker',
  vercel: 'Deploy on Vercel',
  github_actions: 'Deploy with GitHub Actions',
}
export const rerouteLabel = ({ tools }: Stage08View['stage']) => DEPLOY_ON[deployRouteOf(tools)]

/**
 * What leads on after a failure: an agent’s look at it, a change of the setup or of the code that it suggests, another
 * attempt, or another way to deploy. Null: it is being mended already, or the change that the conversation brought is
 * what to deploy.
 */
export function wayOn(state: Stage08View): 'route' | 'agent' | 'apply' | 'change' | 'retry' | null {
  if (isRerouted(state)) return 'route'
  if (state.autoFix.active || state.agent.undeployed) return null
  if (isUnexplained(state)) return 'agent'
  return (earlierStep(state) === null && remedy(state)) || 'retry'
}

/** What leads on, in the words of its button. */
export function onwardOf(state: Stage08View, product: string): string | null {
  const { agent, phase, outcome, stage } = state
  if (phase === 'failed' && isRerouted(state)) return `${rerouteLabel(stage)} to go on.`
  if (agent.undeployed) return 'Deploy the changes to go on.'
  if (phase !== 'failed') return outcome?.onward ?? null
  switch (wayOn(state)) {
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
