// One job at a time for each checkout, in the order in which they were handed in.

import type { Env } from '../../core/platform'
import type { Checkout } from '../checkout-types'
import type { CheckoutHandle } from '../commands/git'
import { recoverFiles } from './aside'
import { open } from './open'

const queues = new Map<string, Promise<unknown>>()

/** A job must not hand another one to its own queue: that one would wait for it. */
export function serialized<T>(path: string, job: () => Promise<T>): Promise<T> {
  const outcome = (queues.get(path) ?? Promise.resolve()).then(job)
  queues.set(
    path,
    outcome.catch(() => {}),
  )
  return outcome
}

export const lockedGit = <T>(
  checkout: Checkout,
  job: (handle: CheckoutHandle) => Promise<T>,
  { env }: { env?: Env } = {},
): Promise<T> =>
  serialized(checkout.path, async () => {
    const handle = await open(checkout, env)
    await recoverFiles(handle)
    return job(handle)
  })
