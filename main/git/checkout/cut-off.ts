// Mends what a power cut has emptied. Files of the work tree come back: git had written them moments before, and the next
// commit would say that somebody emptied them. What git knows of the remote's branches goes: with an empty file there, each
// fetch fails, and the next one brings it anew. What the application was still writing when it ended goes, too.

import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { NOT_WHOLE, nameUntilWhole } from '../../../common/node/replace-file'
import { type CheckoutHandle, git, WORK_TREE_TIMEOUT_MS } from '../commands/git'
import { asInput, PATHS_FROM_INPUT } from '../commands/pathspec'

/** Checkouts that were looked at: after a power cut, this process is a new one. */
const checkedFolders = new Set<string>()

export async function recoverFromPowerCut(handle: CheckoutHandle): Promise<void> {
  if (checkedFolders.has(handle.dir)) return
  await removeEmptyFiles(join(handle.commonDir, 'refs', 'remotes'))
  const { code, stdout } = await git(handle, ['diff-files', '--name-only', '--diff-filter=M', '-z'])
  if (code !== 0) return
  checkedFolders.add(handle.dir)
  await removeHalfWritten(handle)
  const paths = stdout.split('\0').filter(Boolean)
  const recorded = paths.length ? await writtenByGit(handle) : new Map<string, Written>()
  const emptied: string[] = []
  for (const path of paths) {
    const written = recorded.get(path)
    const current = await stat(join(handle.dir, path), { bigint: true }).catch(() => null)
    // A change by somebody changes the file's time as well.
    if (written && current?.mtimeNs === written.at && current.size < written.size) emptied.push(path)
  }
  if (!emptied.length) return
  await git(handle, ['restore', '--worktree', ...PATHS_FROM_INPUT], {
    input: asInput(emptied),
    timeoutMs: WORK_TREE_TIMEOUT_MS,
  })
}

/** Nobody else ever would: no commit takes them. */
async function removeHalfWritten(handle: CheckoutHandle): Promise<void> {
  const { stdout } = await git(handle, ['ls-files', '--others', '-z', '--', '.vask'])
  const own = nameUntilWhole('')
  const halves = stdout.split('\0').filter(path => NOT_WHOLE.test(path) && !path.endsWith(own))
  for (const path of halves) await rm(join(handle.dir, path), { force: true })
}

async function removeEmptyFiles(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) {
      await removeEmptyFiles(path)
    }
    // A git that is at work has an empty lock for a moment.
    else if (!entry.name.endsWith('.lock') && (await stat(path).catch(() => null))?.size === 0) {
      await rm(path, { force: true })
    }
  }
}

interface Written {
  at: bigint
  size: bigint
}

/** What git remembers of each file as it was when it last looked. */
async function writtenByGit(handle: CheckoutHandle): Promise<Map<string, Written>> {
  const { stdout } = await git(handle, ['ls-files', '--debug', '-z'])
  const entries = stdout.matchAll(/([^\0]+)\0\s+ctime:.*\n\s+mtime: (\d+):(\d+)\n[^\0]*?\s+size: (\d+).*\n/g)
  return new Map(
    [...entries].map(([, path = '', seconds = '', rest = '', size = '']) => [
      path,
      { at: BigInt(seconds) * 1_000_000_000n + BigInt(rest), size: BigInt(size) },
    ]),
  )
}
