import { openSealed, writeSealed } from '../../integrations'
import { ServiceError } from './web'

/**
 * For whoever is going to change what is kept of a tool: while the key store is locked, nothing seems to be there, and
 * would be replaced by the change alone. Throws a sentence then.
 */
export async function ensureReadable(toolId: string, kind: string): Promise<void> {
  const kept = await openSealed(toolId, kind)
  if (!kept.ok) throw new ServiceError(kept.error.message)
}

/** Throws a sentence when it can't be kept. */
export async function keep(toolId: string, kind: string, value: unknown): Promise<void> {
  const saved = await writeSealed(toolId, kind, value)
  if (!saved.ok) throw new ServiceError(saved.error.message)
}
