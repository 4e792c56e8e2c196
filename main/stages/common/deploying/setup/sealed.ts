// The setup of an environment, sealed on this computer: nobody else's computer deploys with it, and the values of its variables
// never leave it but for the host.

import type { HostPort } from '../../../../../common/deploy-setup'
import { fail, ok, type Result } from '../../../../core/result'
import { openSealedFile, writeSealedFile } from '../../../../core/sealed-file'
import { parsePorts, SetupError } from '../../../../deploy/compose/ports'
import { serialized } from '../../../../git'
import { isObject } from '../../text'
import { keepFormer, type Secretive } from './secrets'

interface Kind<S> {
  /** "setup" */
  name: string
  fileOf(projectId: string): string
  /** Makes a setup of what an earlier version may have written. */
  complete(stored: Record<string, unknown>): S
}

export function sealedSetups<S extends Secretive>({ name, fileOf, complete }: Kind<S>) {
  /** Fails when there is one that can't be opened now: that is not the same as none. */
  async function read(projectId: string): Promise<Result<S | null>> {
    const opened = await openSealedFile(fileOf(projectId))
    if (opened.ok) return ok(isObject(opened.data) ? complete(opened.data) : null)
    const { code, message } = opened.error
    return fail(code, `The ${name} can’t be opened: ${message}`)
  }

  /** One after the other: the agent and the user may both be at it. */
  const change = <C extends S | null>(projectId: string, work: (stored: S | null) => C): Promise<Result<C>> =>
    serialized(fileOf(projectId), async () => {
      const stored = await read(projectId)
      if (!stored.ok) return stored
      try {
        const changed = work(stored.data)
        if (!changed || changed === stored.data) return ok(changed)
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

/** Empty when they can't be read. */
export function storedPorts(stored: unknown): readonly HostPort[] {
  try {
    return Array.isArray(stored) ? parsePorts(stored) : []
  } catch {
    return []
  }
}
