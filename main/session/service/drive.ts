// Work on a run tells the service by which count it does so. When the run was canceled or taken over meanwhile, the
// service refuses whatever the work still sends, however late that is, and the work learns that it has lost the run.

import { AsyncLocalStorage } from 'node:async_hooks'
import type { Failure } from '../../core/result'

interface Scope {
  mark: string | null
  /** `why`: what the user is to be told. */
  lost(why?: Failure): void
}

const scope = new AsyncLocalStorage<Scope>()

/**
 * Everything that the function sends, however late, belongs to this work on a run. Null: to none, until `driveAs` says
 * so. What a person does stands outside.
 */
export const inDrive = <T>(mark: string | null, run: () => T): T => scope.run({ mark, lost: () => {} }, run)

/** From now on the work around the caller belongs to this run. `lost` is called once the service has refused it. */
export function driveAs(mark: string | null, lost: Scope['lost'] = () => {}): void {
  Object.assign(scope.getStore() ?? {}, { mark, lost })
}

/** To be noted with what is sent later, or by another process. */
export const activeDrive = (): string | null => scope.getStore()?.mark ?? null

export const driveLost = (why?: Failure): void => scope.getStore()?.lost(why)
