// Puts the checkout on a phase's branch. It is made once, and every later visit goes on with it.

import type { Env } from '../../core/platform'
import { catchUp, resolveBase } from '../checkout/base-branch'
import { mustBeIdle } from '../checkout/must-be-idle'
import { lockedGit } from '../checkout/queue'
import { switchTo } from '../checkout/switch-to'
import { branchTips } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { fetch } from '../commands/fetch'
import { keepCommits } from '../commands/keep-commits'
import { localRef, remoteRef } from '../commands/refs'
import { sha } from '../commands/sha'
import { record } from '../run-log'
import { asItIsNow } from '../stage-branches/as-it-is-now'
import { prepareBase } from '../stage-branches/prepare-base'
import { phaseBranchOf } from './names'
import type { PhaseTarget } from './records'

interface EnterOptions {
  env?: Env
  onLine?: (text: string) => void
  runId?: string | null
  /** Keeps everybody else out of the folder from now on. */
  take?: boolean
}

export const enterPhase = (
  asked: PhaseTarget,
  { env, onLine = () => {}, runId, take }: EnterOptions = {},
): Promise<{ branch: string; base: string; warning: string | null }> =>
  lockedGit(
    asked.checkout,
    async handle => {
      const target = await asItIsNow(asked)
      const wanted = target.project.facts.branch
      const [branch, current] = await Promise.all([phaseBranchOf(handle, target), currentBranch(handle)])
      if (branch === current) return { branch, base: await resolveBase(handle, wanted), warning: null }
      await mustBeIdle(handle)
      const kept = current ? null : await keepCommits(handle, 'HEAD')
      if (kept) onLine(`git branch ${kept}`)
      onLine('git fetch origin')
      const offline = await fetch(handle)
      const [tips, baseTips] = await branchTips(handle, [branch, wanted])
      const { base, warning } = await prepareBase(handle, target, baseTips)

      const { local, remote } = tips ?? {}
      const made = !local && !remote
      onLine(made ? `git switch -c ${branch} ${base}` : `git switch ${branch}`)
      const start = made ? ['--no-track', localRef(base)] : ['--track', remoteRef(branch)]
      await switchTo(handle, local ? [branch] : ['--create', branch, ...start], branch)
      if (local && remote !== local) await catchUp(handle, branch)

      await record(runId, { action: 'branch', branch, base, sha: await sha(handle, 'HEAD') })
      return { branch, base, warning: warning ?? (offline && `Working offline: ${offline}`) }
    },
    { env, by: asked, take, inFolder: true },
  )
