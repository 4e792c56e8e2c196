// Keeps keys and tokens of the tools in encrypted files, one for each tool and kind of content.

import {
  keepSignIn,
  openSealedFile,
  readSealedFile,
  removeSealedFile,
  writeSealedFile,
} from '../core/sealed-file'

const fileOf = (toolId: string, kind: string) => `integration-${toolId}-${kind}.bin`

export const readSealed = (toolId: string, kind: string) => readSealedFile(fileOf(toolId, kind))

/** Unlike `readSealed`, this answers a failure when the system's key store is locked, so that nobody takes the file for missing. */
export const openSealed = (toolId: string, kind: string) => openSealedFile(fileOf(toolId, kind))

export const writeSealed = (toolId: string, kind: string, value: unknown) =>
  writeSealedFile(fileOf(toolId, kind), value)

/** For a sign-in that the user can repeat: where it can't be written, it lasts until the application quits. */
export const keepSealedSignIn = (toolId: string, kind: string, value: unknown) =>
  keepSignIn(fileOf(toolId, kind), value)

export const clearSealed = (toolId: string, kind: string): void => removeSealedFile(fileOf(toolId, kind))
