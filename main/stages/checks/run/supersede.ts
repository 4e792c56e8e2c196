// A new run takes the place of the earlier ones. Findings that people have dismissed stay dismissed, and the LLM review goes on from the
// last one. The open findings of earlier runs are closed, but only once the new run has checks: until then, the earlier runs have the
// last good results.

import { CHECKS } from '../../../../common/checks'
import { getRunLogsAfter } from '../../../session'
import type { Run, RunCheck } from '../../../session/records'
import { listChecks, listFindings, updateCheck } from '../../build'
import type { Drive } from '../../common/drive'
import { eventOf, parseLine } from '../../common/log'
import { fingerprint } from '../findings/fingerprint'
import type { Stage07Memory } from '../memory'
import type { FindingRecord, LoggedEvent, ReviewCarry, ReviewMeta } from '../records'
import { CANCELED, isUnfinished } from '../rows'
import { log } from '../store'
import { findingsToReview } from './context'
import { resolveSurely, sideBySide } from './resolve'

export interface EarlierCheck {
  run: Run
  check: RunCheck
  findings: FindingRecord[]
}

/** The checks of all earlier runs, those of the newest run first. What can't be read is left out. */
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

/** Logs what counts of the earlier runs, so that it is still known after a restart. */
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
/** A reason that was carried over before names the run already in which somebody has dismissed the finding. */
const RUN_NAMED = / \(dismissed in run #\d+\)$/

/** Why findings were dismissed, by fingerprint. The newest reason counts. */
function carriedReasons(earlier: readonly EarlierCheck[]): Record<string, string> {
  const reasons = new Map<string, string>()
  for (const { run, findings } of earlier) {
    for (const finding of findings) {
      const { resolution, resolutionReason: reason } = finding
      const print = fingerprint(finding)
      if (resolution !== 'dismissed' || !reason || finding.superseded || reasons.has(print)) continue
      const runPart = RUN_NAMED.exec(reason)?.[0] ?? ` (dismissed in run #${run.number})`
      const words = reason.replace(RUN_NAMED, '')
      reasons.set(print, words.slice(0, LONGEST_REASON - runPart.length) + runPart)
    }
  }
  return Object.fromEntries(reasons)
}

/**
 * The last LLM review that has ended, with what it left open. That includes superseded findings: a newer run may have closed them, and was
 * then cut off before its own review.
 */
async function lastReview(
  earlier: readonly EarlierCheck[],
): Promise<(ReviewCarry & { fromRun: number }) | null> {
  const last = earlier.find(
    ({ check }) => check.name === CHECKS.llm_review.name && !isUnfinished(check) && !check.canceled,
  )
  const meta = last && (await reviewMetaOf(last.run.id))
  if (!meta) return null
  const isUndecided = (finding: FindingRecord) => finding.resolution === 'open' || finding.superseded
  return { fromRun: last.run.number, meta, previous: findingsToReview(last.findings, isUndecided) }
}

async function reviewMetaOf(runId: string): Promise<ReviewMeta | null> {
  const chunks = await getRunLogsAfter(runId, 0, 'system')
  const events = (chunks.ok ? chunks.data : []).flatMap(({ text, ts }) => {
    const line = parseLine(text, ts)
    return ((line && eventOf(line)) as LoggedEvent | null) ?? []
  })
  const review = events.findLast(
    event => event.type === 'check' && event.key === 'llm_review' && event.review,
  )
  return (review?.type === 'check' && review.review) || null
}

/** Closes what the earlier runs have left unfinished or open. It never fails. When it is stopped halfway, the next pass does the rest. */
export async function supersede(
  record: Stage07Memory,
  { run, signal }: Pick<Drive, 'run' | 'signal'>,
  earlier: readonly EarlierCheck[],
): Promise<void> {
  const unfinished = earlier.filter(({ check }) => isUnfinished(check))
  const open = earlier.flatMap(({ run: { number }, findings }) =>
    findings.filter(({ resolution }) => resolution === 'open').map(finding => ({ number, finding })),
  )
  await sideBySide(unfinished, async ({ check }) => {
    if (!signal.aborted) await updateCheck(check.id, CANCELED)
  })
  const reason = `Superseded by run #${run.number}.`
  await sideBySide(open, async ({ finding }) => {
    if (!signal.aborted) await resolveSurely(record, finding, 'dismissed', { reason, superseded: true })
  })
  if (signal.aborted) return

  const runNumbers = [...unfinished.map(each => each.run.number), ...open.map(({ number }) => number)]
  log(record, run, {
    type: 'superseded',
    runs: [...new Set(runNumbers)].sort((one, other) => other - one),
    findings: open.length,
  })
}
