// The record of who has written what isn't committed yet. What the application and its agents have written gets into
// their commits and stashes. Everything else in the folder is the user's own, and stays as it is until they have said yes
// to its name. The content counts: once the user has changed a file, it is theirs again.
//
// The record lies beside the repository's own data, so it is still true after a restart. Another clone has its own.

import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { dirty } from '../commands/dirty'
import { type CheckoutHandle, must } from '../commands/git'
import { gitDirOf, open } from './open'
import { type Files, filesOfTree, lookAtFolder } from './own-index'
import { readBytesInside } from './read-inside'

/**
 * Who has written a file as it is now:
 * - "agent": an agent or the application itself.
 * - "check": a check, as a test that writes its results. Nobody wants that in a commit.
 * - "both": an agent, in a file that already had changes of the user, or by copying one. So a commit would have these, too.
 * - "unsure": the user, or a command that an agent ran meanwhile. Nobody can tell, so it counts as the user's.
 */
export type Writer = 'agent' | 'check' | 'both' | 'unsure'

/** Whether a file belongs in no commit before the user has said so. */
export const isUsers = (writer: Written['by'] | null): boolean => writer !== 'agent' && writer !== 'check'

interface Written {
  /** "user" is only noted of repositories within this one. */
  by: Writer | 'user'
  /** Mode and content, as `Files` has them, or `DELETED`. */
  content: string
  /**
   * The content is `digestOf` the bytes in the folder instead. That is how the application notes what it writes: git's id
   * may be another one, where filters convert line ends or keep large files elsewhere.
   */
  isDigest?: boolean
  /** An agent hasn't named the file, which has only changed while a command of it ran: the user may have written it, too. */
  isUnnamed?: boolean
}

const DELETED = 'deleted'

/** Stands for the content of a folder that is a repository of its own, with a mode like all others. */
const REPOSITORY = '160000 repository'

/** By path. */
type WrittenFiles = Map<string, Written>

const recordFile = (gitDir: string) => join(gitDir, 'plovin', 'written.json')

/** Without the record, all that agents haven't committed yet would count as the user's, and stay out of the product. */
const copyFile = (gitDir: string) => join(gitDir, 'plovin-written.json')

function readRecord(gitDir: string): WrittenFiles {
  for (const file of [recordFile(gitDir), copyFile(gitDir)]) {
    try {
      return new Map(Object.entries(JSON.parse(readFileSync(file, 'utf8'))))
    } catch {
      // There is none yet, or it was lost.
    }
  }
  return new Map()
}

/** Reading and writing happen in one step, so that nothing noted in between is lost. */
function changeRecord(gitDir: string, change: (record: WrittenFiles) => void): void {
  const record = readRecord(gitDir)
  const textBefore = JSON.stringify(Object.fromEntries(record))
  change(record)
  const text = JSON.stringify(Object.fromEntries(record))
  if (text === textBefore) return
  mkdirSync(dirname(recordFile(gitDir)), { recursive: true })
  replaceFile(recordFile(gitDir), text)
  replaceFile(copyFile(gitDir), text, { flush: false })
}

/** Stays the same when git converts a text's line ends. */
const digestOf = (content: string | Uint8Array): string =>
  createHash('sha1').update(Buffer.from(content).toString('latin1').replaceAll('\r\n', '\n')).digest('hex')

/** The content without the mode before it, as in "100644 1a2b…". It alone tells who has written a file. */
const idOf = (content: string | undefined): string => content?.split(' ').at(-1) ?? DELETED

/** Notes that these files were written, and that they are now as `files` has them. */
export function noteWritten(
  { gitDir }: Pick<CheckoutHandle, 'gitDir'>,
  paths: readonly string[],
  files: Files,
  by: Writer | ((path: string) => Writer) = 'agent',
  isUnnamed: (path: string) => boolean = () => false,
): void {
  if (!paths.length) return
  changeRecord(gitDir, record => {
    for (const path of paths) {
      const writer = typeof by === 'string' ? by : by(path)
      const wasUnnamed = record.get(path)?.isUnnamed
      record.set(path, {
        by: writer,
        content: files.get(path) ?? DELETED,
        ...((wasUnnamed || isUnnamed(path)) && { isUnnamed: true }),
      })
    }
  })
}

/** Takes off the record what is committed by now. `committed` are the files of the last commit. */
export function forgetCommitted({ gitDir }: Pick<CheckoutHandle, 'gitDir'>, committed: Files): void {
  changeRecord(gitDir, record => {
    for (const [path, { content }] of record) {
      if (content === (committed.get(path) ?? DELETED)) record.delete(path)
    }
  })
}

/** Notes that the user has changed these files, whatever was noted of them when a program had ended. */
export function noteUsers({ gitDir }: Pick<CheckoutHandle, 'gitDir'>, paths: readonly string[]): void {
  if (!paths.length) return
  changeRecord(gitDir, record => {
    for (const path of paths) record.delete(path)
  })
}

/**
 * Notes whose these folders are, which are repositories of their own. What was noted of them before stays: this is called with
 * "user" before an agent works, and with "agent" when it has ended.
 */
export function noteRepositories(
  { gitDir }: Pick<CheckoutHandle, 'gitDir'>,
  folders: readonly string[],
  by: 'user' | 'agent',
): void {
  if (!folders.length) return
  changeRecord(gitDir, record => {
    for (const folder of folders) {
      if (record.get(folder)?.content !== REPOSITORY) record.set(folder, { by, content: REPOSITORY })
    }
  })
}

/** Notes that the application has written this content. */
export function noteDocument(
  checkout: string,
  path: string,
  content: string | Uint8Array,
  by: Writer = 'agent',
): void {
  const gitDir = gitDirOf(checkout)
  if (!gitDir) return
  changeRecord(gitDir, record => {
    record.set(path, { by, content: digestOf(content), isDigest: true })
  })
}

/**
 * Gives the contents that the application has written git's ids, as long as they are still in the folder: only these can be
 * compared later. `files` is what the folder has now.
 */
export async function settleRecord(
  handle: Pick<CheckoutHandle, 'dir' | 'gitDir'>,
  files: Files,
): Promise<void> {
  const settled = new Map<string, string>()
  for (const [path, { content, isDigest }] of readRecord(handle.gitDir)) {
    if (!isDigest) continue
    const bytes = await readBytesInside(handle.dir, path).catch(() => null)
    if (bytes && digestOf(bytes) === content) settled.set(path, content)
  }
  if (!settled.size) return
  changeRecord(handle.gitDir, record => {
    for (const [path, digest] of settled) {
      const written = record.get(path)
      // It may have been written once more meanwhile.
      if (written?.content !== digest) continue
      record.set(path, { by: written.by, content: files.get(path) ?? DELETED })
    }
  })
}

/** Tells who has written a file with this content, as `Files` has it. Null: the user has. */
export type WriterFinder = (path: string, content: string | undefined) => Written['by'] | null

export function writerFinder({ gitDir }: Pick<CheckoutHandle, 'gitDir'>): WriterFinder {
  const record = readRecord(gitDir)
  return (path, content) => {
    const written = record.get(path)
    return written && idOf(written.content) === idOf(content) ? written.by : null
  }
}

/**
 * The uncommitted files that an agent has written at some time, also where the user has changed them since. When an agent goes
 * on with such a file, it is the agent's again.
 */
export function begunByAgents({ gitDir }: Pick<CheckoutHandle, 'gitDir'>): ReadonlySet<string> {
  return new Set([...readRecord(gitDir)].flatMap(([path, { by }]) => (by === 'agent' ? path : [])))
}

/** Those of the files that no agent has named. */
export function unnamedAmong({ gitDir }: Pick<CheckoutHandle, 'gitDir'>, files: readonly string[]): string[] {
  const record = readRecord(gitDir)
  return files.filter(path => record.get(path)?.isUnnamed)
}

export interface UncommittedChanges {
  /** What the application and its agents have written. */
  own: string[]
  /** What the user has changed, also where an agent has written into the file after them. */
  users: string[]
  /** Of the user's files, those into which an agent has written. */
  shared: string[]
  /** Of the user's files, those that a command of an agent may have written as well. */
  unsure: string[]
  /** What checks have written. */
  checks: string[]
  /** Folders that are repositories of their own, but for the user's. Their files can't be committed. */
  repositories: string[]
  /** All files of the folder. */
  files: Files
}

/** Sorts all files that aren't as in the last commit by who has written them. Ignored files and keys are in no list. */
export async function uncommittedChanges(handle: CheckoutHandle): Promise<UncommittedChanges> {
  const { files, repositories } = await lookAtFolder(handle)
  const committed = await filesOfTree(handle, 'HEAD')
  await settleRecord(handle, files)
  const writerOf = writerFinder(handle)
  const changes: UncommittedChanges = {
    own: [],
    users: [],
    shared: [],
    unsure: [],
    checks: [],
    repositories: repositories.filter(folder => writerOf(folder, REPOSITORY) !== 'user'),
    files,
  }
  for (const path of new Set([...files.keys(), ...committed.keys()])) {
    const content = files.get(path)
    if (content === committed.get(path)) continue
    const writer = writerOf(path, content)
    if (writer === 'agent') changes.own.push(path)
    else if (writer === 'check') changes.checks.push(path)
    else changes.users.push(path)
    if (writer === 'both') changes.shared.push(path)
    if (writer === 'unsure') changes.unsure.push(path)
  }
  return changes
}

/**
 * Who counts as the writer of a file once the application has written into it. It stays the user's when it has changes of
 * theirs that aren't committed, also when the application only adds something, as a task's status.
 */
export async function writerAfter(checkout: string, path: string): Promise<Writer | 'user'> {
  const content = await readBytesInside(checkout, path)
  const gitDir = gitDirOf(checkout)
  if (!content || !gitDir) return 'agent'
  const written = readRecord(gitDir).get(path)
  const writer = written?.by === 'both' || written?.by === 'unsure' ? written.by : 'agent'
  if (written?.isDigest && written.content === digestOf(content)) return writer
  try {
    const handle = await open({ path: checkout, display: checkout })
    if (!(await dirty(handle, [path]))) return 'agent'
    // Git gives the content an id by its rules for this path, which may convert line ends.
    const id = (await must(handle, ['hash-object', '--', path])).trim()
    return written && idOf(written.content) === id ? writer : 'user'
  } catch {
    return 'agent'
  }
}
