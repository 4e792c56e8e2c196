// Reads a checkout's folder through a copy of git's index, so that what the user has staged stays untouched.

import { cp, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { addUnfinished, isUnwanted, leaveOut, SUBMODULE_MODE, stageChanges } from '../commands/add'
import { type CheckoutHandle, must } from '../commands/git'
import { sha } from '../commands/sha'

/**
 * The copy's name, which no other process uses: git goes on with a commit when the application is killed, and would commit that
 * all files are deleted if the next start took the copy away.
 */
const OWN_INDEX = `${process.pid}.index`

/** Runs `work` with a handle whose git commands use a copy of the index. */
export async function inOwnIndex<T>(
  handle: CheckoutHandle,
  work: (handle: CheckoutHandle) => Promise<T>,
): Promise<T> {
  const folder = join(handle.gitDir, 'plovin')
  const index = join(folder, OWN_INDEX)
  await mkdir(folder, { recursive: true })
  // With its time: git takes files that are older than the index for unchanged, and the copy would be newer than all.
  await cp(join(handle.gitDir, 'index'), index, { preserveTimestamps: true }).catch(() => {})
  try {
    return await work({ ...handle, env: { ...handle.env, GIT_INDEX_FILE: index } })
  } finally {
    await rm(index, { force: true })
  }
}

/** Saves everything in the folder, committed or not, as a tree in the repository, and gives its id. */
export const treeOfFolder = async (handle: CheckoutHandle): Promise<string> => (await saveFolder(handle)).tree

/** Does what `treeOfFolder` does. A tree can't have `repositories`: folders in this one that are repositories of their own. */
export const saveFolder = (handle: CheckoutHandle): Promise<{ tree: string; repositories: string[] }> =>
  inOwnIndex(handle, async own => {
    const { repositories } = await addUnfinished(own)
    return { tree: await writeTree(own), repositories }
  })

/** Saves what is staged as a tree, and gives its id. */
export const writeTree = async (handle: CheckoutHandle): Promise<string> =>
  (await must(handle, ['write-tree'])).trim()

/** Mode and blob id of files, by their paths: "100644 1a2b…" */
export type Files = ReadonlyMap<string, string>

/**
 * Lists everything in the folder, committed or not, without saving any content in the repository: what tests leave
 * there may be large, or have tokens in it.
 */
export const filesInFolder = async (handle: CheckoutHandle): Promise<Files> =>
  (await lookAtFolder(handle)).files

/** Does what `filesInFolder` does, and names the folders that are repositories of their own: their files aren't listed. */
export const lookAtFolder = (handle: CheckoutHandle): Promise<{ files: Files; repositories: string[] }> =>
  inOwnIndex(handle, async own => {
    const objects = join(handle.gitDir, 'plovin', 'objects')
    await rm(objects, { recursive: true, force: true })
    await mkdir(join(objects, 'info'), { recursive: true })
    await writeFile(join(objects, 'info', 'alternates'), `${join(handle.commonDir, 'objects')}\n`)
    const withOwnObjects = { ...own, env: { ...own.env, GIT_OBJECT_DIRECTORY: objects } }
    try {
      const list = async () => readList(await must(withOwnObjects, ['ls-files', '--stage', '-z']))
      const repositories = await stageChanges(withOwnObjects)
      const files = await list()
      if (
        ![...files].some(([path, modeAndBlob]) => isUnwanted(path) || modeAndBlob.startsWith(SUBMODULE_MODE))
      ) {
        return { files, repositories }
      }
      const { embedded } = await leaveOut(withOwnObjects)
      return { files: await list(), repositories: [...repositories, ...embedded] }
    } finally {
      await rm(objects, { recursive: true, force: true })
    }
  })

/** The files of the commits and trees that were asked for last, by their ids. In a large repository, each list takes a while. */
const latestLists = new Map<string, Files>()
const MOST_LISTS = 4

/** The files of a commit or tree. */
export async function filesOfTree(handle: CheckoutHandle, commit: string): Promise<Files> {
  const id = /^[\da-f]{40,}$/.test(commit) ? commit : ((await sha(handle, commit)) ?? commit)
  const files = latestLists.get(id) ?? readList(await must(handle, ['ls-tree', '-r', '-z', id]))
  latestLists.delete(id)
  latestLists.set(id, files)
  const [oldest = ''] = latestLists.keys()
  if (latestLists.size > MOST_LISTS) latestLists.delete(oldest)
  return files
}

/** "100644 blob 1a2b…\tREADME.md", or "100644 1a2b… 0\tREADME.md" */
function readList(entries: string): Files {
  const files = new Map<string, string>()
  for (const entry of entries.split('\0')) {
    const [, mode, blob, path] = /^(\d+) (?:(?:blob|commit) )?(\w+)[ \d]*\t(.+)$/s.exec(entry) ?? []
    if (path) files.set(path, `${mode} ${blob}`)
  }
  return files
}

/**
 * A line for `git update-index --index-info`: the file as `files` has it, else its deletion. `idLength` is that of
 * git's ids.
 */
export function indexLine(files: Files, path: string, idLength: number): string {
  const deletion = `0 ${'0'.repeat(idLength)}`
  return `${files.get(path) ?? deletion}\t${path}`
}

/** Files that were changed, added or deleted. */
export const changedPaths = (before: Files, after: Files): string[] => [
  ...[...after].flatMap(([path, content]) => (before.get(path) === content ? [] : path)),
  ...[...before.keys()].filter(path => !after.has(path)),
]
