// Looks at a checkout's folder through a copy of git's index, so that the user's own isn't touched.

import { cp, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { addUnfinished, isUnwanted, leaveOut, SUBMODULE_MODE, stageChanges } from '../commands/add'
import { type CheckoutHandle, gitOrThrow } from '../commands/git'

export async function inOwnIndex<T>(
  handle: CheckoutHandle,
  work: (handle: CheckoutHandle) => Promise<T>,
): Promise<T> {
  const folder = join(handle.gitDir, 'plovin')
  const index = join(folder, 'guard.index')
  await mkdir(folder, { recursive: true })
  // Git reads the files that are as new as its index. Of a younger copy it would believe that they haven't changed since.
  await cp(join(handle.gitDir, 'index'), index, { preserveTimestamps: true }).catch(() => {})
  try {
    return await work({ ...handle, env: { ...handle.env, GIT_INDEX_FILE: index } })
  } finally {
    await rm(index, { force: true })
  }
}

/** Everything in the folder, committed or not, as a tree of the repository. */
export const treeOfFolder = (handle: CheckoutHandle): Promise<string> =>
  inOwnIndex(handle, async own => {
    await addUnfinished(own)
    return writeTree(own)
  })

export const writeTree = async (handle: CheckoutHandle): Promise<string> =>
  (await gitOrThrow(handle, ['write-tree'])).trim()

/** By path: the mode and the content's name. */
export type Files = ReadonlyMap<string, string>

/**
 * The same as a list. Nothing of it is kept in the repository: what tests leave in the folder may be large, and may hold tokens.
 */
export const filesInFolder = (handle: CheckoutHandle): Promise<Files> =>
  inOwnIndex(handle, async own => {
    const objects = join(handle.gitDir, 'plovin', 'objects')
    await rm(objects, { recursive: true, force: true })
    await mkdir(join(objects, 'info'), { recursive: true })
    await writeFile(join(objects, 'info', 'alternates'), `${join(handle.commonDir, 'objects')}\n`)
    const apart = { ...own, env: { ...own.env, GIT_OBJECT_DIRECTORY: objects } }
    try {
      const list = async () => listed(await gitOrThrow(apart, ['ls-files', '--stage', '-z']))
      await stageChanges(apart)
      const files = await list()
      if (![...files].some(([path, what]) => isUnwanted(path) || what.startsWith(SUBMODULE_MODE))) {
        return files
      }
      await leaveOut(apart)
      return await list()
    } finally {
      await rm(objects, { recursive: true, force: true })
    }
  })

export const filesOfTree = async (handle: CheckoutHandle, commit: string): Promise<Files> =>
  listed(await gitOrThrow(handle, ['ls-tree', '-r', '-z', commit]))

/** "100644 blob 1a2b…\tREADME.md", or "100644 1a2b… 0\tREADME.md" */
function listed(entries: string): Files {
  const files = new Map<string, string>()
  for (const entry of entries.split('\0')) {
    const [, mode, blob, path] = /^(\d+) (?:(?:blob|commit) )?(\w+)[ \d]*\t(.+)$/s.exec(entry) ?? []
    if (path) files.set(path, `${mode} ${blob}`)
  }
  return files
}
