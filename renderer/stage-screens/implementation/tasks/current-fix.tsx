/** The card over the output while the agent mends a pull request, or a finding of the testing stage. */
import type { PhaseView, PrFixRow, ReturnFixTask } from '../../../../main/stages/build/phases/records'
import { counted, pad2, relativeTime } from '../../../ui/format'
import type { SignState } from '../../../ui/kit'
import { shortSha, useStageAgent } from '../../common'
import { mergedThing } from '../words'
import { Running } from './current-task'
import { Steps } from './steps'
import { Reason, WorkCard } from './work-card'

/** Further conflicts are only counted, not named. */
const MOST_FILES = 3

/** For a fix that nobody works on now: one that still counts as running has been interrupted. */
const FIX_SIGN: Record<PrFixRow['status'], SignState> = {
  running: 'paused',
  done: 'done',
  stopped: 'queued',
  blocked: 'blocked',
  failed: 'failed',
}

/**
 * `live` and `fix.status` are separate facts: `live` decides first how the card looks, and the
 * status counts only when `live` is false.
 */
interface CurrentFixProps {
  phase: PhaseView
  fix: PrFixRow
  live: boolean
}

/**
 * The reason is left out once the fix is done, and has the danger tone unless the fix was merely
 * stopped. With `live` false, fix 2 is titled `Fix 2 · …`.
 */
export function CurrentFix({ phase, fix, live }: CurrentFixProps) {
  const { n: fixNumber, status, steps, reason } = fix
  const request = mergedThing(phase)
  return (
    <WorkCard
      sign={live ? 'running' : FIX_SIGN[status]}
      title={live ? `Fixing ${request}` : `Fix ${fixNumber} · ${request}`}
      time={<FixTime fix={fix} live={live} />}
    >
      <Steps steps={steps} live={live} />
      <p>{fixedText(fix)}</p>
      {reason && status !== 'done' && (
        <Reason tone={status === 'stopped' ? undefined : 'danger'}>{reason}</Reason>
      )}
    </WorkCard>
  )
}

/**
 * Without the timestamp that a case needs, the bare status is shown: a done fix with no
 * `finishedAt` reads just `done`.
 */
function FixTime({ fix: { status, startedAt, finishedAt }, live }: Pick<CurrentFixProps, 'fix' | 'live'>) {
  if (live && startedAt) return <Running since={startedAt} />
  if (status === 'done' && finishedAt) return `done ${relativeTime(finishedAt)}`
  return status
}

/** "Fixing 4 conflicts (a, b, c…) and failing lint." */
export function fixedText({ conflicts, failing }: Pick<PrFixRow, 'conflicts' | 'failing'>): string {
  // Four conflicts a, b, c, d give `4 conflicts (a, b, c…)`; exactly three are all named, so no
  // ellipsis follows.
  const more = conflicts.length > MOST_FILES ? '…' : ''
  // An empty list leaves a 0 here, which the filter drops, so that `and` appears only between two
  // real parts.
  const parts = [
    conflicts.length &&
      `${counted(conflicts.length, 'conflict')} (${conflicts.slice(0, MOST_FILES).join(', ')}${more})`,
    failing.length && `failing ${failing.join(', ')}`,
  ].filter(Boolean)
  return parts.length ? `Fixing ${parts.join(' and ')}.` : 'Merging the base into the branch.'
}

/**
 * Read only for a task that isn’t running. The `Record` type makes a status without a sign a type
 * error.
 */
const TASK_SIGN: Record<ReturnFixTask['status'], SignState> = {
  pending: 'queued',
  in_progress: 'running',
  done: 'done',
  blocked: 'blocked',
  failed: 'failed',
  canceled: 'skipped',
}

/**
 * Keeps the card from saying `Fixing Fix: …`: “Fix: Broken link” becomes “Broken link”. Only a
 * prefix at the very start is cut.
 */
const fixTitle = ({ name }: Pick<ReturnFixTask, 'name'>) => name.replace(/^Fix:\s*/, '')

interface CurrentFixTaskProps {
  task: ReturnFixTask
  /** The task's place in the list, from 1. */
  position: number
  live: boolean
  testingStage: number | null
}

export function CurrentFixTask({ task, position, live, testingStage }: CurrentFixTaskProps) {
  const { product } = useStageAgent()
  const { status, commit, reason } = task
  // Unlike in CurrentFix, a stored `in_progress` is enough to count as running, even when `live`
  // is false.
  const isRunning = live || status === 'in_progress'
  const from = testingStage === null ? 'Testing' : `stage ${pad2(testingStage)} · Testing`
  return (
    <WorkCard
      sign={isRunning ? 'running' : TASK_SIGN[status]}
      title={isRunning ? `Fixing ${fixTitle(task)}` : `Fix ${position} · ${fixTitle(task)}`}
      time={isRunning ? 'in progress' : outcomeOf(status, commit)}
    >
      <p>{`A finding of ${from}: ${product} fixes it on the stage’s branch and the check runs again.`}</p>
      {reason && status !== 'done' && <Reason tone="danger">{reason}</Reason>}
    </WorkCard>
  )
}

/**
 * The caller words running tasks itself, so what falls through to the bare status here is
 * `blocked` or `failed`.
 */
function outcomeOf(status: ReturnFixTask['status'], commit: string | null): string {
  if (status === 'done') return commit ? `fixed in ${shortSha(commit)}` : 'fixed'
  if (status === 'pending') return 'waiting its turn'
  return status === 'canceled' ? 'skipped' : status
}
