// Lists a folder of a checkout, as a tree of up to three levels.

import type { Dirent } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { SupportArgs, SupportCall, TextBlock } from '../tool'
import { bad, checkAborted, givenArgs } from '../tools/arguments'
import { jsonBlocks } from '../tools/results'
import { confine } from './confine'
import { blockedReason } from './never-shared'
import { rootOf } from './root'

/**
 * Holds for the whole tree, not for each folder.
 */
const MAX_ENTRIES = 1000
/**
 * These folders are listed but not entered, whatever the depth. Only children are compared with
 * these names, not the folder that the walk starts from.
 */
const NO_DESCENT = ['node_modules', '.git']

interface ListingEntry {
  path: string
  type: 'file' | 'dir' | 'symlink' | 'other'
  blocked?: true
  bytes?: number
  /** Set for a folder whose contents aren't listed. */
  notExpanded?: true
}

export async function listDir(args: SupportArgs, call: SupportCall): Promise<TextBlock[]> {
  const { root, display } = await rootOf(args, call)
  const { depth = 1, path } = givenArgs<{ depth?: number; path?: string }>(args)
  const { abs, rel } = await confine(root, path)
  const shownPath = rel || '.'
  if (!(await lstat(abs)).isDirectory()) throw bad(`${shownPath} is a file: use code_read_file.`)

  const entries: ListingEntry[] = []

  /** Adds the folder's contents to the list. False when the list is full. */
  async function walk(folder: string, parentPath: string, level: number): Promise<boolean> {
    checkAborted(call.signal)
    // A folder that can't be read counts as empty, so that the rest of the tree is still listed.
    const children = await readdir(folder, { withFileTypes: true }).catch(() => [])
    for (const child of children.sort((a, b) => a.name.localeCompare(b.name))) {
      // Checked before a child is added, so a tree of exactly 1000 entries counts as whole, and
      // only a further child makes it truncated.
      if (entries.length === MAX_ENTRIES) return false
      const place = join(folder, child.name)
      const entry = await describe(child, place, parentPath ? `${parentPath}/${child.name}` : child.name)
      entries.push(entry)
      // A link has the type symlink even if it leads to a folder, so the walk never follows it out
      // of the checkout.
      if (entry.type !== 'dir' || entry.blocked) continue
      // Levels start at 1: with depth 1, each subfolder is named and marked, and with depth 2 its
      // children are listed too. The entry is already in the list, but it is the same object, so
      // the mark still shows.
      if (level === depth || NO_DESCENT.includes(child.name.toLowerCase())) entry.notExpanded = true
      else if (!(await walk(place, entry.path, level + 1))) return false
    }
    return true
  }
  const isWhole = await walk(abs, rel, 1)
  return jsonBlocks(
    { checkout: display, path: shownPath, depth, entries, truncated: !isWhole },
    'list a subfolder or a smaller depth',
  )
}

/**
 * Takes the path from the checkout's root, not just the name, because blockedReason also looks at
 * the folders above. A file that vanishes before its size is read is listed without bytes.
 */
async function describe(entry: Dirent, place: string, path: string): Promise<ListingEntry> {
  const type = typeOf(entry)
  if (blockedReason(path)) return { path, type, blocked: true }
  const bytes = type === 'file' ? (await lstat(place).catch(() => null))?.size : undefined
  return bytes === undefined ? { path, type } : { path, type, bytes }
}

function typeOf(entry: Dirent): ListingEntry['type'] {
  if (entry.isSymbolicLink()) return 'symlink'
  if (entry.isDirectory()) return 'dir'
  return entry.isFile() ? 'file' : 'other'
}
