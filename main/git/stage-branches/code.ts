// The state of the code that checks judge: all that an approval would merge. Documents are no part of it, nor is what the checks
// themselves write into the folder. It has the same name on every computer.

import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import type { Env } from '../../core/platform'
import { mustBeIdle } from '../checkout/must-be-idle'
import { type Files, filesInFolder, filesOfTree } from '../checkout/own-index'
import { lockedGit } from '../checkout/queue'
import { inSpareWorkTree } from '../checkout/spare-work-tree'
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

/** The checks' own results. */
const RESULTS_FOLDER = '.vask/testing'

interface Options {
  env?: Env
}

interface CheckOptions extends Options {
  /** The work writes nothing: what changes meanwhile is somebody else's, and belongs to the product. */
  onlyReads?: boolean
}

interface LookOptions extends Options {
  /** Asks the remote, too: a colleague may have got further, and nothing here says otherwise. */
  shouldFetch?: boolean
}

/** Null: the stage has no branch. With another one checked out, it is the branch's last commit. */
export const currentCode = (
  target: StageTarget,
  { env, shouldFetch: fetches = false }: LookOptions = {},
): Promise<CodeState> =>
  lockedGit(
    target.checkout,
    async handle => {
      if (fetches) await fetch(handle)
      const seen = await readCode(handle, target)
      const ahead =
        fetches && seen.code === seen.committedCode ? await codeAheadOnRemote(handle, target) : null
      return ahead ? { code: ahead, left: [], differs: false, pending: [] } : toCodeState(seen)
    },
    { env, by: target },
  )

/** The code of the remote's branch, when that has all that this one has, and more. An approval merges it. */
async function codeAheadOnRemote(handle: CheckoutHandle, target: StageTarget): Promise<string | null> {
  const branch = await branchOf(handle, target)
  const apart = await aheadBehind(handle, localRef(branch), remoteRef(branch))
  if (!apart?.behind || apart.ahead) return null
  const { remote } = await tipsOf(handle, branch)
  const { leaveOut = [] } = await scopeOf(handle, target)
  return (
    remote &&
    nameOf(await filesOfTree(handle, remote), coverFinder([RESULTS_FOLDER, PIPELINE_FILE_PATH, ...leaveOut]))
  )
}

const toCodeState = ({ code: now, left, differs, pending }: CodeReading): CodeState => ({
  code: now,
  left,
  differs,
  pending,
})

interface Checked<T> {
  result: T
  /** What the work has judged. */
  code: string | null
  /** What it has written beside its results. Folders that are new stand for all below them. */
  wrote: string[]
  /** What others have changed meanwhile, where that can be told. */
  others: string[]
}

/** Goes around one check, for who has the folder to itself. */
export async function checkCode<T>(
  target: StageTarget,
  work: () => Promise<T>,
  { env, onlyReads = false }: CheckOptions = {},
): Promise<Checked<T>> {
  const inFolder = <R>(job: (handle: CheckoutHandle) => Promise<R>) =>
    lockedGit(target.checkout, job, { env, by: target, inFolder: true })
  const before = await inFolder(filesInFolder)
  const result = await work()
  return inFolder(async handle => {
    const after = await filesInFolder(handle)
    const isResult = coverFinder([RESULTS_FOLDER])
    const changed = changedPaths(before, after).filter(path => !isResult(path))
    const paths = foldNewFolders(changed, before)
    const [wrote, others] = onlyReads ? [[], paths] : [paths, []]
    await rememberWritten(handle, wrote, after)
    return { result, wrote, others, code: (await readCode(handle, target, before)).code }
  })
}

export interface CodeState {
  code: string | null
  /** What is no part of it, because checks wrote it. It may as well be the user's. */
  left: string[]
  /** Committed files are among that: a merge brings others than those that were judged. */
  differs: boolean
  /** What is part of it and isn't committed: an approval commits it. Whose it is, nobody can tell. */
  pending: string[]
}

/**
 * Before an approval: commits all that belongs to this state of the code, and nothing when there is another one by now. Gives
 * the one that there is.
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
    if (handle.dir === checkout.path && (await currentBranch(handle)) !== branch) {
      return inSpareWorkTree(handle, work)
    }
    await mustBeIdle(handle)
    await fetch(handle)
    return toCodeState(await commitIfUnchanged(handle, target, code, text))
  }
  return stageJob(target, work, { env })
}

interface CodeReading {
  /** The state of the code. */
  code: string | null
  /** The one that is committed. */
  committedCode: string | null
  /** Files that the checks have left in the folder. */
  left: string[]
  /** Whether committed files are among `left`. */
  differs: boolean
  pending: string[]
}

/** The same inside a job, for a branch that was just fetched. `commit` is the new one. */
export async function commitIfUnchanged(
  handle: CheckoutHandle,
  target: StageTarget,
  code: string,
  text: string,
): Promise<CodeReading & { commit: string | null }> {
  // The merge would bring it along unseen.
  await mergeRemoteBranch(handle, target, await branchOf(handle, target))
  const seen = await readCode(handle, target)
  if (seen.code !== code || seen.committedCode === code) return { ...seen, commit: null }
  const { leaveOut = [] } = await scopeOf(handle, target)
  const commit = await commitTree(handle, text, { leaveOut: [...leaveOut, ...seen.left] })
  return { ...seen, committedCode: code, pending: [], commit }
}

/** `folder` are the files to look at, in place of those that are there now. */
async function readCode(handle: CheckoutHandle, target: StageTarget, folder?: Files): Promise<CodeReading> {
  const { local, remote, current } = await tipsOf(handle, await branchOf(handle, target))
  const tip = local ?? remote
  if (!tip) return { code: null, committedCode: null, left: [], differs: false, pending: [] }
  const { leaveOut = [] } = await scopeOf(handle, target)
  const isOther = coverFinder([RESULTS_FOLDER, PIPELINE_FILE_PATH, ...leaveOut])
  const last = await filesOfTree(handle, tip)
  const committed = nameOf(last, isOther)
  if (!current) return { code: committed, committedCode: committed, left: [], differs: false, pending: [] }

  const files = folder ?? (await filesInFolder(handle))
  const written = await readWrittenPaths(handle)
  const coverOf = coverFinder(written)
  const left = written.length ? changedPaths(last, files).flatMap(path => coverOf(path) ?? []) : []
  const merged = new Map([...files].filter(([path]) => !coverOf(path)))
  for (const [path, content] of written.length ? last : []) {
    if (coverOf(path)) merged.set(path, content)
  }
  const differs = left.some(path => last.has(path))
  const pending = changedPaths(last, merged).filter(path => !isOther(path))
  return {
    code: nameOf(merged, isOther),
    committedCode: committed,
    left: [...new Set(left)],
    differs,
    pending,
  }
}

function nameOf(files: Files, isOther: (path: string) => unknown): string {
  const hash = createHash('sha256')
  for (const path of [...files.keys()].sort()) {
    if (!isOther(path)) hash.update(`${path}\0${files.get(path)}\0`)
  }
  return hash.digest('hex').slice(0, 40)
}

const changedPaths = (before: Files, after: Files): string[] => [
  ...[...after].flatMap(([path, content]) => (before.get(path) === content ? [] : path)),
  ...[...before.keys()].filter(path => !after.has(path)),
]

/** A folder that there was nothing of before stands for all that is new in it. */
function foldNewFolders(paths: readonly string[], before: Files): string[] {
  const folders = new Set(['.vask', ...[...before.keys()].flatMap(parentsOf)])
  const newFolder = (path: string) => parentsOf(path).find(folder => !folders.has(folder))
  return [...new Set(paths.map(path => (before.has(path) ? path : (newFolder(path) ?? path))))]
}

/** "a/b/c.ts" is in "a" and in "a/b". */
const parentsOf = (path: string): string[] =>
  path
    .split('/')
    .slice(0, -1)
    .map((_, at, names) => names.slice(0, at + 1).join('/'))

/** The first of these that is the path, or a folder above it. */
function coverFinder(paths: readonly string[]): (path: string) => string | undefined {
  const known = new Set(paths)
  return path => [path, ...parentsOf(path)].find(each => known.has(each))
}

// ── What checks wrote ────────────────────────────────────────────────────────────────────────────────────────────

/** What checks wrote lies in this folder alone, so that is where it is remembered: for later runs too. */
const listFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'written-by-checks.json')

async function readWrittenPaths(handle: CheckoutHandle): Promise<string[]> {
  try {
    const paths = JSON.parse(await readFile(listFile(handle), 'utf8'))
    return Array.isArray(paths) ? paths.filter(path => typeof path === 'string') : []
  } catch {
    return []
  }
}

/** What has been committed or removed since is as good as any other file. */
async function rememberWritten(handle: CheckoutHandle, wrote: readonly string[], now: Files): Promise<void> {
  const coverOf = coverFinder(await readWrittenPaths(handle))
  const known = changedPaths(await filesOfTree(handle, 'HEAD'), now).flatMap(path => coverOf(path) ?? [])
  replaceFile(listFile(handle), JSON.stringify([...new Set([...known, ...wrote])]))
}
