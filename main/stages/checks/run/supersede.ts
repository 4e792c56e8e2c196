// A new run takes the place of the earlier ones. What people have decided about their findings goes on to count, and the review
// goes on where the last one has ended. What they left open is closed once the new run has checks of its own: until then they
// are the last good results.

import { CHECKS } from '../../../../common/checks'
import { isSupersededInWords } from '../../../../common/older-words'
import { getRunLogsAfter } from '../../../session'
import type { Run, RunCheck } from '../../../session/records'
import { listChecks, listFindings, updateCheck } from '../../build'
import type { Drive } from '../../common/drive'
import { eventOf, parseLine } from '../../common/log'
import { fingerprint } from '../findings/fingerprint'
import type { Stage07Memory } from '../memory'
import type { FindingRecord, LoggedEvent, ReviewCarry, ReviewMeta } from '../records'
import { CANCELED, isUnfinished, wasCanceled } from '../rows'
import { log } from '../store'
import { findingsToReview } from './context'
import { resolveSurely, sideBySide } from './resolve'

export interface EarlierCheck {
  run: Run
  check: RunCheck
  findings: FindingRecord[]
}

/** The newest first. What can't be read is left out. */
export async function readEarlierChecks(
  { runs }: Pick<Stage07Memory, 'runs'>,
  { run: { id }, signal }: Pick<Drive, 'run' | 'signal'>,
): Promise<EarlierCheck[]> {
  const others = runs.filter(run => run.id !== id).toReversed()
  const lists = await sideBySide(others, async run => {
    const checks = signal.aborted ? null : await listChecks(run.id)
    return checks?.ok ? checks.data.map(check => ({ run, check })) : []
  })
  return sideBySide(lists.flat(), async ({ run, check }) => {
    const findings = check.findingCount && !signal.aborted ? await listFindings(check.id) : null
    return { run, check, findings: findings?.ok ? findings.data : [] }
  })
}

/** Into the log, so that a resume after a restart knows it too. */
export async function carryOver(
  record: Stage07Memory,
  run: Run,
  earlier: readonly EarlierCheck[],
): Promise<void> {
  const reasons = carriedReasons(earlier)
  if (Object.keys(reasons).length) log(record, run, { type: 'carry', reasons })
  const review = await lastReview(earlier)
  if (review) log(record, run, { type: 'review_carry', ...review })
}

const LONGEST_REASON = 500
const CARRIED = / \(dismissed in run #\d+\)$/

function carriedReasons(earlier: readonly EarlierCheck[]): Record<string, string> {
  const reasons = new Map<string, string>()
  for (const { run, findings } of earlier) {
    for (const finding of findings) {
      const { resolution, resolutionReason: reason } = finding
      const print = fingerprint(finding)
      if (resolution !== 'dismissed' || !reason || isSuperseded(finding) || reasons.has(print)) continue
      const mark = CARRIED.exec(reason)?.[0] ?? ` (dismissed in run #${run.number})`
      const words = reason.replace(CARRIED, '')
      reasons.set(print, words.slice(0, LONGEST_REASON - mark.length) + mark)
    }
  }
  return Object.fromEntries(reasons)
}

const isSuperseded = ({ superseded, resolutionReason }: FindingRecord) =>
  superseded ?? isSupersededInWords(resolutionReason)

/** A run that was cut off before its own review may have closed what the last one had found. */
async function lastReview(
  earlier: readonly EarlierCheck[],
): Promise<(ReviewCarry & { fromRun: number }) | null> {
  const last = earlier.find(
    ({ check }) => check.name === CHECKS.llm_review.name && !isUnfinished(check) && !wasCanceled(check),
  )
  const meta = last && (await reviewMetaOf(last.run.id))
  if (!meta) return null
  const waits = (finding: FindingRecord) => finding.resolution === 'open' || isSuperseded(finding)
  return { fromRun: last.run.number, meta, previous: findingsToReview(last.findings, waits) }
}

async function reviewMetaOf(runId: string): Promise<ReviewMeta | null> {
  const read = await getRunLogsAfter(runId, 0, 'system')
  const events = (read.ok ? read.data : []).flatMap(({ text, ts }) => {
    const line = parseLine(text, '', 0, ts)
    return ((line && eventOf(line)) as LoggedEvent | null) ?? []
  })
  const review = events.findLast(
    event => event.type === 'check' && event.key === 'llm_review' && event.review,
  )
  return (review?.type === 'check' && review.review) || null
}

/** Never fails. What is stopped halfway, the next pass does. */
export async function supersede(
  record: Stage07Memory,
  { run, signal }: Pick<Drive, 'run' | 'signal'>,
  earlier: readonly EarlierCheck[],
): Promise<void> {
  const unfinished = earlier.filter(({ check }) => isUnfinished(check))
  const open = earlier.flatMap(({ run: { number }, findings }) =>
    findings.filter(({ resolution }) => resolution === 'open').map(finding => ({ number, finding })),
  )
  await sideBySide(unfinished, async ({ check }) => signal.aborted || updateCheck(check.id, CANCELED))
  await sideBySide(
    open,
    async ({ finding }) =>
      signal.aborted ||
      resolveSurely(record, finding, 'dismissed', `Superseded by run #${run.number}.`, true),
  )
  if (signal.aborted) return
  const touched = [...unfinished.map(each => each.run.number), ...open.map(({ number }) => number)]
  log(record, run, {
    type: 'superseded',
    runs: [...new Set(touched)].sort((one, other) => other - one),
    findings: open.length,
  })
}
