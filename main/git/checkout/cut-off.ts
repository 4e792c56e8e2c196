// Repairs a checkout after a power cut, which empties files that were written moments before:
// - Files of the work tree are written again. Else the next commit would have them as empty.
// - Empty references to the remote's branches are deleted. They make each fetch fail, and the next one brings them anew.
// - Files that the application had written only by half are deleted.

import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { NOT_WHOLE, nameUntilWhole } from '../../../common/node/replace-file'
import { type CheckoutHandle, git, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { asInput, PATHS_FROM_INPUT } from '../commands/pathspec'

const DAY_MS = 24 * 3_600_000

/** Checkouts that this process has checked. Once is enough: a power cut ends the process. */
const checkedFolders = new Set<string>()

export async function recoverFromPowerCut(handle: CheckoutHandle): Promise<void> {
  if (checkedFolders.has(handle.dir)) return
  await removeEmptyFiles(join(handle.commonDir, 'refs', 'remotes'))
  const { code, stdout } = await git(handle, ['diff-files', '--name-only', '--diff-filter=M', '-z'])
  if (code !== 0) return
  checkedFolders.add(handle.dir)
  await removeHalfWritten(handle)
  await removeOldIndexes(handle)
  const paths = stdout.split('\0').filter(Boolean)
  const recorded = paths.length ? await writtenByGit(handle) : new Map<string, Written>()
  const emptied: string[] = []
  for (const path of paths) {
    const lastWritten = recorded.get(path)
    const current = await stat(join(handle.dir, path), { bigint: true }).catch(() => null)
    // With the time that git remembers but less content, nobody has changed the file.
    if (lastWritten && current?.mtimeNs === lastWritten.at && current.size < lastWritten.size) {
      emptied.push(path)
    }
  }
  if (!emptied.length) return
  await git(handle, ['restore', '--worktree', ...PATHS_FROM_INPUT], {
    input: asInput(emptied),
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
}

/** Deletes files that the application had written by half, but for those that this process is writing. */
async function removeHalfWritten(handle: CheckoutHandle): Promise<void> {
  const { stdout } = await git(handle, ['ls-files', '--others', '-z', '--', '.vask'])
  const ownEnding = nameUntilWhole('')
  const halves = stdout.split('\0').filter(path => NOT_WHOLE.test(path) && !path.endsWith(ownEnding))
  for (const path of halves) await rm(join(handle.dir, path), { force: true })
}

/** Deletes the copies of the index that killed processes have left. A younger one may still be in use. */
async function removeOldIndexes({ gitDir }: CheckoutHandle): Promise<void> {
  const folder = join(gitDir, 'plovin')
  for (const name of await readdir(folder).catch(() => [])) {
    const file = join(folder, name)
    const isOld = Date.now() - ((await stat(file).catch(() => null))?.ctimeMs ?? 0) > DAY_MS
    if (name.endsWith('.index') && isOld) await rm(file, { force: true })
  }
}

/** Deletes empty files in the folder and all below it. */
async function removeEmptyFiles(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) {
      await removeEmptyFiles(path)
    }
    // A running git may have an empty lock file.
    else if (!entry.name.endsWith('.lock') && (await stat(path).catch(() => null))?.size === 0) {
      await rm(path, { force: true })
    }
  }
}

interface Written {
  /** The time of its last change, in nanoseconds. */
  at: bigint
  size: bigint
}

/** Time and size of each file, as git's index has them. */
async function writtenByGit(handle: CheckoutHandle): Promise<Map<string, Written>> {
  const { stdout } = await git(handle, ['ls-files', '--debug', '-z'])
  const entries = stdout.matchAll(/([^\0]+)\0\s+ctime:.*\n\s+mtime: (\d+):(\d+)\n[^\0]*?\s+size: (\d+).*\n/g)
  return new Map(
    [...entries].map(([, path = '', seconds = '', nanoseconds = '', size = '']) => [
      path,
      { at: BigInt(seconds) * 1_000_000_000n + BigInt(nanoseconds), size: BigInt(size) },
    ]),
  )
}
