// Looks after a stage's branch while others' programs, an agent or a test, run in its folder.

import type { Env } from '../../core/platform'
import { currentBranch } from '../commands/current-branch'
import { GitError } from '../commands/git-error'
import type { StageTarget } from '../stage-branches/records'
import { lockedGit } from './queue'

export interface Guarded<T> {
  result: T
  stashed: string | null
}

interface GuardOptions {
  env?: Env
  label: string
  writes?: readonly string[]
}

export async function guard<T>(
  target: StageTarget,
  branch: string,
  { env }: GuardOptions,
  work: () => Promise<T>,
): Promise<Guarded<T>> {
  const result = await work()
  const now = await lockedGit(target.checkout, currentBranch, { env, by: target })
  if (now !== branch)
    throw new GitError(`The work ended on ${now ?? 'no branch'}, not on ${branch}. Look at it there.`)
  return { result, stashed: null }
}
