// Commits a stage's work on its branch and publishes it. A commit that can't be pushed waits for the next one.

import { rm } from 'node:fs/promises'
import { replaceFile } from '../../../common/node/replace-file'
import { pad2 } from '../../../common/texts'
import type { Env } from '../../core/platform'
import { mustBeIdle } from '../checkout/must-be-idle'
import { placeInside } from '../checkout/place-inside'
import { readInside } from '../checkout/read-inside'
import { add } from '../commands/add'
import { aheadBehind } from '../commands/ahead-behind'
import { changedFiles } from '../commands/changed-files'
import { commit } from '../commands/commit'
import { currentBranch } from '../commands/current-branch'
import type { CheckoutHandle } from '../commands/git'
import { GitError } from '../commands/git-error'
import { localRef, remoteRef } from '../commands/refs'
import { someOf } from '../commands/some-of'
import { logGitAction } from '../run-log'
import { isApproved, isReadOnly } from './approved'
import { commitTree, type TreeOptions } from './commit-tree'
import { enterLocked } from './enter'
import { branchOf, joinParagraphs, oneLine, trailers } from './names'
import { note } from './notes'
import { scopeOf } from './paths'
import { pushBranch } from './push-branch'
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
    const branch = await branchOf(handle, target)
    if ((await currentBranch(handle)) !== branch) {
      // The stage's work is on the base branch already.
      if (isApproved(target.stage)) return
      await enterLocked(handle, target)
    }
    await mustBeIdle(handle)
    note(target, { busy: 'Committing…' })
    const sha = await commitTree(handle, textOf(target, wording), {
      ...(await scopeOf(handle, target)),
      ...tree,
    })
    // A branch that the remote doesn't have always waits to be pushed.
    const waits = async () => (await aheadBehind(handle, localRef(branch), remoteRef(branch)))?.ahead !== 0
    if (sha || (await waits())) await publish(handle, target, branch, wording, sha)
    else note(target, { busy: null })
  }
  await stageJob(target, work, { env }).catch(() => {})
}

/** A file of a stage, as it is to be from now on. */
export interface StageFile {
  path: string
  /** Null: there is no such file anymore. */
  content: string | Uint8Array | null
}

/**
 * Writes files of the stage and commits them alone, in one commit on its branch, whoever works in the folder meanwhile.
 * Fails when they can't be committed. One that can't be pushed waits for the next push. `isGenerated`: they are
 * written from what everybody knows. So they go before what others have pushed of them, and what somebody has written into them
 * by hand gets a commit of its own.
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
      if (isApproved(stage)) {
        throw new GitError(
          `Stage ${pad2(stage.number)} is approved and merged: ${someOf(paths)} isn’t committed on its branch.`,
        )
      }
      await enterLocked(handle, target)
    }
    await mustBeIdle(handle)
    note(target, { busy: 'Committing…' })
    if (isGenerated) await commitEdits(handle, target, wording, files)
    const sha = await writeAndCommit(handle, textOf(target, wording), files)
    await publish(handle, target, branch, wording, sha, isGenerated ? paths : [])
  }
  return stageJob(target, work, { env })
}

async function commitEdits(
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
  const what = someOf(edited.map(({ path }) => path))
  const subject = `docs(stage-${pad2(target.stage.number)}): ${what} as it was in the checkout`
  await writeAndCommit(handle, textOf(target, { subject, run }), edited)
}

/** Into the branch that is checked out. Null: it has them as they are. */
export async function writeAndCommit(
  handle: CheckoutHandle,
  text: string,
  files: readonly StageFile[],
): Promise<string | null> {
  const paths = files.map(({ path }) => path)
  for (const { path, content } of files) {
    const place = await placeInside(handle, path)
    if (content === null) await rm(place, { force: true })
    else replaceFile(place, content)
  }
  const alone = (await add(handle, paths)).filter(path => paths.includes(path))
  return alone.length ? commit(handle, text, alone) : null
}

/** The same for one file. */
export const commitStageFile = (
  target: StageTarget,
  wording: CommitMessage,
  file: StageFile,
  options?: { env?: Env },
): Promise<void> => commitFiles(target, wording, [file], options)

/** `sha` is the new commit; without one, what waited is pushed. */
async function publish(
  handle: CheckoutHandle,
  target: StageTarget,
  branch: string,
  { subject, run }: CommitMessage,
  sha: string | null,
  made: readonly string[] = [],
): Promise<void> {
  const held = isReadOnly(target.project)
  if (!held) note(target, { busy: 'Pushing…' })
  const error = held ? null : await pushBranch(handle, target, branch, made)
  if (sha) {
    const commit = { action: 'commit', branch, sha, subject: oneLine(subject) } as const
    await logGitAction(run?.id, { ...commit, pushed: !held && !error, error })
  } else if (!held) {
    await logGitAction(run?.id, { action: 'push', branch, error })
  }
  note(target, { busy: null, error: error && `Couldn’t push ${branch}: ${error}` })
}

const textOf = ({ project, stage }: StageTarget, { subject, body, run }: CommitMessage): string =>
  joinParagraphs(oneLine(subject), body, trailers(project, stage, run?.number))
