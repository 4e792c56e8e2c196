// Finds commits that aren't in a run's log: one that the application made right before it was killed, an agent's own, or one that a
// colleague has pushed.

import type { Env } from '../../core/platform'
import { resolveBase } from '../checkout/base-branch'
import { lockedGit } from '../checkout/queue'
import { commitStats } from '../commands/commit-stats'
import { git } from '../commands/git'
import { hasRemote } from '../commands/has-remote'
import { isAncestor } from '../commands/is-ancestor'
import { localRef, remoteRef } from '../commands/refs'
import { newestRef } from './conflicts'
import { phaseBranchOf } from './names'
import type { FoundCommit, PhaseTarget } from './records'

const FORMAT = '--format=%H%x00%s%x00%(trailers:key=Plovin-Task,valueonly,separator=%x00)'

/**
 * The newest commit on the phase's branch that the base branch lacks. It can be limited to those since the commit `since`, to those
 * of a task, as "VASK-7", and to those after a time. Null: there is none.
 */
export const findPhaseCommit = (
  target: PhaseTarget,
  { task, since, after }: { task?: string; since?: string | null; after?: string },
  { env }: { env?: Env } = {},
): Promise<FoundCommit | null> =>
  lockedGit(
    target.checkout,
    async handle => {
      const branch = await phaseBranchOf(handle, target)
      const base = await newestRef(handle, await resolveBase(handle, target.project.facts.branch))
      // Git counts in whole seconds.
      const timeLimit = after ? [`--since=${Math.floor(Date.parse(after) / 1000)}`] : []
      const { stdout } = await git(handle, [
        'log',
        '--no-merges',
        FORMAT,
        ...timeLimit,
        localRef(branch),
        // What somebody has merged from there is no work of the phase.
        '--not',
        base,
        ...(since ? [since] : []),
        '--',
      ])
      const commits = stdout.split('\n').map(line => line.split('\0'))
      const newest = commits.find(([sha, , ...tasks]) => sha && (!task || tasks.includes(task)))
      if (!newest) return null
      const [sha = '', subject = ''] = newest
      const pushed = (await hasRemote(handle)) ? await isAncestor(handle, sha, remoteRef(branch)) : null
      return { sha, subject, pushed, ...(await commitStats(handle, sha)) }
    },
    { env, by: target },
  )
