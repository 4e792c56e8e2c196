// The one way on which records of usage reach the pipeline service. Whoever makes them counts work that is done: that
// work never waits for a record, and never fails with it.

import type { Result } from '../../core/result'
import { call, idempotent, isMissingRoute } from '../../session'

/** How long a kind of record isn't sent to a service that doesn't know it. */
const BACKOFF_MS = 30 * 60_000

type RecordKind = 'turns' | 'interventions' | 'estimates' | 'activity'

const unsupportedUntil = new Map<RecordKind, number>()

/** Never fails. Null: it wasn't sent, or nobody took it. */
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
