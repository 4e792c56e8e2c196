// Copies a fix from a stage's branch onto the base branch, for a deployment that is built from there.

import type { Env } from '../../core/platform'
import { approvedTip, levelBase, setWaiting, syncBase } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { cherryPickHere } from '../checkout/merge-here'
import { mustBeIdle } from '../checkout/must-be-idle'
import { publicationOf, pushBase } from '../checkout/publish-base'
import { beside } from '../checkout/spare-work-tree'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { localRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { someOf } from '../commands/some-of'
import { why } from '../commands/why'
import { record } from '../run-log'
import { note } from './notes'
import type { RunRef, StageTarget } from './records'
import { stageJob } from './stage-job'

interface LandOptions {
  env?: Env
  run?: RunRef | null
  /**
   * Called with a sentence when the fix waits in a pull request, since the remote's base branch takes changes only
   * through those.
   */
  onWaiting?: (where: string) => void
}

/**
 * Copies the commit onto the base branch and pushes that. Gives the base branch's commit that has the fix. The folder
 * doesn't change, unless it has the base branch checked out.
 */
export function landCommitOnBase(
  target: StageTarget,
  commit: string,
  { env, run, onWaiting }: LandOptions = {},
): Promise<string> {
  const work = async (handle: CheckoutHandle) => {
    const fix = /^[0-9a-f]+$/.test(commit) ? await sha(handle, commit) : null
    if (!fix) throw new GitError(`The fix isn’t in ${handle.display} anymore.`)
    await fetch(handle)
    const base = await resolveBase(handle, target.project.facts.branch)
    note(target, { busy: `Landing the fix on ${base}…` })
    await mustBeIdle(handle)
    await levelBase(handle, base)
    const tip = (await approvedTip(handle, base)) ?? localRef(base)
    const landed = (await isAncestor(handle, fix, tip)) ? null : await copyToBase(handle, tip, fix, base)
    if (landed) await setWaiting(handle, base, landed)
    // If the user's own commits conflict with it here, they merge that themselves.
    await syncBase(handle, base).catch(() => {})

    // Pushed in any case: an earlier attempt may have copied the fix without being able to push it.
    const pushed = await pushBase(handle, base)
    if (pushed) await record(run?.id, { action: 'push', branch: pushed })
    if ((await publicationOf(handle, base)).waitsOn) {
      onWaiting?.(`${base} is protected on GitHub: it waits in a pull request until somebody merges that.`)
    }
    const newest = (await approvedTip(handle, base)) ?? fix
    if (landed) await record(run?.id, { action: 'land', branch: base, sha: newest, from: fix })
    note(target, { busy: null, error: null })
    return newest
  }
  return stageJob(target, work, { env })
}

/** Copies the fix onto the commit `tip`, and gives the copy. Null: that has the change already. */
async function copyToBase(
  handle: CheckoutHandle,
  tip: string,
  fix: string,
  base: string,
): Promise<string | null> {
  const wording = { doing: 'copying the fix', done: `Copied the fix onto ${base}` }
  const { copy, conflicts, ...result } = await beside(handle, tip, async place => ({
    ...(await cherryPickHere(place, fix, wording)),
    copy: await sha(place, 'HEAD'),
  }))
  if (result.code === 0) return copy
  if (conflicts.length) {
    const isConflict = true
    throw new GitError(`The fix conflicts with ${base} in ${someOf(conflicts)}.`, isConflict)
  }
  if (/now empty|nothing to commit/i.test(result.stderr + result.stdout)) return null
  throw new GitError(`Couldn’t land the fix on ${base}: ${why(result)}`)
}
