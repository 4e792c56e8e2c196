// Where the stage stands, and what keeps its results from being approved. Green means: it ran, on this code, and nothing that
// it found is open.

import { isDeepStrictEqual } from 'node:util'
import { isSettled } from '../../../common/finding-rules'
import { someOf } from '../../../common/texts'
import type { CodeState } from '../../git'
import { isStageDone } from '../../pipeline'
import { elsewhereOf, newestRun, pad2 } from '../common/record'
import { interruptionOf, isOpen } from '../common/runs'
import { plural } from '../common/text'
import type { CheckState } from './definition'
import type { Stage07Memory } from './memory'
import type { FindingRecord, Stage07Phase } from './records'
import { isUnfinished } from './rows'

export const isOpenFinding = ({ resolution }: FindingRecord): boolean => resolution === 'open'

export const CODE_CHANGED = 'The code has changed since the checks ran: run them again.'

export function gateReasons(r: Stage07Memory): string[] {
  const run = newestRun(r)
  if (!run || run.status === 'canceled' || !r.checks.length) return ['Run the checks first.']
  const isRunning = r.checks.some(isUnfinished)
  const open = r.checks.flatMap(({ findings }) => findings).filter(isOpenFinding).length
  const unfinished = r.checks.filter(lacksResult)
  const names = unfinished.map(({ def }) => def.name).join(', ')
  const isFixing = [...r.fixes.values()].some(({ status }) => status === 'queued' || status === 'running')
  const reasons: [boolean, string][] = [
    [isRunning, 'Checks are still running.'],
    [open > 0, `${plural(open, 'open finding')} must be dismissed or fixed.`],
    [names !== '', `${names} didn’t finish: run ${unfinished.length === 1 ? 'it' : 'them'} again.`],
    [isFixing, `${r.agent} is still fixing findings.`],
    [!isRunning && !isFixing && hasOldResults(r), CODE_CHANGED],
  ]
  return reasons.flatMap(([applies, reason]) => (applies ? reason : []))
}

/** Nothing can hold the gate any more but that the code isn't the same. */
export const hangsOnCode = (r: Stage07Memory): boolean =>
  gateReasons(r).every(reason => reason === CODE_CHANGED)

/** The check has ended without a result. What an earlier attempt had found says nothing of one that was stopped. */
export const lacksResult = (row: CheckState): boolean =>
  !isUnfinished(row) && !isSettled(row) && (row.canceled || !row.findings.length)

/**
 * Results of other code than there is now. Without a checkout here, the code is the one that a check has seen last. The review has
 * rounds of its own, and reads later changes in the next one.
 */
export function hasOldResults(r: Pick<Stage07Memory, 'checks' | 'code' | 'events'>): boolean {
  const last = r.events.findLast(event => event.type === 'check')
  const now = r.code ?? (last?.type === 'check' ? last.code : null)
  return r.checks.some(
    ({ def, code, canceled }) => def.key !== 'llm_review' && !canceled && (code === null || code !== now),
  )
}

/** Whoever looks at the results has to know what a merge leaves in the folder. True: something of it is news. */
export function seeCode(r: Stage07Memory, { code, left, pending }: CodeState): boolean {
  const gitError = left.length ? notMerged(left) : null
  if (code === r.code && gitError === r.gitError && isDeepStrictEqual(pending, r.pending)) return false
  r.code = code
  r.gitError = gitError
  r.pending = pending
  return true
}

const notMerged = (left: readonly string[]) =>
  `Left out of the merge, because a check wrote it: ${someOf(left)}. Commit it yourself if it’s yours.`

/** The code that all results are of, when the gate is open. */
export const checkedCode = ({ checks }: Pick<Stage07Memory, 'checks'>): string | null =>
  checks.find(({ def, code }) => def.key !== 'llm_review' && code)?.code ?? null

export function stagePhase(r: Stage07Memory): Stage07Phase {
  const run = newestRun(r)
  const hasRows = r.checks.length > 0
  if (isStageDone(r.stage)) return 'approved'
  if (r.upstream && !isStageDone(r.upstream)) return 'locked'
  if (r.working || elsewhereOf(r)) return 'running'
  if (!run || run.status === 'canceled') return 'not_started'
  if (interruptionOf(r.runs)) return 'interrupted'
  // Nothing of it has begun, or it has failed before its first check.
  if (!hasRows && run.status !== 'running') return 'not_started'
  if (isOpen(run) || r.checks.some(isUnfinished)) return 'interrupted'
  return gateReasons(r).length ? 'review' : 'ready'
}

/** Why nothing of the stage can be changed now, whoever asks. */
export function refusalOf(r: Stage07Memory): string | null {
  const phase = stagePhase(r)
  if (phase === 'approved') return 'The stage is approved.'
  if (phase !== 'locked') return null
  return `Approve stage ${pad2(r.upstream?.number ?? r.stage.number - 1)} first: testing starts once every phase is merged.`
}
