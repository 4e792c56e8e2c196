// The files that the user has changed and not committed, and what they have said of them: some belong to the product, others
// are nobody else's business. Each clone keeps that to itself: other computers don't have these files, and a name may be private,
// too.

import { lstatSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { objectIn } from '../../../common/json'
import { replaceFile } from '../../../common/node/replace-file'
import type { UsersFile } from '../../../common/own-work'
import type { Checkout } from '../checkout-types'
import { SUBMODULE_MODE } from '../commands/add'
import { tipsOf } from '../commands/branch-tips'
import { askGit, type CheckoutHandle } from '../commands/git'
import { fileIn } from '../stage-branches/read-file'
import type { StageTarget } from '../stage-branches/records'
import { isKeyFile } from './key-files'
import { changedPaths, type Files, filesOfTree } from './own-index'
import { isHeld, type JobOptions, lockedGit } from './queue'
import { uncommittedChanges } from './written'

/**
 * What the user has said of a file. That is about the file, and not about each word in it: somebody who edits a README all day
 * isn't asked again. It holds until the file is committed or an agent writes into it.
 */
interface Answer {
  belongs: boolean
  /** The file in the last commit, as `Files` has it. Null: it was new. */
  committed: string | null
  /** The file in the folder. Null: the user had deleted it. */
  content: string | null
}

interface UsersRecord {
  /** By path. */
  answers: Record<string, Answer>
  /** A check has found something. What the user has changed since then may have mended it. */
  hasFailed: boolean
  /**
   * The changed files as they were when no check had failed yet, by path. A deleted file has null. Without any files: nothing was
   * checked in this clone so far.
   */
  beforeFailure?: Record<string, string | null>
}

const recordFile = ({ gitDir }: Pick<CheckoutHandle, 'gitDir'>) => join(gitDir, 'plovin', 'users-files.json')

async function readRecord(handle: Pick<CheckoutHandle, 'gitDir'>): Promise<UsersRecord> {
  try {
    return JSON.parse(await readFile(recordFile(handle), 'utf8'))
  } catch {
    return { answers: {}, hasFailed: true }
  }
}

/**
 * By path: whether the file belongs to the product, as the user had said before the application was updated to this
 * record. It counts until the next check begins: a half-written README that they had left out would go along with an
 * approval right after the update.
 */
async function choicesBeforeUpdate({ gitDir }: Pick<CheckoutHandle, 'gitDir'>) {
  const text = await readFile(join(gitDir, 'plovin', 'users-choices.json'), 'utf8').catch(() => '')
  return new Map(Object.entries(objectIn<Record<string, boolean>>(text) ?? {}))
}

async function writeRecord(handle: Pick<CheckoutHandle, 'gitDir'>, record: UsersRecord): Promise<void> {
  await mkdir(dirname(recordFile(handle)), { recursive: true })
  replaceFile(recordFile(handle), JSON.stringify(record))
}

/** A file with changes of the user, as the last commit and the folder have it. */
export interface ChangedFile {
  path: string
  committed: string | null
  content: string | null
  /** An agent has written into it as well. Without the file, that work is missing in the product. */
  isShared: boolean
  /** A command of an agent may have written it, and not the user. Nobody knows. */
  isUnsure: boolean
}

/** Whether the file is a private key, which belongs in no commit. One that was committed before is known to everybody anyway. */
const isNewKey = ({ dir }: Pick<CheckoutHandle, 'dir'>, { path, committed, content }: ChangedFile): boolean =>
  committed === null && content !== null && isKeyFile(dir, path)

/** `isAtWork`: a stage has the folder, and its agent may be writing documents there right now. These aren't the user's. */
async function changedByUser(handle: CheckoutHandle, isAtWork: boolean): Promise<ChangedFile[]> {
  const { users, shared, unsure, files } = await uncommittedChanges(handle)
  const committedFiles = await filesOfTree(handle, 'HEAD')
  const usersOwn = users.filter(path => !isAtWork || !path.startsWith('.vask/'))
  return usersOwn.map(path => ({
    path,
    committed: committedFiles.get(path) ?? null,
    content: files.get(path) ?? null,
    isShared: shared.includes(path),
    isUnsure: unsure.includes(path),
  }))
}

/** What the user has said of the file, as far as that still holds. */
function answerTo({ answers }: UsersRecord, file: ChangedFile): Answer | null {
  const answer = answers[file.path]
  if (answer?.committed !== file.committed) return null
  const hasAgentGoneOn = (file.isShared || file.isUnsure) && answer.content !== file.content
  return hasAgentGoneOn ? null : answer
}

interface UsersFilesOptions extends Pick<JobOptions, 'by'> {
  /** The user has mended something by hand. That may be in a file which they had left out, and have changed since. */
  mendsByHand?: boolean
  /** The branch of the product that the files may belong to. The folder may be on another one. */
  branch?: string | null
}

/** A private key stays out of the product, and nobody is asked for it. */
const keyFile = ({ path }: ChangedFile): UsersFile => ({ path, belongs: false, asks: false, isKey: true })

/** The user's files, for whoever approves a phase or goes on after something was mended by hand. */
export const usersFiles = (
  checkout: Checkout,
  { mendsByHand = false, branch, by }: UsersFilesOptions = {},
): Promise<UsersFile[]> =>
  lockedGit(
    checkout,
    async handle => {
      const record = await readRecord(handle)
      const changed = await changedByUser(handle, !by && isHeld(checkout))
      const { local, remote } = branch ? await tipsOf(handle, branch) : {}
      const tip = local ?? remote ?? 'HEAD'
      const ignored = await ignoredAt(handle, tip, changed)
      const files = changed.filter(({ path }) => !ignored.has(path))
      const needed = await namedByCode(handle, tip, files)
      return files.map(file => {
        if (isNewKey(handle, file)) return keyFile(file)
        const answer = answerTo(record, file)
        const isOutdated = mendsByHand && answer?.content !== file.content
        return {
          path: file.path,
          belongs: answer?.belongs ?? (file.isShared || needed.has(file.path)),
          asks: answer === null || isOutdated,
          ...(file.isUnsure && { isUnsure: true }),
        }
      })
    },
    { by, onlyLooks: true },
  )

/**
 * Of these files, those that the .gitignore of this commit covers. An earlier stage's branch has none yet: while that
 * one is checked out, all installed packages look like new files of the user.
 */
async function ignoredAt(
  handle: CheckoutHandle,
  tip: string,
  files: readonly ChangedFile[],
): Promise<ReadonlySet<string>> {
  const rules = files.length ? await fileIn(handle, tip, '.gitignore') : null
  if (!rules) return new Set()
  const rulesFile = join(handle.gitDir, 'plovin', 'ignored')
  replaceFile(rulesFile, rules)
  const args = ['-c', `core.excludesFile=${rulesFile}`, 'check-ignore', '-z', '--stdin']
  const input = files.map(({ path }) => path).join('\0')
  return new Set((await askGit(handle, args, undefined, { input }))?.split('\0'))
}

/**
 * Of the files that a command of an agent may have written, those that the code of this commit names, as a list of
 * cities. Without them, the product hardly works.
 */
async function namedByCode(
  handle: CheckoutHandle,
  tip: string,
  files: readonly ChangedFile[],
): Promise<ReadonlySet<string>> {
  const paths = files.flatMap(({ path, isUnsure }) => (isUnsure ? path : []))
  if (!paths.length) return new Set()
  const search = ['grep', '-h', '--only-matching', '--word-regexp', '--fixed-strings', '-f', '-', tip]
  const code = ['--', '.', ':(exclude)*.md', ':(exclude).vask']
  const input = paths.map(path => basename(path)).join('\n')
  const names = new Set((await askGit(handle, [...search, ...code], undefined, { input }))?.split('\n'))
  return new Set(paths.filter(path => names.has(basename(path))))
}

/**
 * The user's files, for the checks. Whoever approved the last phase did so without them, perhaps on another computer. So
 * only those are in question that may have mended something since, and those on which an agent has worked.
 */
export async function usersFilesInChecks(
  handle: CheckoutHandle,
  files: readonly ChangedFile[],
): Promise<UsersFile[]> {
  const record = await readRecord(handle)
  const { beforeFailure = {} } = record
  const earlierChoices = record.beforeFailure ? new Map<string, never>() : await choicesBeforeUpdate(handle)
  const needed = await namedByCode(handle, 'HEAD', files)
  return files.map(file => {
    if (isNewKey(handle, file)) return keyFile(file)
    const { path, committed, content, isShared, isUnsure } = file
    const answer = answerTo(record, file)
    const choice = answer?.belongs ?? earlierChoices.get(path)
    const before = Object.hasOwn(beforeFailure, path) ? beforeFailure[path] : committed
    const mayMend = isShared || (record.hasFailed && content !== before)
    // A new file may be anything, also a key. A submodule often stands at a commit that only this computer has.
    const isProducts = (isShared || committed !== null) && !committed?.startsWith(SUBMODULE_MODE)
    return {
      path,
      belongs: choice ?? ((mayMend && isProducts) || needed.has(path)),
      asks: choice === undefined && (mayMend || isUnsure),
      ...(isUnsure && { isUnsure }),
    }
  })
}

/** Keeps what the user has said of these files. What they have said of others still holds. */
export const answerForFiles = (
  checkout: Checkout,
  belongsByPath: Readonly<Record<string, boolean>>,
): Promise<void> => {
  const keepAnswers = async (handle: CheckoutHandle) => {
    const record = await readRecord(handle)
    const isAtWork = isHeld(checkout)
    // While a stage is at work, some of the user's files aren't on the list below, and what they have said of these stays.
    const answers: UsersRecord['answers'] = isAtWork ? { ...record.answers } : {}
    for (const file of await changedByUser(handle, isAtWork)) {
      const { path, committed, content } = file
      const belongs = belongsByPath[path]
      const earlier = answerTo(record, file)
      if (belongs !== undefined) answers[path] = { belongs, committed, content }
      else if (earlier) answers[path] = earlier
    }
    await writeRecord(handle, { ...record, answers })
  }
  return lockedGit(checkout, keepAnswers, { onlyLooks: true })
}

/** Keeps that the user was shown all their files, and has left them out of the product. */
export async function leaveFilesOut(checkout: Checkout): Promise<void> {
  const files = await usersFiles(checkout)
  await answerForFiles(checkout, Object.fromEntries(files.map(({ path }) => [path, false])))
}

/**
 * Notes how the user's files are when a check begins, to know later what they have changed since one has failed.
 * `files` are those of the folder. `failedSince` is when the run began that has found something first. Null: none has, so
 * nothing in the folder is there to mend it.
 */
export async function noteCheckBegins(
  handle: CheckoutHandle,
  files: Files,
  failedSince: string | null,
): Promise<void> {
  const record = await readRecord(handle)
  // The files as they were before the first failure count until the stage has passed.
  if (failedSince && record.hasFailed && record.beforeFailure) return
  const changed = changedPaths(await filesOfTree(handle, 'HEAD'), files)
  // When it was found on another computer, the files' times tell how this folder was then.
  const earlier = failedSince
    ? changed.filter(path => isOlder(join(handle.dir, path), Date.parse(failedSince)))
    : changed
  const beforeFailure = Object.fromEntries(earlier.map(path => [path, files.get(path) ?? null]))
  await writeRecord(handle, { ...record, hasFailed: failedSince !== null, beforeFailure })
}

/** False for a file that isn't there: nobody knows when it was deleted. */
function isOlder(file: string, timeMs: number): boolean {
  const stats = lstatSync(file, { throwIfNoEntry: false })
  return stats !== undefined && stats.mtimeMs < timeMs
}

/**
 * Called when a check has found something. `paths` are the files that it names: when the user has left one out, that was about
 * something else than what they mend there now.
 */
export const noteFindings = (target: StageTarget, paths: readonly string[]): Promise<void> =>
  lockedGit(
    target.checkout,
    async handle => {
      const record = await readRecord(handle)
      const kept = Object.entries(record.answers).filter(
        ([path, { belongs }]) => belongs || !paths.includes(path),
      )
      await writeRecord(handle, { ...record, answers: Object.fromEntries(kept), hasFailed: true })
    },
    { by: target, inFolder: true },
  )
