import { openSealed } from '../../integrations'
import { ServiceError } from './web'

/**
 * For whoever is going to change what is kept of a tool: while the key store is locked, nothing seems to be there, and
 * would be replaced by the change alone. Throws a sentence then.
 */
export async function ensureReadable(toolId: string, kind: string): Promise<void> {
  const kept = await openSealed(toolId, kind)
  if (!kept.ok) throw new ServiceError(kept.error.message)
}
