// Sends records of usage to the pipeline service. They only count work, so the work never waits for them, and never
// fails when they do.

import type { Result } from '../../core/result'
import { call, idempotent, isMissingRoute } from '../../session'

/** For so long, a kind of record isn't sent again to a service that is too old to know it. */
const BACKOFF_MS = 30 * 60_000

type RecordKind = 'turns' | 'interventions' | 'estimates' | 'activity'

const unsupportedUntil = new Map<RecordKind, number>()

/** Never throws. Null: the record wasn't sent, or the service doesn't know such records. */
export async function send(
  kind: RecordKind,
  method: 'POST' | 'PUT',
  path: string,
  body: unknown,
): Promise<Result<unknown> | null> {
  if (Date.now() < (unsupportedUntil.get(kind) ?? 0)) return null
  const answer = await call(method, path, body, idempotent()).catch(() => null)
  if (!answer || !isMissingRoute(answer)) return answer
  unsupportedUntil.set(kind, Date.now() + BACKOFF_MS)
  return null
}
