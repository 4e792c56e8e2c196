// Commits a stage's work on its branch and publishes it. A commit that can't be pushed waits for the next one.

import type { Env } from '../../core/platform'
import { replaceFile } from '../../core/replace-file'
import { mustBeIdle } from '../checkout/must-be-idle'
import { placeInside } from '../checkout/place-inside'
import { add } from '../commands/add'
import { aheadBehind } from '../commands/ahead-behind'
import { commit } from '../commands/commit'
import { currentBranch } from '../commands/current-branch'
import { type CheckoutHandle, git } from '../commands/git'
import { GitError } from '../commands/git-error'
import { only } from '../commands/pathspec'
import { localRef, remoteRef } from '../commands/refs'
import { record } from '../run-log'
import { approved } from './approved'
import { commitTree, type TreeOptions } from './commit-tree'
import { enterLocked } from './enter'
import { branchOf, message, oneLine, pad2, trailers } from './names'
import { note } from './notes'
import { pushStage } from './push-stage'
import type { CommitMessage, StageTarget } from './records'
import { stageJob } from './stage-job'

export interface CommitOptions extends TreeOptions {
  env?: Env
}

/** Never fails: the stage's note and the run's log say how it went. */
export async function commitStage(
  target: StageTarget,
  wording: CommitMessage,
  { env, ...tree }: CommitOptions = {},
): Promise<void> {
  const work = async (handle: CheckoutHandle) => {
    const branch = await branchOf(handle, target.stage)
    if ((await currentBranch(handle)) !== branch) {
      // Its work is on the base branch already.
      if (approved(target.stage)) return
      await enterLocked(handle, target)
    }
    await mustBeIdle(handle)
    note(target, { busy: 'Committing…' })
    const sha = await commitTree(handle, textOf(target, wording), tree)
    // A branch that the remote doesn't have always waits to be pushed.
    const waits = async () => (await aheadBehind(handle, localRef(branch), remoteRef(branch)))?.ahead !== 0
    if (sha || (await waits())) await publish(handle, target, branch, wording, sha)
    else note(target, { busy: null })
  }
  await stageJob(target, work, { env }).catch(() => {})
}

/** Writes one file of the stage and commits it alone. */
export function commitStageFile(
  target: StageTarget,
  wording: CommitMessage,
  { path, content }: { path: string; content: string },
  { env }: { env?: Env } = {},
): Promise<void> {
  const { stage } = target
  const work = async (handle: CheckoutHandle) => {
    const branch = await branchOf(handle, stage)
    if ((await currentBranch(handle)) !== branch) {
      if (approved(stage))
        throw new GitError(
          `Stage ${pad2(stage.number)} is approved and merged: ${path} isn’t committed on its branch.`,
        )
      await enterLocked(handle, target)
    }
    await mustBeIdle(handle)
    note(target, { busy: 'Committing…' })
    replaceFile(await placeInside(handle, path), content)
    await add(handle, [path])
    const unchanged = await git(handle, ['diff', '--cached', '--quiet', ...only([path])])
    const sha = unchanged.code === 0 ? null : await commit(handle, textOf(target, wording), [path])
    await publish(handle, target, branch, wording, sha)
  }
  return stageJob(target, work, { env })
}

/** `sha` is the new commit; without one, what waited is pushed. */
async function publish(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  { subject, run }: CommitMessage,
  sha: string | null,
): Promise<void> {
  note(target, { busy: 'Pushing…' })
  const error = await pushStage(handle, target, branch)
  await record(
    run?.id,
    sha
      ? { action: 'commit', branch, sha, subject: oneLine(subject), pushed: !error, error }
      : { action: 'push', branch, error },
  )
  note(target, { busy: null, error: error && `Couldn’t push ${branch}: ${error}` })
}

const textOf = ({ project, stage }: StageTarget, { subject, body, run }: CommitMessage): string =>
  message(oneLine(subject), body, trailers(project, stage, run?.number))
