// Saves what an attempt has found in the check's record in the pipeline service, and updates the findings of earlier attempts there.

import { mayPass } from '../../../core/may-pass'
import { ok, type Result } from '../../../core/result'
import { retry } from '../../../core/retry'
import { createFindings, listFindings } from '../../build'
import type { Drive } from '../../common/drive'
import type { CheckState } from '../definition'
import { condense } from '../findings/condense'
import { fingerprint } from '../findings/fingerprint'
import { reconcile } from '../findings/reconcile'
import { withSnippets } from '../findings/source'
import type { Stage07Memory } from '../memory'
import type { CheckOutcome, FindingRecord } from '../records'
import { resolveSurely, sideBySide } from './resolve'

const RETRY_MS = 2000
/** A proxy gives the same error for a service that is just starting and for one that is broken. After this time, it counts as broken. */
const PATIENCE_MS = 5 * 60_000

/**
 * Answers the ids of all findings that this attempt has reported, if it couldn't look at the code; else only those of new findings. While
 * the service is away, this waits: an hour of tests shouldn't be lost because of that. `root` is the checkout's path.
 */
export async function keepFindings(
  record: Stage07Memory,
  { say, signal }: Pick<Drive, 'say' | 'signal'>,
  row: CheckState,
  checkId: string,
  outcome: CheckOutcome,
  root: string,
): Promise<string[]> {
  const since = Date.now()
  const ids = await retry(() => tryToKeep(record, row, checkId, outcome, root), {
    signal,
    afterAnswer(answer) {
      if (answer.ok || !mayPass(answer.error)) return null
      if (answer.error.code !== 'network_error' && Date.now() - since > PATIENCE_MS) return null
      say(`${answer.error.message} The findings wait for it.`)
      return RETRY_MS
    },
  })
  if (ids.ok) return ids.data
  signal.throwIfAborted()
  throw new Error(`Couldn’t save the findings: ${ids.error.message}`)
}

async function tryToKeep(
  record: Stage07Memory,
  row: CheckState,
  checkId: string,
  { findings, hasLooked, noun = 'findings' }: CheckOutcome,
  root: string,
): Promise<Result<string[]>> {
  // Dismissals of earlier runs may still be being read, and may be about these findings.
  await record.runPreparation
  const reported = await withSnippets(root, findings)
  // Read anew each time: somebody may have dismissed findings meanwhile, on another computer.
  const saved = await listFindings(checkId)
  if (!saved.ok) return saved

  // What was dismissed stays dismissed, also in a new run: `condense` doesn't join it with open findings.
  const carry = record.carry
  const dismissals = saved.data.filter(({ resolution }) => resolution === 'dismissed')
  const found = condense(reported, new Set([...dismissals.map(fingerprint), ...carry.keys()]))
  // `blind`: what the last attempt has reported if it couldn't look at the code, as "Docker isn’t running". This one replaces that.
  const changes = reconcile(saved.data, { found, hasLooked, noun, blind: row.provisional, carry })

  // New findings are saved first. If that fails, nothing must look fixed.
  const created = changes.fresh.length
    ? await createFindings(
        checkId,
        changes.fresh.map(({ finding }) => finding),
      )
    : null
  if (created && !created.ok) return created
  const newRecords = created?.data ?? []

  const sha = record.commit?.sha.slice(0, 7)
  const commitPart = sha ? ` at ${sha}` : ''
  const fixedReason = `Not reported by the re-run${commitPart}.`
  const resolutions: (() => Promise<FindingRecord>)[] = [
    ...newRecords.flatMap((finding, index) => {
      // Only findings that were dismissed in an earlier run have a reason.
      const { reason } = changes.fresh[index]!
      return reason ? () => resolveSurely(record, finding, 'dismissed', { reason }) : []
    }),
    ...changes.back.map(finding => () => resolveSurely(record, finding, 'open')),
    ...changes.gone.map(finding => () => resolveSurely(record, finding, 'fixed', { reason: fixedReason })),
  ]
  const resolved = await sideBySide(resolutions, resolve => resolve())

  const current = new Map([...saved.data, ...newRecords, ...resolved].map(finding => [finding.id, finding]))
  // The user may have dismissed findings on this computer while the service was asked.
  const dismissedHere = row.findings.filter(({ resolution }) => resolution === 'dismissed')
  for (const finding of dismissedHere) {
    if (current.get(finding.id)?.resolution === 'open') current.set(finding.id, finding)
  }
  row.findings = [...current.values()]
  return ok([...changes.blind, ...newRecords.map(({ id }) => id)])
}
