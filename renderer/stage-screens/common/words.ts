/** What the stage screens say of approvals and of failed steps. */
import { OctagonAlert, Pause, ShieldAlert } from 'lucide-react'
import type { FailureKind } from '../../../common/runs'
import { firstStep, type Lack } from '../../../common/who-can'
import { haltOf } from '../../../common/whose-turn'
import type { AuthoredView, StageView } from '../../../main/core/bridge/stage-view'
import type { Run, Stage } from '../../../main/session/records'
import { capitalized, formatDate, pad2 } from '../../ui/format'
import type { GateCardProps } from '../../ui/kit'

/** A commit's id as people are shown it: "1a2b3c4". */
export const shortSha = (sha: string) => sha.slice(0, 7)

type Next = Pick<Stage, 'number' | 'name'> | null

/** The title over a step that has ended without a result, by the kind of failure that the stage's view tells. */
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

/** The title over a failure that names the run: "Run #3 failed". */
export function runEndedTitle({ run, failure }: Pick<AuthoredView, 'run' | 'failure'>): string {
  if (run && failure === 'interrupted') return `Run #${run.number} was interrupted`
  if (run?.status === 'canceled') return `Run #${run.number} was stopped`
  return run?.status === 'failed' ? `Run #${run.number} failed` : 'The run stopped'
}

/** The message of an interrupted run without the word "Interrupted", for where a title says that already. */
export const interruptionReason = (message: string) => capitalized(message.replace(/^Interrupted: /, ''))

/**
 * Why the result on the screen can’t be approved: its run didn't finish. Null: it can be, also when the run that has failed left an
 * earlier result in review.
 */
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
  const consequence = next ? `, which unlocks stage ${pad2(next.number)}` : ''
  return `A product builder or an admin approves it${consequence}.`
}

/** What a stage that has stopped needs to go on: its button, or first whatever the button can't help without. */
export const leadOn = ([lack]: readonly Lack[], button = 'Try again'): string =>
  lack ? firstStep(lack) : button

/** The gate of a stage that has failed or was interrupted. `way` is what `leadOn` says. */
export function failedGate(
  { stage, run }: Pick<StageView, 'stage' | 'run'>,
  phrase: string,
  way: string,
): GateCardProps {
  const title = `Stage ${pad2(stage.number)}`
  const description = `${way}: a new run picks up from here. ${phrase}`
  return haltOf(run) === 'interrupted'
    ? { tone: 'warning', icon: Pause, title: `${title} interrupted`, description }
    : { tone: 'danger', icon: OctagonAlert, title: `${title} failed`, description }
}

/** The gate of an approved result whose sources have changed since. `again` is the label of the button that makes it anew. */
export const outdatedGate = (again: string, what: string): GateCardProps => ({
  tone: 'warning',
  icon: ShieldAlert,
  title: 'An earlier artifact changed after approval',
  description: `${again} to bring the ${what} up to date. Later stages stay stale until you approve again.`,
})

/** "Approved by Ines on Mar 5, 2026". Null until the stage is done. */
export function approvalNote(
  { status, gate }: Pick<Stage, 'status' | 'gate'>,
  approver: string | null,
): string | null {
  if (status !== 'done') return null
  const by = approver ? `Approved by ${approver}` : 'Approved'
  return gate.approvedAt ? `${by} on ${formatDate(gate.approvedAt, { withYear: true })}` : by
}

const GATES: Partial<Record<Stage['gateMode'], string>> = {
  auto: 'the “Auto-continue” gate',
  pause_on_failure: 'the “Pause on failure” gate',
}

/** What is named in the place of an approver when a stage's gate has opened by itself. Null for gates that people open. */
export const gateName = ({ gateMode }: Pick<Stage, 'gateMode'>): string | null => GATES[gateMode] ?? null
