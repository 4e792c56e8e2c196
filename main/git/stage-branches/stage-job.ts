import { type JobOptions, lockedGit } from '../checkout/queue'
import type { CheckoutHandle } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { note } from './notes'
import type { StageTarget } from './records'
import { announce } from './state'

interface StageJobOptions extends JobOptions {
  /** The job ends without waiting until the screens have the new state. */
  hurry?: boolean
}

/**
 * Runs git work for a stage in its checkout's queue. A failure is written into the stage's note, and the screens get
 * the new state.
 */
export function stageJob<T>(
  target: StageTarget,
  work: (handle: CheckoutHandle) => Promise<T>,
  { hurry = false, ...options }: StageJobOptions = {},
): Promise<T> {
  const fail = (error: unknown): never => {
    note(target, { busy: null, error: messageOf(error) })
    throw error instanceof GitError ? error : new GitError(messageOf(error))
  }
  const job = (handle: CheckoutHandle) =>
    work(handle)
      .then(result => {
        const notices = handle.notices.splice(0)
        if (notices.length) note(target, { error: notices.join(' ') })
        return result
      })
      .catch(fail)
      .finally(() => {
        const announced = announce(handle, target)
        return hurry ? undefined : announced
      })
  // The job may fail before its work has begun, as when another stage has the folder to itself.
  return lockedGit(target.checkout, job, { by: target, ...options }).catch(fail)
}
