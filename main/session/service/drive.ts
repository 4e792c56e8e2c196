// The claim of this computer's work on a run. Every request of that work names the claim, by the run's id and a number that
// counts up whenever the run is canceled or taken over. Then the service refuses whatever the work still sends, and the work
// is told.

import { AsyncLocalStorage } from 'node:async_hooks'
import type { Failure } from '../../core/result'

interface Scope {
  /** The claim, as "run_…:2". Null: the work belongs to no run. */
  mark: string | null
  /** Tells the work that it has lost the run. `why`: what the user is to be told. */
  lost(why?: Failure): void
}

const scope = new AsyncLocalStorage<Scope>()

/**
 * Everything that the function sends, however late, is sent with this claim. Null: with none, until `driveAs` gives one.
 * What a person does by hand is never sent within `inDrive`.
 */
export const inDrive = <T>(mark: string | null, run: () => T): T => scope.run({ mark, lost: () => {} }, run)

/** From now on, the work that the caller belongs to has this claim. `lost` is called when the service has refused it. */
export function driveAs(mark: string | null, lost: Scope['lost'] = () => {}): void {
  const store = scope.getStore()
  if (!store) return
  store.mark = mark
  store.lost = lost
}

/** The caller's claim. It is kept with what is sent later, or by another process. */
export const activeDrive = (): string | null => scope.getStore()?.mark ?? null

export const driveLost = (why?: Failure): void => scope.getStore()?.lost(why)
