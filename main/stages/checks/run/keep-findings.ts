// Keeps what an attempt has found with the check's record in the pipeline service, beside what earlier attempts have.

import { createFindings, listFindings } from '../../build'
import { reconcile } from '../findings/reconcile'
import { withSnippets } from '../findings/source'
import type { Stage07Memory } from '../memory'
import type { CheckOutcome, CheckState, FindingRecord } from '../records'
import { resolveSurely, sideBySide } from './resolve'

/** Gives the ids of all that this attempt has reported, for one that couldn't look. */
export async function keepFindings(
  r: Stage07Memory,
  row: CheckState,
  checkId: string,
  { findings, looked, what = 'findings' }: CheckOutcome,
  root: string,
): Promise<string[]> {
  // A dismissal of an earlier run may be about them.
  await r.takingOn
  const failed = (why: string) => new Error(`Couldn’t save the findings: ${why}`)
  const found = await withSnippets(root, findings)
  // Somebody may have dismissed some meanwhile, here or elsewhere.
  const known = await listFindings(checkId)
  if (!known.ok) throw failed(known.error.message)
  const { blind, carry } = { ...row, ...r }
  const { fresh, back, gone, blind: again } = reconcile(known.data, { found, looked, what, blind, carry })
  // First what is new: were it lost, nothing must look mended.
  const created = fresh.length
    ? await createFindings(
        checkId,
        fresh.map(({ finding }) => finding),
      )
    : null
  if (created && !created.ok) throw failed(created.error.message)
  const news = created?.data ?? []
  const sha = r.commit?.sha.slice(0, 7)
  const reason = `Not reported by the re-run${sha ? ` at ${sha}` : ''}.`
  const changed = await sideBySide<() => Promise<FindingRecord>, FindingRecord>(
    [
      ...news.flatMap((finding, at) => {
        const dismissal = fresh[at]!.reason
        return dismissal ? () => resolveSurely(r, finding, 'dismissed', dismissal) : []
      }),
      ...back.map(finding => () => resolveSurely(r, finding, 'open')),
      ...gone.map(finding => () => resolveSurely(r, finding, 'fixed', reason)),
    ],
    resolve => resolve(),
  )
  const now = new Map([...known.data, ...news, ...changed].map(finding => [finding.id, finding]))
  // Here, while all of this was asked and told.
  const dismissed = row.findings.filter(({ resolution }) => resolution === 'dismissed')
  for (const finding of dismissed)
    if (now.get(finding.id)?.resolution === 'open') now.set(finding.id, finding)
  row.findings = [...now.values()]
  return [...again, ...news.map(({ id }) => id)]
}
