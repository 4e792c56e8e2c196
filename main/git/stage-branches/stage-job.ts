import { type JobOptions, lockedGit } from '../checkout/queue'
import type { CheckoutHandle } from '../commands/git'
import { GitError, messageOf } from '../commands/git-error'
import { note } from './notes'
import type { StageTarget } from './records'
import { announce } from './state'

interface StageJobOptions extends JobOptions {
  /** Goes on while the screens are being told. */
  hurry?: boolean
}

/** Git work for a stage, in its checkout's queue: a failure goes into the stage's note, and the screens hear the end. */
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
      .then(done => {
        const told = handle.notices.splice(0)
        if (told.length) note(target, { error: told.join(' ') })
        return done
      })
      .catch(fail)
      .finally(() => {
        const told = announce(handle, target)
        return hurry ? undefined : told
      })
  return lockedGit(target.checkout, job, { by: target, ...options }).catch(fail)
}
