// Checks out a phase's branch, which is made when the phase begins.

import { type Env, OS } from '../../core/platform'
import { placesOfTrials } from '../checkout/approved-base'
import { resolveBase } from '../checkout/base-branch'
import { mustBeIdle } from '../checkout/must-be-idle'
import { stashOwnWork } from '../checkout/own-merge'
import { lockedGit } from '../checkout/queue'
import { switchTo } from '../checkout/switch-to'
import { aheadBehind } from '../commands/ahead-behind'
import { type BranchTips, tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { ApartError, GitError } from '../commands/git-error'
import { howToMerge } from '../commands/how-to-merge'
import { isAncestor } from '../commands/is-ancestor'
import { isTakenOff, keepAnyway, keepCommits } from '../commands/keep-commits'
import { push } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { record } from '../run-log'
import { withNewestProject } from '../stage-branches/as-it-is-now'
import { isUserBranch } from '../stage-branches/enter'
import { absorbHistory, mergeRemoteBranch } from '../stage-branches/join-remote'
import { findMissingWork, unpublishedWorkOf } from '../stage-branches/not-here'
import { prepareBase } from '../stage-branches/prepare-base'
import { phaseBranchOf } from './names'
import type { MergedPhase, PhaseTarget } from './records'

interface EnterOptions {
  env?: Env
  onLine?: (text: string) => void
  runId?: string | null
  /** From now on, the phase has the folder to itself. */
  take?: boolean
  /** Called with the name of a branch of the user's own that was checked out before. */
  onLeaving?: (branch: string) => void
}

/** `warning` is what the user should know though the branch is checked out, or null. */
export const enterPhase = (
  requested: PhaseTarget,
  { env, onLine = () => {}, runId, take, onLeaving }: EnterOptions = {},
): Promise<{ branch: string; base: string; warning: string | null }> =>
  lockedGit(
    requested.checkout,
    async handle => {
      const target = await withNewestProject(requested)
      const wantedBase = target.project.facts.branch
      const [branch, current] = await Promise.all([phaseBranchOf(handle, target), currentBranch(handle)])
      const { isNew = false, knownTips = {}, earlierPhases = [] } = target.phase
      const newestTip = current && knownTips[current]
      const stashed = newestTip ? await stashOutdatedWork(handle, current, newestTip) : null

      if (branch === current && !isNew) {
        await mustBeIdle(handle)
        const difference = await aheadBehind(handle, localRef(branch), remoteRef(branch))
        if (difference?.behind) await mergeRemoteUnlessExpected(handle, target, branch)
        return { branch, base: await resolveBase(handle, wantedBase), warning: stashed }
      }

      await mustBeIdle(handle)
      const keptHead = current ? null : await keepCommits(handle, 'HEAD')
      if (keptHead) onLine(`git branch ${keptHead}`)
      onLine('git fetch origin')
      const offline = await fetch(handle)
      const tips = await tipsOf(handle, branch)
      const { base, start, warning: baseWarning } = await prepareBase(handle, target)
      if (isNew) await ensureHasMerged(handle, { base, start, offline, baseWarning }, earlierPhases)
      const missingWork = isNew
        ? await findMissingWork(handle, target, base, earlierPhases.flatMap(unpublishedWorkOf))
        : null

      if (isNew || !(tips.local || tips.remote)) {
        await makeBranch(handle, { branch, base, start, tips, onLine })
      } else {
        onLine(`git switch ${branch}`)
        const tracking = ['--create', branch, '--track', remoteRef(branch)]
        await switchTo(handle, tips.local ? [branch] : tracking, branch)
        await mergeRemoteUnlessExpected(handle, target, branch)
      }

      if (current && (await isUserBranch(target, current))) onLeaving?.(current)
      await record(runId, { action: 'branch', branch, base, sha: await sha(handle, 'HEAD') })

      // The user reads one warning: the most important one.
      const warning = missingWork ?? stashed ?? handle.notices.splice(0)[0] ?? baseWarning
      return { branch, base, warning: warning ?? (offline && `Working offline: ${offline}`) }
    },
    { env, by: requested, take, inFolder: true },
  )

/** Merges what others have pushed to the branch. Conflicts are ignored when the caller expects them. */
const mergeRemoteUnlessExpected = (handle: CheckoutHandle, target: PhaseTarget, branch: string) =>
  mergeRemoteBranch(handle, target, branch).catch(error => {
    if (!target.phase.mayConflict || !(error instanceof ApartError)) throw error
  })

/**
 * When another computer has gone on with the phase, stashes what was begun here before: it must not get into the commit of a
 * later task. Gives the sentence for the user, or null when there was nothing to stash.
 */
async function stashOutdatedWork(
  handle: CheckoutHandle,
  branch: string,
  newestTip: string,
): Promise<string | null> {
  if (await isAncestor(handle, newestTip, 'HEAD')) return null
  await mustBeIdle(handle)
  await fetch(handle)
  const label = `begun before another computer went on with ${branch}`
  const entry = await stashOwnWork(handle, label)
  return entry && `Kept in git stash: what was begun on this computer (“${entry}”).`
}

interface Preparation extends Pick<Beginning, 'base' | 'start'> {
  /** Why nothing could be fetched. Null: it went well. */
  offline: string | null
  /** Why the base branch isn't level with the remote's, and what the user can do. Null: nothing was in its way. */
  baseWarning: string | null
}

/**
 * Throws when the base branch here lacks an earlier phase that was merged on the remote: an agent would build it a
 * second time.
 */
async function ensureHasMerged(
  handle: CheckoutHandle,
  { base, start, offline, baseWarning }: Preparation,
  phases: readonly MergedPhase[],
): Promise<void> {
  for (const { commit } of phases) {
    if (await isAncestor(handle, commit, start)) continue
    const lacks = `${base} on ${OS.thisDevice} lacks what earlier phases were merged with`
    if (offline) throw new GitError(`${lacks}, and the remote can’t be reached: ${offline}`)
    // When the remote lacks the commit as well, somebody has reverted the phase, or merged it as another commit.
    if (await isAncestor(handle, commit, remoteRef(base))) {
      const how = howToMerge(`origin/${base}`, base)
      throw new GitError(
        baseWarning ??
          `${lacks}. Bring it level with origin/${base} in ${handle.display}, then retry. ${how}`,
      )
    }
  }
}

interface Beginning {
  branch: string
  base: string
  /** The commit with which the phase begins. */
  start: string
  tips: BranchTips
  onLine: (text: string) => void
}

/**
 * Makes the phase's branch from the base branch. Commits of an earlier phase with the same branch name are kept on
 * another one.
 */
async function makeBranch(
  handle: CheckoutHandle,
  { branch, base, start, tips, onLine }: Beginning,
): Promise<void> {
  const losing = [localRef(branch), ...(await placesOfTrials(handle, base))]
  const keep = async (tip: string) =>
    (await isAncestor(handle, tip, start)) && (await isTakenOff(handle, tip, start))
      ? keepAnyway(handle, tip)
      : keepCommits(handle, tip, ...losing)
  const keptHere = tips.local ? await keep(tips.local) : null
  if (keptHere) onLine(`git branch ${keptHere}`)
  onLine(`git switch ${tips.local ? '-C' : '-c'} ${branch} ${base}`)
  await switchTo(handle, ['--force-create', branch, '--no-track', start], branch)
  if (!tips.remote || (await isAncestor(handle, tips.remote, localRef(branch)))) return
  // Their content isn't taken over, and somebody may have committed some of it themselves.
  if (!keptHere || !(await isAncestor(handle, tips.remote, localRef(keptHere)))) {
    onLine(`git branch ${await keepAnyway(handle, tips.remote)}`)
  }
  await absorbHistory(handle, branch, { isLeftOut: true })
  // Pushed at once, so that nobody goes on with the old phase elsewhere.
  await push(handle, branch)
}
