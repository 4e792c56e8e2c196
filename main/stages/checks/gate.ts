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

/** When the first run began that has found something since the stage has passed last. Null: so far, nobody had anything to mend. */
export function failedSince({ checks, runs }: Pick<Stage07Memory, 'checks' | 'runs'>): string | null {
  const [newest, ...earlier] = runs.toSorted((one, other) => other.number - one.number)
  const lastPassed = earlier.findIndex(({ status }) => status === 'done')
  // An earlier run that hasn't passed has found something. The newest may still be looking, so its findings tell.
  const failedBefore = lastPassed < 0 ? earlier : earlier.slice(0, lastPassed)
  const hasFound = checks.some(({ findings, provisional }) =>
    findings.some(({ id, resolution }) => resolution !== 'dismissed' && !provisional.includes(id)),
  )
  const firstFailed = failedBefore.at(-1) ?? (hasFound ? newest : null)
  if (!firstFailed) return null
  // Nobody knows when it began: then every change counts as later.
  return firstFailed.startedAt ?? new Date(0).toISOString()
}

export const CODE_CHANGED = 'The code has changed since the checks ran: run them again.'

/** Why the results can't be approved yet, in sentences for people. Empty: they can. */
export function gateReasons(record: Stage07Memory): string[] {
  const run = newestRun(record)
  if (!run || run.status === 'canceled' || !record.checks.length) return ['Run the checks first.']

  const isRunning = record.checks.some(isUnfinished)
  const openFindings = record.checks.flatMap(({ findings }) => findings).filter(isOpenFinding).length
  const withoutResult = record.checks.filter(lacksResult)
  const names = withoutResult.map(({ def }) => def.name).join(', ')
  const isFixing = [...record.fixes.values()].some(
    ({ status }) => status === 'queued' || status === 'running',
  )

  const reasons: [applies: boolean, reason: string][] = [
    [isRunning, 'Checks are still running.'],
    [openFindings > 0, `${plural(openFindings, 'open finding')} must be dismissed or fixed.`],
    [names !== '', `${names} didn’t finish: run ${withoutResult.length === 1 ? 'it' : 'them'} again.`],
    [isFixing, `${record.agentName} is still fixing findings.`],
    [!isRunning && !isFixing && hasOldResults(record), CODE_CHANGED],
  ]
  return reasons.flatMap(([applies, reason]) => (applies ? reason : []))
}

/** Whether the results could be approved, unless the code has changed since the checks ran. */
export const isOpenButForCode = (record: Stage07Memory): boolean =>
  gateReasons(record).every(reason => reason === CODE_CHANGED)

/** Whether the check has ended without a result. A stopped one has none, even where findings of an earlier attempt are left. */
export const lacksResult = (row: CheckState): boolean =>
  !isUnfinished(row) && !isSettled(row) && (row.canceled || !row.findings.length)

/**
 * Whether some results are of other code than there is now. Without a checkout on this computer, the code that a check has seen last
 * counts as the current one. The LLM review is left out: it reads later changes in its next round.
 */
export function hasOldResults(record: Pick<Stage07Memory, 'checks' | 'code' | 'events'>): boolean {
  const codes = record.events.flatMap(event => {
    if (event.type === 'check') return [event.code]
    return event.type === 'chosen' ? [event.to] : []
  })
  const currentCode = record.code ?? codes.at(-1) ?? null
  return record.checks.some(
    ({ def, code, canceled }) =>
      def.key !== 'llm_review' && !canceled && (code === null || code !== currentCode),
  )
}

/**
 * Notes the state of the code in the record, and which files a merge would leave out or take along though nobody has committed them.
 * Answers whether any of it has changed.
 */
export function noteCode(
  record: Stage07Memory,
  { code, writtenByChecks, pending, usersFiles }: CodeState,
): boolean {
  const gitError = writtenByChecks.length ? leftOutText(writtenByChecks) : null
  const isSame =
    code === record.code &&
    gitError === record.gitError &&
    isDeepStrictEqual([pending, usersFiles], [record.pending, record.usersFiles])
  if (isSame) return false
  record.code = code
  record.gitError = gitError
  record.pending = pending
  record.usersFiles = usersFiles
  return true
}

const leftOutText = (files: readonly string[]) =>
  `Left out of the merge, because a check wrote it: ${someOf(files)}. Commit it yourself if it’s yours.`

/** Identifies the code that the checks ran on. While the gate is open, that is the same for all of them. */
export const checkedCode = ({ checks }: Pick<Stage07Memory, 'checks'>): string | null =>
  checks.find(({ def, code }) => def.key !== 'llm_review' && code)?.code ?? null

export function stagePhase(record: Stage07Memory): Stage07Phase {
  if (isStageDone(record.stage)) return 'approved'
  if (record.upstream && !isStageDone(record.upstream)) return 'locked'
  if (record.working || elsewhereOf(record)) return 'running'

  const run = newestRun(record)
  if (!run || run.status === 'canceled') return 'not_started'
  if (interruptionOf(record.runs)) return 'interrupted'
  // The run is still queued, or has failed before its first check.
  if (!record.checks.length && run.status !== 'running') return 'not_started'
  if (isOpen(run) || record.checks.some(isUnfinished)) return 'interrupted'
  return gateReasons(record).length ? 'review' : 'ready'
}

/** Why nothing of the stage can be changed now. Null: it can. */
export function refusalOf(record: Stage07Memory): string | null {
  const phase = stagePhase(record)
  if (phase === 'approved') return 'The stage is approved.'
  if (phase !== 'locked') return null
  return `Approve stage ${pad2(record.upstream?.number ?? record.stage.number - 1)} first: testing starts once every phase is merged.`
}
