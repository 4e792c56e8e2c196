// Computes a digest of the code that an approval would merge. Checks note which code they have judged, and an approval
// is refused when it is another one by now. Documents don't count, nor does what the checks themselves write into the
// folder. The digest is the same on every computer.

import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import type { UsersFile } from '../../../common/own-work'
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import type { Env } from '../../core/platform'
import { mustBeIdle } from '../checkout/must-be-idle'
import { changedPaths, type Files, filesInFolder, filesOfTree } from '../checkout/own-index'
import { lockedGit } from '../checkout/queue'
import { inSpareWorkTree } from '../checkout/spare-work-tree'
import { noteCheckBegins, usersFilesInChecks } from '../checkout/users-files'
import {
  isUsers,
  noteUsers,
  noteWritten,
  settleRecord,
  type WriterFinder,
  writerFinder,
} from '../checkout/written'
import { aheadBehind } from '../commands/ahead-behind'
import { tipsOf } from '../commands/branch-tips'
import { currentBranch } from '../commands/current-branch'
import { fetch } from '../commands/fetch'
import type { CheckoutHandle } from '../commands/git'
import { localRef, remoteRef } from '../commands/refs'
import { commitTree } from './commit-tree'
import { mergeRemoteBranch } from './join-remote'
import { branchOf, joinParagraphs, oneLine, trailers } from './names'
import { scopeOf } from './paths'
import type { CommitMessage, StageTarget } from './records'
import { stageJob } from './stage-job'

/** Where the checks write their results. */
const RESULTS_FOLDER = '.vask/testing'

interface Options {
  env?: Env
}

interface CheckOptions extends Options {
  /** The check writes nothing, so what changes meanwhile was changed by somebody else, and is part of the code. */
  onlyReads?: boolean
  /** When the run began in which a check has found something first. Null: none has. Missing: this is no check of the product. */
  failedSince?: string | null
  /** Files in which checks have found something. Whoever changes one of them meanwhile mends it, and that isn't the check. */
  foundIn?: readonly string[]
}

interface LookOptions extends Options {
  /** Fetches first, since a colleague may have pushed newer code. */
  shouldFetch?: boolean
}

/** The code of the stage's branch as it is in the folder, or in the last commit when another branch is checked out. */
export const currentCode = (
  target: StageTarget,
  { env, shouldFetch = false }: LookOptions = {},
): Promise<CodeState> =>
  lockedGit(
    target.checkout,
    async handle => {
      if (shouldFetch) await fetch(handle)
      const reading = await readCode(handle, target)
      const isAllCommitted = reading.code === reading.committedCode
      const newerCode = shouldFetch && isAllCommitted ? await codeAheadOnRemote(handle, target) : null
      return newerCode ? { code: newerCode, ...NOTHING_UNCOMMITTED } : toCodeState(reading)
    },
    { env, by: target },
  )

/**
 * The code of the branch on the remote, if that has all commits of the local one and more: an approval would merge it.
 * Else null.
 */
async function codeAheadOnRemote(handle: CheckoutHandle, target: StageTarget): Promise<string | null> {
  const branch = await branchOf(handle, target)
  const difference = await aheadBehind(handle, localRef(branch), remoteRef(branch))
  if (!difference?.behind || difference.ahead) return null
  return codeOf(handle, target, remoteRef(branch))
}

/** The digest of the code that a commit has. */
export async function codeOf(handle: CheckoutHandle, target: StageTarget, commit: string): Promise<string> {
  // `leaveOut` has the documents of the stages: they are no code.
  const { leaveOut = [] } = await scopeOf(handle, target)
  const outsideCoverOf = coverFinder([RESULTS_FOLDER, PIPELINE_FILE_PATH, ...leaveOut])
  return digestOf(await filesOfTree(handle, commit), outsideCoverOf)
}

const toCodeState = ({ code, writtenByChecks, differs, pending, usersFiles }: CodeReading): CodeState => ({
  code,
  writtenByChecks,
  differs,
  pending,
  usersFiles,
})

interface Checked<T> {
  result: T
  /** The digest of the code that the check has judged. */
  code: string | null
  /** Files that the check has written, besides its results. A new folder stands for all below it. */
  wrote: string[]
  /**
   * Files that the user has changed meanwhile. Of a check that may write, only those are known that had changes of
   * theirs before, as they go on with these, and those in which something was found.
   */
  changedByUser: string[]
}

/** Runs a check, and finds out what it has judged and written. The stage must have the folder to itself. */
export async function checkCode<T>(
  target: StageTarget,
  work: () => Promise<T>,
  { env, onlyReads = false, failedSince, foundIn = [] }: CheckOptions = {},
): Promise<Checked<T>> {
  const inFolder = <R>(job: (handle: CheckoutHandle) => Promise<R>) =>
    lockedGit(target.checkout, job, { env, by: target, inFolder: true })
  const before = await inFolder(async handle => {
    const files = await filesInFolder(handle)
    await settleRecord(handle, files)
    if (failedSince !== undefined) await noteCheckBegins(handle, files, failedSince)
    const writerOf = writerFinder(handle)
    const uncommitted = changedPaths(await filesOfTree(handle, 'HEAD'), files)
    const users = new Set(uncommitted.filter(path => isUsers(writerOf(path, files.get(path)))))
    return { files, writerOf, users }
  })
  const result = await work()

  return inFolder(async handle => {
    const filesAfter = await filesInFolder(handle)
    const resultsCoverOf = coverFinder([RESULTS_FOLDER])
    const changed = changedPaths(before.files, filesAfter).filter(path => !resultsCoverOf(path))
    const byUser = changed.filter(path => onlyReads || before.users.has(path) || foundIn.includes(path))
    const byCheck = changed.filter(path => !byUser.includes(path))
    const wrote = foldNewFolders(byCheck, before.files)
    const { code } = await readCode(handle, target, before)
    await rememberWritten(handle, wrote, filesAfter)
    noteWritten(handle, byCheck, filesAfter, 'check')
    noteUsers(handle, byUser)
    return { result, wrote, changedByUser: foldNewFolders(byUser, before.files), code }
  })
}

export interface CodeState {
  /** The digest of the code. Null: the stage has no branch. */
  code: string | null
  /** Files that don't count, since checks have written them. The user may have changed them as well. */
  writtenByChecks: string[]
  /** Whether committed files are among `writtenByChecks`. A merge then brings other versions than the folder has. */
  differs: boolean
  /** Files with changes that count and aren't committed. An approval commits them, whoever has made them. */
  pending: string[]
  /** The files that the user has changed and not committed. Those that don't belong to the product are no part of the code. */
  usersFiles: UsersFile[]
}

/**
 * Commits the uncommitted part of the code before an approval, if the code is still the one with the digest `code`.
 * Gives the code's current state in any case.
 */
export function commitCode(
  target: StageTarget,
  code: string,
  { subject, body, run }: CommitMessage,
  { env }: Options = {},
): Promise<CodeState> {
  const { project, stage, checkout } = target
  const text = joinParagraphs(oneLine(subject), body, trailers(project, stage, run?.number))
  const work = async (handle: CheckoutHandle): Promise<CodeState> => {
    const branch = await branchOf(handle, target)
    // The user's folder stays on the branch that it is on: this function runs once more, in a second folder of the repository.
    if (handle.dir === checkout.path && (await currentBranch(handle)) !== branch) {
      return inSpareWorkTree(handle, work)
    }

    await mustBeIdle(handle)
    await fetch(handle)
    return toCodeState(await commitIfUnchanged(handle, target, code, text))
  }
  return stageJob(target, work, { env })
}

interface CodeReading extends CodeState {
  /** The digest of the code in the branch's last commit. */
  committedCode: string | null
}

/** Does what `commitCode` does, within a git job and after a fetch. */
async function commitIfUnchanged(
  handle: CheckoutHandle,
  target: StageTarget,
  code: string,
  text: string,
): Promise<CodeReading> {
  // First what others have pushed, since the approval would merge it as well: it has to be part of the code.
  await mergeRemoteBranch(handle, target, await branchOf(handle, target))
  const reading = await readCode(handle, target)
  if (reading.code !== code || reading.committedCode === code) return reading

  const { leaveOut = [] } = await scopeOf(handle, target)
  await commitTree(handle, text, {
    leaveOut: [...leaveOut, ...reading.writtenByChecks],
    // Whoever approves was shown these files.
    agreed: reading.pending,
  })
  return { ...reading, committedCode: code, pending: [] }
}

const NOTHING_UNCOMMITTED = { writtenByChecks: [], differs: false, pending: [], usersFiles: [] }

/** What is in the folder, or was, and who had written it. */
interface FolderState {
  files: Files
  writerOf: WriterFinder
}

/** `earlier` is judged in place of what is in the folder now. */
async function readCode(
  handle: CheckoutHandle,
  target: StageTarget,
  earlier?: FolderState,
): Promise<CodeReading> {
  const { local, remote, current } = await tipsOf(handle, await branchOf(handle, target))
  const tip = local ?? remote
  if (!tip) return { code: null, committedCode: null, ...NOTHING_UNCOMMITTED }

  const { leaveOut = [] } = await scopeOf(handle, target)
  const outsideCoverOf = coverFinder([RESULTS_FOLDER, PIPELINE_FILE_PATH, ...leaveOut])
  const committedFiles = await filesOfTree(handle, tip)
  const committedCode = digestOf(committedFiles, outsideCoverOf)
  // The folder has another branch's files, so only what is committed counts.
  if (!current) return { code: committedCode, committedCode, ...NOTHING_UNCOMMITTED }

  const files = earlier?.files ?? (await filesInFolder(handle))
  // Of files that were in the folder earlier, the record had the right ids already.
  if (!earlier) await settleRecord(handle, files)
  const writerOf = earlier?.writerOf ?? writerFinder(handle)
  const checksCoverOf = await checksCoverFinder(handle, { files, writerOf })
  const ofChecks = changedPaths(committedFiles, files).flatMap(path => checksCoverOf(path) ?? [])

  const usersFiles = await usersFilesAmong(handle, { files, writerOf }, committedFiles, path =>
    Boolean(outsideCoverOf(path) ?? checksCoverOf(path)),
  )
  const ownPaths = new Set(usersFiles.flatMap(({ path, belongs }) => (belongs ? [] : path)))

  // The code has the folder's files, but the committed version of those that checks have written, and of the user's own.
  const isNoCode = (path: string) => ownPaths.has(path) || Boolean(checksCoverOf(path))
  const codeFiles = new Map([...files].filter(([path]) => !isNoCode(path)))
  for (const [path, content] of committedFiles) {
    if (isNoCode(path)) codeFiles.set(path, content)
  }
  return {
    code: digestOf(codeFiles, outsideCoverOf),
    committedCode,
    writtenByChecks: [...new Set(ofChecks)],
    differs: ofChecks.some(path => committedFiles.has(path)),
    pending: changedPaths(committedFiles, codeFiles).filter(path => !outsideCoverOf(path)),
    usersFiles,
  }
}

/** The uncommitted files of the user, but for those that are no code in any case. */
async function usersFilesAmong(
  handle: CheckoutHandle,
  { files, writerOf }: FolderState,
  committedFiles: Files,
  isNoCode: (path: string) => boolean,
): Promise<UsersFile[]> {
  const changed = changedPaths(committedFiles, files).filter(path => !isNoCode(path))
  if (!changed.length) return []
  const users = changed.filter(path => isUsers(writerOf(path, files.get(path))))
  return usersFilesInChecks(
    handle,
    users.map(path => ({
      path,
      committed: committedFiles.get(path) ?? null,
      content: files.get(path) ?? null,
      isShared: writerOf(path, files.get(path)) === 'both',
      isUnsure: writerOf(path, files.get(path)) === 'unsure',
    })),
  )
}

/** The digest of these files, but for those that `coverOf` finds something for. */
function digestOf(files: Files, coverOf: CoverFinder): string {
  const hash = createHash('sha256')
  for (const path of [...files.keys()].sort()) {
    if (!coverOf(path)) hash.update(`${path}\0${files.get(path)}\0`)
  }
  return hash.digest('hex').slice(0, 40)
}

/** Replaces new files in a new folder by that folder: "dist/a.js" and "dist/b.js" become "dist". */
function foldNewFolders(paths: readonly string[], before: Files): string[] {
  const folders = new Set(['.vask', ...[...before.keys()].flatMap(parentsOf)])
  const newFolder = (path: string) => parentsOf(path).find(folder => !folders.has(folder))
  return [...new Set(paths.map(path => (before.has(path) ? path : (newFolder(path) ?? path))))]
}

/** "a/b/c.ts" gives "a" and "a/b". */
const parentsOf = (path: string): string[] =>
  path
    .split('/')
    .slice(0, -1)
    .map((_, index, names) => names.slice(0, index + 1).join('/'))

/** Finds what covers a path: the path itself or a folder above it. Undefined: nothing does. */
type CoverFinder = (path: string) => string | undefined

/** Looks among these files and folders. */
function coverFinder(paths: readonly string[]): CoverFinder {
  const covers = new Set(paths)
  return path => [path, ...parentsOf(path)].find(place => covers.has(place))
}

// ── What checks wrote ────────────────────────────────────────────────────────────────────────────────────────────

/** Lists the paths that checks have written in this checkout, also in earlier runs. It is no part of the repository. */
const listFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'written-by-checks.json')

async function readWrittenPaths(handle: CheckoutHandle): Promise<string[]> {
  try {
    const paths = JSON.parse(await readFile(listFile(handle), 'utf8'))
    return Array.isArray(paths) ? paths.filter(path => typeof path === 'string') : []
  } catch {
    return []
  }
}

/** Finds which files and folders checks have written. Once somebody else has written such a file, it is theirs. */
async function checksCoverFinder(
  handle: CheckoutHandle,
  { files, writerOf }: FolderState,
): Promise<CoverFinder> {
  const coverOf = coverFinder(await readWrittenPaths(handle))
  return path => {
    const cover = coverOf(path)
    return cover === path && writerOf(path, files.get(path)) !== 'check' ? undefined : cover
  }
}

/** Adds paths to the list. Those that were committed or deleted since are taken off it. */
async function rememberWritten(
  handle: CheckoutHandle,
  wrote: readonly string[],
  files: Files,
): Promise<void> {
  const coverOf = coverFinder(await readWrittenPaths(handle))
  const uncommitted = changedPaths(await filesOfTree(handle, 'HEAD'), files)
  const stillThere = uncommitted.flatMap(path => coverOf(path) ?? [])
  replaceFile(listFile(handle), JSON.stringify([...new Set([...stillThere, ...wrote])]))
}
