/** What the stage screens say of approvals and of failed steps. */
import { OctagonAlert, Pause, ShieldAlert } from 'lucide-react'
import type { FailureKind } from '../../../common/runs'
import { haltOf } from '../../../common/whose-turn'
import type { AuthoredView, StageView } from '../../../main/core/bridge/stage-view'
import type { Run, Stage } from '../../../main/session/records'
import { capitalized, formatDate, pad2 } from '../../ui/format'
import type { GateCardProps } from '../../ui/kit'

/** A commit, as people are shown it. */
export const shortSha = (sha: string) => sha.slice(0, 7)

type Next = Pick<Stage, 'number' | 'name'> | null

/** For a failed step of a stage, by the kind that its view tells. */
export const FAILURE_TITLE: Record<FailureKind | 'interrupted', string> = {
  exit: 'The agent stopped with an error',
  crash: 'The agent stopped unexpectedly',
  timeout: 'The agent didn’t finish in time',
  missing: 'The coding agent isn’t installed',
  canceled: 'Stopped',
  interrupted: 'Interrupted',
  quota: 'The step failed',
  error: 'The step failed',
}

/** Over a failure that its run is named with. */
export function runEnded({ run, failure }: Pick<AuthoredView, 'run' | 'failure'>): string {
  if (run && failure === 'interrupted') return `Run #${run.number} was interrupted`
  if (run?.status === 'canceled') return `Run #${run.number} was stopped`
  return run?.status === 'failed' ? `Run #${run.number} failed` : 'The run stopped'
}

/** Why a run was cut off, where a title says already that it was. */
export const interruptionReason = (message: string) => capitalized(message.replace(/^Interrupted: /, ''))

/** Why what is in review can’t be approved: its run was cut short, and it isn’t the result from before either. */
export function unfinished(run: Run | null, { status }: Pick<Stage, 'status'>): string | null {
  const isCutShort = run?.status === 'failed' || run?.status === 'canceled'
  return isCutShort && status !== 'needs_review'
    ? `Run #${run.number} didn’t finish. Try again, then approve.`
    : null
}

export const unlockedPhrase = (next: Next) =>
  next ? `Stage ${pad2(next.number)} — ${next.name} is unlocked.` : 'The pipeline is complete.'

export const unlocksTitle = (next: Next) =>
  next ? `Your approval unlocks stage ${pad2(next.number)}` : 'Your approval completes the pipeline'

export const reviewTitle = (next: Next, canApprove: boolean) =>
  canApprove ? unlocksTitle(next) : 'Waiting for a builder’s approval'

export function approvalPhrase(next: Next, canApprove: boolean): string {
  if (canApprove) return `${unlocksTitle(next)}.`
  return `A product builder or an admin approves it${next ? `, which unlocks stage ${pad2(next.number)}` : ''}.`
}

/** The gate of a stage that has failed, or was cut off. `way`: what goes on from there. */
export function failedGate(
  { stage, run }: Pick<StageView, 'stage' | 'run'>,
  phrase: string,
  way = 'Try again',
): GateCardProps {
  const title = `Stage ${pad2(stage.number)}`
  const description = `${way}: a new run picks up from here. ${phrase}`
  return haltOf(run) === 'interrupted'
    ? { tone: 'warning', icon: Pause, title: `${title} interrupted`, description }
    : { tone: 'danger', icon: OctagonAlert, title: `${title} failed`, description }
}

/** The gate of an approved result whose sources have changed since. `again` brings it up to date. */
export const outdatedGate = (again: string, what: string): GateCardProps => ({
  tone: 'warning',
  icon: ShieldAlert,
  title: 'An earlier artifact changed after approval',
  description: `${again} to bring the ${what} up to date. Later stages stay stale until you approve again.`,
})

/** Who has approved the stage, and when; null until it is done. */
export function approvalNote(
  { status, gate }: Pick<Stage, 'status' | 'gate'>,
  approver: string | null,
): string | null {
  if (status !== 'done') return null
  const by = approver ? `Approved by ${approver}` : 'Approved'
  return gate.approvedAt ? `${by} on ${formatDate(gate.approvedAt, true)}` : by
}

const GATES: Partial<Record<Stage['gateMode'], string>> = {
  auto: 'the “Auto-continue” gate',
  pause_on_failure: 'the “Pause on failure” gate',
}

/** The approver of a stage whose gate opened by itself. */
export const gateName = ({ gateMode }: Pick<Stage, 'gateMode'>): string | null => GATES[gateMode] ?? null
