// Commits a stage's work on its branch and pushes it. A commit that can't be pushed goes along with the next push.

import { pad2 } from '../../../common/texts'
import type { Env } from '../../core/platform'
import { mustBeIdle } from '../checkout/must-be-idle'
import { readInside } from '../checkout/read-inside'
import { aheadBehind } from '../commands/ahead-behind'
import { changedFiles } from '../commands/changed-files'
import { currentBranch } from '../commands/current-branch'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { hasRemote } from '../commands/has-remote'
import { localRef, remoteRef } from '../commands/refs'
import { someOf } from '../commands/some-of'
import { record } from '../run-log'
import { approved, isReadOnly } from './approved'
import { commitTree, type TreeOptions } from './commit-tree'
import { enterLocked } from './enter'
import { branchOf, joinParagraphs, oneLine, trailers } from './names'
import { note } from './notes'
import { scopeOf } from './paths'
import { pushBranch } from './push-branch'
import type { CommitMessage, StageTarget } from './records'
import { stageJob } from './stage-job'
import { type StageFile, writeAndCommit } from './write-and-commit'

export interface CommitOptions extends TreeOptions {
  env?: Env
}

/** Commits the stage's changes. Never fails: the stage's note and the run's log say how it went. */
export async function commitStage(
  target: StageTarget,
  wording: CommitMessage,
  { env, ...tree }: CommitOptions = {},
): Promise<void> {
  const work = async (handle: CheckoutHandle) => {
    const branch = await branchOf(handle, target)
    if ((await currentBranch(handle)) !== branch) {
      // The work of an approved stage is on the base branch already.
      if (approved(target.stage)) return
      await enterLocked(handle, target)
    }
    await mustBeIdle(handle)
    note(target, { busy: 'Committing…' })
    const sha = await commitTree(handle, commitText(target, wording), {
      ...(await scopeOf(handle, target)),
      ...tree,
    })
    // Also true when the remote doesn't have the branch yet.
    const hasUnpushed = async () =>
      (await aheadBehind(handle, localRef(branch), remoteRef(branch)))?.ahead !== 0
    if (sha || (await hasUnpushed())) await publish(handle, target, branch, wording, sha)
    else note(target, { busy: null })
  }
  await stageJob(target, work, { env }).catch(() => {})
}

/**
 * Writes files of the stage and commits only them, in one commit on its branch. Throws when they can't be committed.
 * When the push fails, the commit goes along with the next one.
 *
 * `isGenerated` means that the files are written from data that everybody has. So they replace what others have pushed
 * of them, and what somebody has written into them by hand is committed before.
 */
export function commitFiles(
  target: StageTarget,
  wording: CommitMessage,
  files: readonly StageFile[],
  { env, isGenerated = false }: { env?: Env; isGenerated?: boolean } = {},
): Promise<void> {
  const { stage } = target
  const paths = files.map(({ path }) => path)
  const work = async (handle: CheckoutHandle) => {
    const branch = await branchOf(handle, target)
    if ((await currentBranch(handle)) !== branch) {
      if (approved(stage)) {
        throw new GitError(
          `Stage ${pad2(stage.number)} is approved and merged: ${someOf(paths)} isn’t committed on its branch.`,
        )
      }
      await enterLocked(handle, target)
    }
    await mustBeIdle(handle)
    note(target, { busy: 'Committing…' })
    if (isGenerated) await commitManualEdits(handle, target, wording, files)
    const sha = await writeAndCommit(handle, commitText(target, wording), files)
    await publish(handle, target, branch, wording, sha, isGenerated ? paths : [])
  }
  return stageJob(target, work, { env })
}

/** Commits what somebody has written into these files by hand, before they are overwritten. */
async function commitManualEdits(
  handle: CheckoutHandle,
  target: StageTarget,
  { run }: CommitMessage,
  files: readonly StageFile[],
): Promise<void> {
  const changed = await changedFiles(
    handle,
    files.map(({ path }) => path),
  )
  const edited: StageFile[] = []
  for (const { path, content } of files) {
    const text = changed.some(file => file.path === path) ? await readInside(handle.dir, path) : null
    if (text !== null && text !== content) edited.push({ path, content: text })
  }
  if (!edited.length) return
  const names = someOf(edited.map(({ path }) => path))
  const subject = `docs(stage-${pad2(target.stage.number)}): ${names} as it was in the checkout`
  await writeAndCommit(handle, commitText(target, { subject, run }), edited)
}

/** Writes one file of the stage and commits it, as `commitFiles` does. */
export const commitStageFile = (
  target: StageTarget,
  wording: CommitMessage,
  file: StageFile,
  options?: { env?: Env },
): Promise<void> => commitFiles(target, wording, [file], options)

/** Pushes the branch, and notes how that went. `sha` is the new commit. Null: only earlier ones are pushed. */
async function publish(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  { subject, run }: CommitMessage,
  sha: string | null,
  generatedPaths: readonly string[] = [],
): Promise<void> {
  const canPush = !isReadOnly(target.project) && (await hasRemote(handle))
  if (canPush) note(target, { busy: 'Pushing…' })
  const error = canPush ? await pushBranch(handle, target, branch, generatedPaths) : null
  if (sha) {
    const commit = { action: 'commit', branch, sha, subject: oneLine(subject) } as const
    await record(run?.id, { ...commit, pushed: canPush && !error, error })
  } else if (canPush) {
    await record(run?.id, { action: 'push', branch, error })
  }
  note(target, { busy: null, error: error && `Couldn’t push ${branch}: ${error}` })
}

const commitText = ({ project, stage }: StageTarget, { subject, body, run }: CommitMessage): string =>
  joinParagraphs(oneLine(subject), body, trailers(project, stage, run?.number))
