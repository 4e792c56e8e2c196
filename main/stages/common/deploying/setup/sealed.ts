// Keeps the setup of an environment on this computer, encrypted. No other computer gets it, and the values of its
// variables are sent to the host alone.

import type { HostPort } from '../../../../../common/deploy-setup'
import { fail, ok, type Result } from '../../../../core/result'
import { openSealedFile, writeSealedFile } from '../../../../core/sealed-file'
import { parsePorts, SetupError } from '../../../../deploy/compose/ports'
import { serialized } from '../../../../git'
import { isObject } from '../../text'
import { keepFormer, type Secretive } from './secrets'

interface SetupKind<S> {
  /** What messages call it: "setup" */
  name: string
  /** The file of a project in the user-data folder. */
  fileOf(projectId: string): string
  /** Makes a whole setup of what is stored: an earlier version may have written it. */
  complete(stored: Record<string, unknown>): S
}

export function sealedSetups<S extends Secretive>({ name, fileOf, complete }: SetupKind<S>) {
  /** Null: there is no setup. When there is one that can't be opened now, this fails. */
  async function read(projectId: string): Promise<Result<S | null>> {
    const opened = await openSealedFile(fileOf(projectId))
    if (opened.ok) return ok(isObject(opened.data) ? complete(opened.data) : null)
    const { code, message } = opened.error
    return fail(code, `The ${name} can’t be opened: ${message}`)
  }

  /**
   * Changes the setup. `work` gets the stored one and answers the new one, or throws a `SetupError` to refuse. Changes
   * are made one after the other, since the agent and the user may both make some at once.
   */
  const change = <C extends S | null>(projectId: string, work: (stored: S | null) => C): Promise<Result<C>> =>
    serialized(fileOf(projectId), async () => {
      const stored = await read(projectId)
      if (!stored.ok) return stored
      try {
        const changed = work(stored.data)
        if (!changed || changed === stored.data) return ok(changed)
        // Secrets that were replaced are remembered, since they have to stay hidden: an old password may still be valid.
        const setup = stored.data ? keepFormer<S & C>(stored.data as S & C, changed) : changed
        const saved = await writeSealedFile(fileOf(projectId), setup)
        return saved.ok ? ok(setup) : saved
      } catch (error) {
        if (!(error instanceof SetupError)) throw error
        return fail('validation_failed', error.message)
      }
    })

  return { read, change }
}

/** The ports of a stored setup. Empty when they can't be read. */
export function storedPorts(stored: unknown): readonly HostPort[] {
  try {
    return Array.isArray(stored) ? parsePorts(stored) : []
  } catch {
    return []
  }
}
