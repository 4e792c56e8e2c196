// Puts the checkout on a phase's branch. It is made once, and every later visit goes on with it.

import { type Env, OS } from '../../core/platform'
import { resolveBase } from '../checkout/base-branch'
import { mustBeIdle } from '../checkout/must-be-idle'
import { lockedGit } from '../checkout/queue'
import { switchTo } from '../checkout/switch-to'
import { aheadBehind } from '../commands/ahead-behind'
import { type BranchTips, branchTips } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { isDirty } from '../commands/dirty'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { ApartError, GitError } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { keepCommits } from '../commands/keep-commits'
import { push } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { stash } from '../commands/stash'
import { logGitAction } from '../run-log'
import { withNewestProject } from '../stage-branches/as-it-is-now'
import { isUserBranch } from '../stage-branches/enter'
import { absorbRemoteHistory, mergeRemoteBranch } from '../stage-branches/join-remote'
import { findMissingWork, unpublishedWorkOf } from '../stage-branches/not-here'
import { prepareBase } from '../stage-branches/prepare-base'
import { phaseBranchOf } from './names'
import type { MergedPhase, PhaseTarget } from './records'

interface EnterOptions {
  env?: Env
  onLine?: (text: string) => void
  runId?: string | null
  /** Keeps everybody else out of the folder from now on. */
  take?: boolean
  /** Told the name of a branch that somebody has made themselves, and was working on. */
  onLeaving?: (branch: string) => void
}

export const enterPhase = (
  asked: PhaseTarget,
  { env, onLine = () => {}, runId, take, onLeaving }: EnterOptions = {},
): Promise<{ branch: string; base: string; warning: string | null }> =>
  lockedGit(
    asked.checkout,
    async handle => {
      const target = await withNewestProject(asked)
      const wanted = target.project.facts.branch
      const [branch, current] = await Promise.all([phaseBranchOf(handle, target), currentBranch(handle)])
      const { isNew = false, knownTips: known = {}, earlierPhases: after = [] } = target.phase
      const newest = current && known[current]
      const left = newest ? await stashOutdatedWork(handle, current, newest) : null
      if (branch === current && !isNew) {
        await mustBeIdle(handle)
        const apart = await aheadBehind(handle, localRef(branch), remoteRef(branch))
        if (apart?.behind) await mergeRemoteUnlessExpected(handle, target, branch)
        return { branch, base: await resolveBase(handle, wanted), warning: left }
      }
      await mustBeIdle(handle)
      const kept = current ? null : await keepCommits(handle, 'HEAD')
      if (kept) onLine(`git branch ${kept}`)
      onLine('git fetch origin')
      const offline = await fetch(handle)
      const [tips, baseTips] = await branchTips(handle, [branch, wanted])
      const { base, warning } = await prepareBase(handle, target, baseTips)
      if (isNew) await ensureHasMerged(handle, base, after, offline)
      const missing = isNew
        ? await findMissingWork(handle, target, base, after.flatMap(unpublishedWorkOf))
        : null

      if (isNew || !(tips?.local || tips?.remote)) {
        await makeBranch(handle, { branch, base, tips, onLine })
      } else {
        onLine(`git switch ${branch}`)
        const start = ['--create', branch, '--track', remoteRef(branch)]
        await switchTo(handle, tips.local ? [branch] : start, branch)
        await mergeRemoteUnlessExpected(handle, target, branch)
      }

      if (current && (await isUserBranch(target, current))) onLeaving?.(current)
      await logGitAction(runId, { action: 'branch', branch, base, sha: await sha(handle, 'HEAD') })
      return {
        branch,
        base,
        warning:
          missing ??
          left ??
          handle.notices.splice(0)[0] ??
          warning ??
          (offline && `Working offline: ${offline}`),
      }
    },
    { env, by: asked, take, inFolder: true },
  )

const mergeRemoteUnlessExpected = (handle: CheckoutHandle, target: PhaseTarget, branch: string) =>
  mergeRemoteBranch(handle, target, branch).catch(error => {
    if (!target.phase.mayConflict || !(error instanceof ApartError)) throw error
  })

/**
 * Brings what another computer has done for a phase within reach. What was begun here before is kept apart: it must not
 * come along with a later task. Says so, when there was something.
 */
async function stashOutdatedWork(
  handle: CheckoutHandle,
  branch: string,
  newest: string,
): Promise<string | null> {
  if (await isAncestor(handle, newest, 'HEAD')) return null
  await mustBeIdle(handle)
  await fetch(handle)
  const label = `begun before another computer went on with ${branch}`
  const entry = (await isDirty(handle)) ? await stash(handle, label) : null
  return entry && `Kept in git stash: what was begun on this computer (“plovin: ${label}”).`
}

/** What was merged on the remote may not have arrived here: a phase without it would be built a second time. */
async function ensureHasMerged(
  handle: CheckoutHandle,
  base: string,
  phases: readonly MergedPhase[],
  offline: string | null,
): Promise<void> {
  for (const { commit } of phases) {
    if (await isAncestor(handle, commit, localRef(base))) continue
    const lacks = `${base} on ${OS.thisDevice} lacks what earlier phases were merged with`
    if (offline) throw new GitError(`${lacks}, and the remote can’t be reached: ${offline}`)
    // Somebody may have taken it back, or merged it in another form.
    if (await isAncestor(handle, commit, remoteRef(base))) {
      throw new GitError(`${lacks}. Bring it level with origin/${base}, then retry.`)
    }
  }
}

interface Beginning {
  branch: string
  base: string
  tips: BranchTips | undefined
  onLine: (text: string) => void
}

/** From the base branch, whatever an earlier phase has left under the same name. */
async function makeBranch(handle: CheckoutHandle, { branch, base, tips, onLine }: Beginning): Promise<void> {
  const kept = tips?.local ? await keepCommits(handle, localRef(branch), branch) : null
  if (kept) onLine(`git branch ${kept}`)
  onLine(`git switch ${tips?.local ? '-C' : '-c'} ${branch} ${base}`)
  await switchTo(handle, ['--force-create', branch, '--no-track', localRef(base)], branch)
  if (!tips?.remote || (await isAncestor(handle, tips.remote, localRef(branch)))) return
  await absorbRemoteHistory(handle, branch)
  // Somebody may go on with the phase elsewhere, and must not find the old one.
  await push(handle, branch)
}
