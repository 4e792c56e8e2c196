// Where the stage stands, and what keeps its results from being approved. Green means: it ran, on this code, and nothing that
// it found is open.

import { isDeepStrictEqual } from 'node:util'
import { plural } from '../../../common/amounts'
import { isSettled } from '../../../common/finding-rules'
import { someOf } from '../../../common/texts'
import type { CodeState } from '../../git'
import { isStageDone } from '../../pipeline'
import { elsewhereOf, newestRun, pad2 } from '../common/record'
import { interruptionOf, isOpen } from '../common/runs'
import type { CheckState } from './definition'
import type { Stage07Memory } from './memory'
import type { FindingRecord, Stage07Phase } from './records'
import { isUnfinished } from './rows'

export const isOpenFinding = ({ resolution }: FindingRecord): boolean => resolution === 'open'

export const CODE_CHANGED = 'The code has changed since the checks ran: run them again.'

export function gateReasons(record: Stage07Memory): string[] {
  const run = newestRun(record)
  if (!run || run.status === 'canceled' || !record.checks.length) return ['Run the checks first.']
  const isRunning = record.checks.some(isUnfinished)
  const open = record.checks.flatMap(({ findings }) => findings).filter(isOpenFinding).length
  const unfinished = record.checks.filter(lacksResult)
  const names = unfinished.map(({ def }) => def.name).join(', ')
  const isFixing = [...record.fixes.values()].some(
    ({ status }) => status === 'queued' || status === 'running',
  )
  const reasons: [boolean, string][] = [
    [isRunning, 'Checks are still running.'],
    [open > 0, `${plural(open, 'open finding')} must be dismissed or fixed.`],
    [names !== '', `${names} didn’t finish: run ${unfinished.length === 1 ? 'it' : 'them'} again.`],
    [isFixing, `${record.agent} is still fixing findings.`],
    [!isRunning && !isFixing && hasOldResults(record), CODE_CHANGED],
  ]
  return reasons.flatMap(([applies, reason]) => (applies ? reason : []))
}

/** Nothing can hold the gate any more but that the code isn't the same. */
export const hangsOnCode = (record: Stage07Memory): boolean =>
  gateReasons(record).every(reason => reason === CODE_CHANGED)

/** The check has ended without a result. What an earlier attempt had found says nothing of one that was stopped. */
export const lacksResult = (row: CheckState): boolean =>
  !isUnfinished(row) && !isSettled(row) && (row.canceled || !row.findings.length)

/**
 * Results of other code than there is now. Without a checkout here, the code is the one that a check has seen last. The review has
 * rounds of its own, and reads later changes in the next one.
 */
export function hasOldResults(record: Pick<Stage07Memory, 'checks' | 'code' | 'events'>): boolean {
  const last = record.events.findLast(event => event.type === 'check')
  const now = record.code ?? (last?.type === 'check' ? last.code : null)
  return record.checks.some(
    ({ def, code, canceled }) => def.key !== 'llm_review' && !canceled && (code === null || code !== now),
  )
}

/** Whoever looks at the results has to know what a merge leaves in the folder. True: something of it is news. */
export function seeCode(record: Stage07Memory, { code, left, pending }: CodeState): boolean {
  const gitError = left.length ? notMerged(left) : null
  if (code === record.code && gitError === record.gitError && isDeepStrictEqual(pending, record.pending)) {
    return false
  }
  record.code = code
  record.gitError = gitError
  record.pending = pending
  return true
}

const notMerged = (left: readonly string[]) =>
  `Left out of the merge, because a check wrote it: ${someOf(left)}. Commit it yourself if it’s yours.`

/** The code that all results are of, when the gate is open. */
export const checkedCode = ({ checks }: Pick<Stage07Memory, 'checks'>): string | null =>
  checks.find(({ def, code }) => def.key !== 'llm_review' && code)?.code ?? null

export function stagePhase(record: Stage07Memory): Stage07Phase {
  const run = newestRun(record)
  const hasRows = record.checks.length > 0
  if (isStageDone(record.stage)) return 'approved'
  if (record.upstream && !isStageDone(record.upstream)) return 'locked'
  if (record.working || elsewhereOf(record)) return 'running'
  if (!run || run.status === 'canceled') return 'not_started'
  if (interruptionOf(record.runs)) return 'interrupted'
  // Nothing of it has begun, or it has failed before its first check.
  if (!hasRows && run.status !== 'running') return 'not_started'
  if (isOpen(run) || record.checks.some(isUnfinished)) return 'interrupted'
  return gateReasons(record).length ? 'review' : 'ready'
}

/** Why nothing of the stage can be changed now, whoever asks. */
export function refusalOf(record: Stage07Memory): string | null {
  const phase = stagePhase(record)
  if (phase === 'approved') return 'The stage is approved.'
  if (phase !== 'locked') return null
  return `Approve stage ${pad2(record.upstream?.number ?? record.stage.number - 1)} first: testing starts once every phase is merged.`
}
