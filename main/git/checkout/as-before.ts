// Protects the user's unfinished work while an agent or a test runs in the folder. The work is saved before. What such
// a program has changed or deleted of it then goes into git's stash as it was, even when the application was killed
// meanwhile.

import { lstatSync } from 'node:fs'
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { flushFiles } from '../../../common/node/flush.mjs'
import { replaceFile } from '../../../common/node/replace-file'
import { type CheckoutHandle, git, must, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { sha } from '../commands/sha'
import { makeEntry } from '../commands/stash'
import { existingPaths } from '../exists'
import { forgetReports, suspectsByReports } from './agents-reports'
import { stashFilesAs } from './move-to-stash'
import { changedPaths, type Files, filesOfTree, saveFolder } from './own-index'
import { isPaper, reformatted } from './reformatted'
import { filesWithLoss } from './still-there'
import type { Suspect, Suspects } from './unnamed-files'
import { bringBackUnversioned, copyUnversioned } from './unversioned'
import {
  begunByAgents,
  forgetCommitted,
  isUsers,
  noteRepositories,
  noteWritten,
  settleRecord,
  writerFinder,
} from './written'

/**
 * The repositories whose state this process has saved, since an agent or a test is at work there: their git folders, each with
 * the timer that gives signs of life.
 */
const guardedRepositories = new Map<string, NodeJS.Timeout>()

const SIGN_OF_LIFE_MS = 1000
/** Each sign of life gives this file a new time, by which the next start knows when this process has ended. */
const signFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'alive')

function endGuard({ gitDir }: CheckoutHandle): void {
  clearInterval(guardedRepositories.get(gitDir))
  guardedRepositories.delete(gitDir)
}

/** Names the saved state, for the next start when the application is killed. */
const markFile = ({ gitDir }: CheckoutHandle) => join(gitDir, 'plovin', 'guarded')

/** Refers to the saved state, so that git doesn't delete it. An agent may have git remove everything without a reference. */
const GUARD_REF = 'refs/worktree/plovin-guarded'

const LABEL = 'unfinished work as it was before an agent or a check'

/**
 * Saves the folder's content: `files` has it as a tree, and `repositories` are those within it. False when its state is saved
 * already, since programs may run within others.
 */
export async function saveFolderState(
  handle: CheckoutHandle,
  files: string,
  repositories: readonly string[],
): Promise<boolean> {
  if (guardedRepositories.has(handle.gitDir)) return false
  noteRepositories(handle, repositories, 'user')
  forgetCommitted(handle, await filesOfTree(handle, 'HEAD'))
  await settleRecord(handle, await filesOfTree(handle, files))
  const entry = await makeEntry(handle, LABEL, files, 'HEAD^{tree}')
  await must(handle, ['update-ref', GUARD_REF, entry])
  await copyUnversioned(handle)
  await mkdir(dirname(markFile(handle)), { recursive: true })
  forgetReports(handle.gitDir)
  replaceFile(signFile(handle), '')
  replaceFile(markFile(handle), entry)
  // Written anew, and not only given a time: the disk's clock may differ from this computer's, and other files have its times.
  const giveSign = () => void writeFile(signFile(handle), '.', { flag: 'r+' }).catch(() => {})
  guardedRepositories.set(handle.gitDir, setInterval(giveSign, SIGN_OF_LIFE_MS).unref())
  return true
}

/**
 * Ends the protection, and brings back ignored files that were deleted. What is different in the others is left as it
 * is.
 */
export async function discardFolderState(handle: CheckoutHandle): Promise<void> {
  endGuard(handle)
  await bringBackUnversioned(handle)
  await rm(markFile(handle), { force: true })
  await rm(signFile(handle), { force: true })
  forgetReports(handle.gitDir)
  await git(handle, ['update-ref', '-d', GUARD_REF])
}

/**
 * Files that belong in no commit of an agent: those that had changes of the user when the state was saved, copies of them, and
 * what the user has written since.
 */
export async function usersFilesSince(handle: CheckoutHandle, suspects: Suspects): Promise<string[]> {
  const entry = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (!entry || !(await sha(handle, entry))) return []
  const savedFiles = await filesOfTree(handle, entry)
  const committedBefore = await filesOfTree(handle, `${entry}^1`)
  const users = usersPaths(handle, committedBefore, savedFiles)
  const isCopy = copyFinder(handle, users, committedBefore, savedFiles)
  const committed = await filesOfTree(handle, 'HEAD')
  // What was there before and is committed since has its writer in the record.
  const isNew = (path: string) => committed.get(path) !== savedFiles.get(path)
  const changed = changedPaths(committedBefore, committed).filter(isNew)
  const suspectOf = suspects(changed)
  const others = changed.filter(
    path => isCopy(path, committed.get(path)) || ['user', 'both', 'unsure'].includes(suspectOf(path)),
  )
  return [...new Set([...users, ...others])]
}

/** The files with changes that the user hadn't committed, also where an agent had written into them. */
function usersPaths(handle: CheckoutHandle, committed: Files, saved: Files): string[] {
  const writerBefore = writerFinder(handle)
  return changedPaths(committed, saved).filter(path => isUsers(writerBefore(path, saved.get(path))))
}

/** In bytes. Two people may write the same shorter file by chance, as an empty one. */
const SHORTEST_COPY = 32

/**
 * Gives a test whether a file has the content of one of the user's. An agent may have moved or copied that, as a key that lay in
 * its way. What was committed somewhere is no secret of theirs.
 */
function copyFinder(
  handle: CheckoutHandle,
  users: readonly string[],
  committed: Files,
  saved: Files,
): (path: string, content: string | undefined) => boolean {
  const idOf = (content: string | undefined) => content?.split(' ').at(-1) ?? ''
  const agentsFiles = begunByAgents(handle)
  const contents = new Set(users.flatMap(path => (agentsFiles.has(path) ? [] : idOf(saved.get(path)))))
  for (const id of ['', ...[...committed.values()].map(idOf)]) contents.delete(id)
  const isLong = (path: string) =>
    (lstatSync(join(handle.dir, path), { throwIfNoEntry: false })?.size ?? SHORTEST_COPY) >= SHORTEST_COPY
  return (path, content) => contents.has(idOf(content)) && isLong(path)
}

/** Stashes what a killed process has left. When that fails, the next job tries again. */
export async function recoverFolderState(handle: CheckoutHandle): Promise<void> {
  if (guardedRepositories.has(handle.gitDir)) return
  const lastSign = await stat(signFile(handle)).catch(() => null)
  if (!lastSign) return
  // What was written later is no work of the program, which has ended with the application.
  const suspects: Suspects = changed => {
    const suspectOf = suspectsByReports(handle.dir, handle.gitDir)(changed)
    return path => {
      const file = lstatSync(join(handle.dir, path), { throwIfNoEntry: false })
      const isOlder = !file || file.mtimeMs <= lastSign.mtimeMs + SIGN_OF_LIFE_MS
      return isOlder ? suspectOf(path) : 'user'
    }
  }
  await stashChangedWork(handle, suspects).catch(() => {})
}

/**
 * Stashes the saved work that is different now, and ends the protection. Gives the stash entry's name, or null when
 * nothing was lost. `suspects` tells who may have written what has changed meanwhile.
 */
export async function stashChangedWork(
  handle: CheckoutHandle,
  suspects: Suspects = () => () => 'agent',
): Promise<string | null> {
  endGuard(handle)
  const entry = await readFile(markFile(handle), 'utf8').catch(() => null)
  if (entry === null) return null
  const savedCommit = entry && (await sha(handle, entry))
  const differing = savedCommit ? await noteChangesSince(handle, entry, suspects) : []
  const lost = await filesWithLoss(handle, entry, differing)
  if (lost.length) await stashFilesAs(handle, LABEL, lost, entry)
  await discardFolderState(handle)
  return lost.length ? `plovin: ${LABEL}` : null
}

/** All files by path: of the commit that was checked out when the state was saved, in the folder then, and there now. */
interface ThenAndNow {
  committed: Files
  saved: Files
  current: Files
}

/**
 * Notes for all files that have changed since the entry was made who has written them by now. Gives those whose
 * unfinished work of the user isn't as it was in the entry.
 */
async function noteChangesSince(
  handle: CheckoutHandle,
  entry: string,
  suspectsAmong: Suspects,
): Promise<string[]> {
  const { tree, repositories } = await saveFolder(handle)
  const files: ThenAndNow = {
    // The entry has the form of git's stash entries: its first parent is the commit that was checked out.
    committed: await filesOfTree(handle, `${entry}^1`),
    saved: await filesOfTree(handle, entry),
    current: await filesOfTree(handle, tree),
  }
  const writerBefore = writerFinder(handle)
  const agentsFiles = begunByAgents(handle)
  const suspects = await suspectsByPath(handle, files, suspectsAmong)
  const changed = [...suspects].flatMap(([path, suspect]) => (suspect === 'user' ? [] : path))
  const { withUsersWork, differing } = await usersWorkAmong(handle, entry, files, changed)
  const ignored = await ignoredSince(handle, differing, files.saved, files.current)

  /** An agent's formatter has gone over these. They are as much the user's as before. */
  const onlyFormatted = new Set(await reformatted(handle, [...withUsersWork], files.saved, files.current))
  const earlierWriter = (path: string) => writerBefore(path, files.saved.get(path))
  // The record has no place for what is the user's alone.
  const isUsersAlone = (path: string) => onlyFormatted.has(path) && earlierWriter(path) === null
  const written = changed.filter(path => !ignored.has(path) && !isUsersAlone(path))
  const writerNow = (path: string) => {
    const suspect = suspects.get(path)
    if (onlyFormatted.has(path) && earlierWriter(path) === 'unsure') return 'unsure'
    if (suspect === 'unsure' && !agentsFiles.has(path)) return 'unsure'
    return withUsersWork.has(path) || suspect === 'both' ? 'both' : 'agent'
  }
  noteWritten(handle, written, files.current, writerNow, path => suspects.get(path) === 'unnamed')
  noteRepositories(handle, repositories, 'agent')
  forgetCommitted(handle, await filesOfTree(handle, 'HEAD'))

  // From now on these files count as whole, so they have to survive a power cut.
  const present = changed.filter(path => files.current.has(path))
  await flushFiles(present.map(path => join(handle.dir, path)))
  return differing.filter(path => !ignored.has(path))
}

/** Who may have written each file that has changed since the state was saved. */
async function suspectsByPath(
  handle: CheckoutHandle,
  { saved, current }: ThenAndNow,
  suspectsAmong: Suspects,
): Promise<Map<string, Suspect>> {
  const changed = changedPaths(saved, current)
  const suspectOf = suspectsAmong(changed)
  const suspects = new Map(changed.map(path => [path, suspectOf(path)]))
  const papers = changed.filter(path => suspects.get(path) === 'unsure' && isPaper(path))
  for (const path of await reformatted(handle, papers, saved, current)) suspects.set(path, 'agent')
  return suspects
}

interface UsersWork {
  /** The files with something in them that the user had written before. */
  withUsersWork: ReadonlySet<string>
  /** The files that had unfinished work of the user alone, or maybe theirs, and aren't as they were. */
  differing: string[]
}

/** What these changed files have to do with the user's unfinished work in the entry. */
async function usersWorkAmong(
  handle: CheckoutHandle,
  entry: string,
  { committed, saved, current }: ThenAndNow,
  changed: readonly string[],
): Promise<UsersWork> {
  const writerBefore = writerFinder(handle)
  const agentsFiles = begunByAgents(handle)
  const isCopy = copyFinder(handle, usersPaths(handle, committed, saved), committed, saved)
  const hadChanges = (path: string) => committed.has(path) && committed.get(path) !== saved.get(path)
  const withOtherText = changed.some(hadChanges)
    ? await filesWithOtherText(handle, `${entry}^1`, entry)
    : new Set()

  const withUsersWork = new Set<string>()
  const differing: string[] = []
  for (const path of changed) {
    if (isCopy(path, current.get(path))) withUsersWork.add(path)

    const content = saved.get(path)
    const writer = writerBefore(path, content)
    const wasCommitted = content === committed.get(path)
    if (wasCommitted || !isUsers(writer)) continue
    // Nothing in the file is the user's when they had deleted it, or had changed only its mode or line ends.
    if (!content || (committed.has(path) && !withOtherText.has(path))) continue
    if (!agentsFiles.has(path)) withUsersWork.add(path)
    if (!writer || writer === 'unsure') differing.push(path)
  }
  return { withUsersWork, differing }
}

/** The files of both commits whose text differs in more than its line ends. */
async function filesWithOtherText(
  handle: CheckoutHandle,
  from: string,
  to: string,
): Promise<ReadonlySet<string>> {
  const args = [
    'diff',
    '--numstat',
    '--no-renames',
    '--no-ext-diff',
    '--no-textconv',
    '--diff-filter=MT',
    '-z',
  ]
  // Added lines, deleted lines and the path. A changed binary file has dashes for numbers.
  const changes = (await must(handle, [...args, '--ignore-cr-at-eol', from, to])).split('\0')
  return new Set(changes.flatMap(change => /^(?!0\t0\t)\S+\t\S+\t(.+)$/s.exec(change)?.[1] ?? []))
}

/** Of these files, those that are as they were saved, and only missing in `current` since a new .gitignore covers them. */
async function ignoredSince(
  handle: CheckoutHandle,
  paths: readonly string[],
  saved: Files,
  current: Files,
): Promise<ReadonlySet<string>> {
  const present = await existingPaths(
    handle.dir,
    paths.filter(path => !current.has(path)),
  )
  if (!present.length) return new Set()
  const options = { input: present.join('\n'), timeoutMs: WORK_TREE_TIMEOUT_MS }
  const { code, stdout } = await git(handle, ['hash-object', '--stdin-paths'], options)
  const ids = code === 0 ? stdout.split('\n') : []
  return new Set(present.filter((path, index) => saved.get(path)?.endsWith(` ${ids[index]}`)))
}
