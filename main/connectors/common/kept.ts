// Sealed settings of a tool, for connectors: what can't be read or written comes as an error with a sentence.

import { openSealed, writeSealed } from '../../integrations'
import { ServiceError } from './web'

/**
 * To be called before a tool's settings are changed. Throws while the key store is locked: then there seem to be no settings, and
 * the change would replace all that was saved.
 */
export async function ensureReadable(toolId: string, kind: string): Promise<void> {
  const opened = await openSealed(toolId, kind)
  if (!opened.ok) throw new ServiceError(opened.error.message)
}

/** Saves the settings. Throws when that isn't possible. */
export async function keep(toolId: string, kind: string, value: unknown): Promise<void> {
  const saved = await writeSealed(toolId, kind, value)
  if (!saved.ok) throw new ServiceError(saved.error.message)
}
