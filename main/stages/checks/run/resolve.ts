// Tells the pipeline service what became of findings. Several requests go on at once, since a team's server may be far away.

import { path } from '../../../session'
import { resolveFinding } from '../../build'
import type { Resolution } from '../../common/records'
import type { Stage07Memory } from '../memory'
import type { FindingRecord } from '../records'
import { store } from '../store'

const MOST_AT_ONCE = 8

/** Does the work for a few items at once. The answers are in the order of the items. */
export async function sideBySide<Item, A>(
  items: readonly Item[],
  work: (item: Item) => Promise<A>,
): Promise<A[]> {
  const answers: A[] = []
  // All workers take their items from this one iterator.
  const waiting = items.entries()
  const worker = async () => {
    for (const [index, item] of waiting) answers[index] = await work(item)
  }
  await Promise.all(Array.from({ length: MOST_AT_ONCE }, worker))
  return answers
}

interface ResolveOptions {
  reason?: string | null
  /** A newer run closes the finding, and nobody has decided about it. */
  superseded?: boolean
}

/** Answers the changed finding. When the service can't be reached now, it is told later. */
export async function resolveSurely(
  record: Stage07Memory,
  finding: FindingRecord,
  resolution: Resolution,
  { reason = null, superseded = false }: ResolveOptions = {},
): Promise<FindingRecord> {
  const resolved = await resolveFinding(finding.id, resolution, reason, superseded)
  if (resolved.ok) return resolved.data
  const body = { resolution, resolutionReason: reason, superseded }
  store.post(record, { method: 'PATCH', path: path`/findings/${finding.id}`, body })
  const isSettled = resolution !== 'open'
  return {
    ...finding,
    ...body,
    resolvedBy: null,
    autoDismissed: resolution === 'dismissed',
    resolvedAt: isSettled ? new Date().toISOString() : null,
  }
}
