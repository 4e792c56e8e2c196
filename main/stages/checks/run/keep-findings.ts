// Keeps what an attempt has found with the check's record in the pipeline service, beside what earlier attempts have.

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
/** A proxy says the same of a service that is just starting and of one that can't save them. */
const PATIENCE_MS = 5 * 60_000

/**
 * Gives the ids of all that this attempt has reported, for one that couldn't look. What an hour of tests has shown isn't lost
 * because the service is away for a moment.
 */
export async function keepFindings(
  record: Stage07Memory,
  { say, signal }: Pick<Drive, 'say' | 'signal'>,
  ...attempt: Attempted
): Promise<string[]> {
  const since = Date.now()
  const kept = await retry(() => tryToKeep(record, ...attempt), {
    signal,
    afterAnswer(kept) {
      if (kept.ok || !mayPass(kept.error)) return null
      if (kept.error.code !== 'network_error' && Date.now() - since > PATIENCE_MS) return null
      say(`${kept.error.message} The findings wait for it.`)
      return RETRY_MS
    },
  })
  if (kept.ok) return kept.data
  signal.throwIfAborted()
  throw new Error(`Couldn’t save the findings: ${kept.error.message}`)
}

type Attempted = [row: CheckState, checkId: string, outcome: CheckOutcome, root: string]

async function tryToKeep(
  record: Stage07Memory,
  ...[row, checkId, { findings, hasLooked: looked, noun: what = 'findings' }, root]: Attempted
): Promise<Result<string[]>> {
  // A dismissal of an earlier run may be about them.
  await record.runPreparation
  const each = await withSnippets(root, findings)
  // Somebody may have dismissed some meanwhile, here or elsewhere.
  const known = await listFindings(checkId)
  if (!known.ok) return known
  const { provisional: blind, carriedDismissals: carry } = { ...row, ...record }
  const dismissals = known.data.filter(({ resolution }) => resolution === 'dismissed')
  const found = condense(each, new Set([...dismissals.map(fingerprint), ...carry.keys()]))
  const {
    fresh,
    back,
    gone,
    blind: again,
  } = reconcile(known.data, { found, hasLooked: looked, noun: what, blind, carry })
  // First what is new: were it lost, nothing must look mended.
  const created = fresh.length
    ? await createFindings(
        checkId,
        fresh.map(({ finding }) => finding),
      )
    : null
  if (created && !created.ok) return created
  const news = created?.data ?? []
  const sha = record.commit?.sha.slice(0, 7)
  const reason = `Not reported by the re-run${sha ? ` at ${sha}` : ''}.`
  const changed = await sideBySide<() => Promise<FindingRecord>, FindingRecord>(
    [
      ...news.flatMap((finding, at) => {
        const dismissal = fresh[at]!.reason
        return dismissal ? () => resolveSurely(record, finding, 'dismissed', dismissal) : []
      }),
      ...back.map(finding => () => resolveSurely(record, finding, 'open')),
      ...gone.map(finding => () => resolveSurely(record, finding, 'fixed', reason)),
    ],
    resolve => resolve(),
  )
  const now = new Map([...known.data, ...news, ...changed].map(finding => [finding.id, finding]))
  // Here, while all of this was asked and told.
  const dismissed = row.findings.filter(({ resolution }) => resolution === 'dismissed')
  for (const finding of dismissed) {
    if (now.get(finding.id)?.resolution === 'open') now.set(finding.id, finding)
  }
  row.findings = [...now.values()]
  return ok([...again, ...news.map(({ id }) => id)])
}
