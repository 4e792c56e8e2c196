// Puts the checkout on a phase's branch. It is made once, and every later visit goes on with it.

import { type Env, OS } from '../../core/platform'
import { resolveBase } from '../checkout/base-branch'
import { mustBeIdle } from '../checkout/must-be-idle'
import { lockedGit } from '../checkout/queue'
import { switchTo } from '../checkout/switch-to'
import { aheadBehind } from '../commands/ahead-behind'
import { type BranchTips, branchTips } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { dirty } from '../commands/dirty'
import { fetch } from '../commands/fetch'
import { type CheckoutHandle, must } from '../commands/git'
import { ApartError, GitError } from '../commands/git-error'
import { isAncestor } from '../commands/is-ancestor'
import { keepCommits } from '../commands/keep-commits'
import { push } from '../commands/push'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { stash } from '../commands/stash'
import { record } from '../run-log'
import { asItIsNow } from '../stage-branches/as-it-is-now'
import { isSomebodys } from '../stage-branches/enter'
import { followOn, joinRemote } from '../stage-branches/join-remote'
import { stageMarks } from '../stage-branches/names'
import { prepareBase } from '../stage-branches/prepare-base'
import type { StageTarget } from '../stage-branches/records'
import { newestRef } from './conflicts'
import { phaseBranchOf, phaseLabel } from './names'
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
      const target = await asItIsNow(asked)
      const wanted = target.project.facts.branch
      const [branch, current] = await Promise.all([phaseBranchOf(handle, target), currentBranch(handle)])
      const { isNew = false, known = {}, after = [] } = target.phase
      const newest = current && known[current]
      const left = newest ? await catchUpWith(handle, current, newest) : null
      if (branch === current && !isNew) {
        await mustBeIdle(handle)
        const apart = await aheadBehind(handle, localRef(branch), remoteRef(branch))
        if (apart?.behind) await join(handle, target, branch)
        return { branch, base: await resolveBase(handle, wanted), warning: left }
      }
      await mustBeIdle(handle)
      const kept = current ? null : await keepCommits(handle, 'HEAD')
      if (kept) onLine(`git branch ${kept}`)
      onLine('git fetch origin')
      const offline = await fetch(handle)
      const [tips, baseTips] = await branchTips(handle, [branch, wanted])
      const { base, warning } = await prepareBase(handle, target, baseTips)
      if (isNew) await mustHaveMerged(handle, base, after, offline)
      const missing = isNew ? await notArrived(handle, target, base, after) : null

      if (isNew || !(tips?.local || tips?.remote)) await begin(handle, { branch, base, tips, onLine })
      else {
        onLine(`git switch ${branch}`)
        const start = ['--create', branch, '--track', remoteRef(branch)]
        await switchTo(handle, tips.local ? [branch] : start, branch)
        await join(handle, target, branch)
      }

      if (current && (await isSomebodys(target, current))) onLeaving?.(current)
      await record(runId, { action: 'branch', branch, base, sha: await sha(handle, 'HEAD') })
      return {
        branch,
        base,
        warning:
          missing ??
          left ??
          handle.told.splice(0)[0] ??
          warning ??
          (offline && `Working offline: ${offline}`),
      }
    },
    { env, by: asked, take, inFolder: true },
  )

const join = (handle: CheckoutHandle, target: PhaseTarget, branch: string) =>
  joinRemote(handle, target, branch).catch(error => {
    if (!target.phase.mayConflict || !(error instanceof ApartError)) throw error
  })

/**
 * Brings what another computer has done for a phase within reach. What was begun here before is kept apart: it must not
 * come along with a later task. Says so, when there was something.
 */
async function catchUpWith(handle: CheckoutHandle, branch: string, newest: string): Promise<string | null> {
  if (await isAncestor(handle, newest, 'HEAD')) return null
  await mustBeIdle(handle)
  await fetch(handle)
  const label = `begun before another computer went on with ${branch}`
  const entry = (await dirty(handle)) ? await stash(handle, label) : null
  return entry && `Kept in git stash: what was begun on this computer (“plovin: ${label}”).`
}

/** What was merged on the remote may not have arrived here: a phase without it would be built a second time. */
async function mustHaveMerged(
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
    if (await isAncestor(handle, commit, remoteRef(base)))
      throw new GitError(`${lacks}. Bring it level with origin/${base}, then retry.`)
  }
}

/** For a stage that builds on all of them. Null: they are here, or there is no repository that could tell. */
export const phasesNotHere = (target: StageTarget, phases: readonly MergedPhase[]): Promise<string | null> =>
  lockedGit(target.checkout, async handle => {
    await fetch(handle)
    return notArrived(handle, target, await resolveBase(handle, target.project.facts.branch), phases)
  })

/**
 * What was approved without a network is on the other computer alone. Nobody else has its commit then; of one that was merged in another
 * form, the base branch has the words.
 */
async function notArrived(
  handle: CheckoutHandle,
  { project, stage }: StageTarget,
  base: string,
  phases: readonly MergedPhase[],
): Promise<string | null> {
  for (const phase of phases) {
    if (phase.isPublished || (await sha(handle, phase.commit))) continue
    const label = phaseLabel(phase)
    const marks = [...stageMarks(project, stage), `Plovin-Phase: ${label}`].map(mark => `--grep=${mark}`)
    const search = ['log', '-1', '--format=%H', '--fixed-strings', '--all-match', ...marks]
    if (!(await must(handle, [...search, await newestRef(handle, base), '--'])))
      return `Phase ${label} isn’t on ${base} yet: it was approved on another computer, which hasn’t pushed it. What is done now goes on without it.`
  }
  return null
}

interface Beginning {
  branch: string
  base: string
  tips: BranchTips | undefined
  onLine: (text: string) => void
}

/** From the base branch, whatever an earlier phase has left under the same name. */
async function begin(handle: CheckoutHandle, { branch, base, tips, onLine }: Beginning): Promise<void> {
  const kept = tips?.local ? await keepCommits(handle, localRef(branch), branch) : null
  if (kept) onLine(`git branch ${kept}`)
  onLine(`git switch ${tips?.local ? '-C' : '-c'} ${branch} ${base}`)
  await switchTo(handle, ['--force-create', branch, '--no-track', localRef(base)], branch)
  if (!tips?.remote || (await isAncestor(handle, tips.remote, localRef(branch)))) return
  await followOn(handle, branch)
  // Somebody may go on with the phase elsewhere, and must not find the old one.
  await push(handle, branch)
}
