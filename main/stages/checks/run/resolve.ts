// Says of findings what became of them, many side by side: a team's server may be far away.

import { path } from '../../../session'
import { resolveFinding } from '../../build'
import type { Resolution } from '../../common/records'
import type { Stage07Memory } from '../memory'
import type { FindingRecord } from '../records'
import { store } from '../store'

const MOST_AT_ONCE = 8

/** The answers come in the order of what was given. */
export async function sideBySide<T, A>(items: readonly T[], work: (item: T) => Promise<A>): Promise<A[]> {
  const answers: A[] = []
  const waiting = items.entries()
  const worker = async () => {
    for (const [at, item] of waiting) answers[at] = await work(item)
  }
  await Promise.all(Array.from({ length: MOST_AT_ONCE }, worker))
  return answers
}

/** If the service doesn't hear it now, it does so in time. */
export async function resolveSurely(
  record: Stage07Memory,
  finding: FindingRecord,
  resolution: Resolution,
  reason: string | null = null,
  superseded = false,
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
