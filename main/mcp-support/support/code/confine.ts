// Checks the paths that support asks for. They must stay within the checkout, also when links are followed, and must not lead to a
// file that is never shared.

import { realpath } from 'node:fs/promises'
import { isAbsolute, join, posix, relative, sep, win32 } from 'node:path'
import { OS } from '../../../core/platform'
import { SupportToolError } from '../tool'
import { bad } from '../tools/arguments'
import { blockedReason, EXCLUDE_PATHSPECS } from './never-shared'
import { isWithin } from './root'

const LONGEST_PATH = 1000

export interface ConfinedPath {
  /** The absolute path, with all links followed. */
  abs: string
  /** The path from the checkout's root, with "/" between folders. Empty for the root itself. */
  rel: string
}

const outside = (message: string) => new SupportToolError('outside_checkout', message)

const blocked = (path: string, reason: string) =>
  new SupportToolError('blocked_path', `${path} is never shared (${reason}).`)

/** Checks a relative path and takes "." and ".." out of it. Empty for the checkout's root. Throws when it leaves the checkout. */
export function cleanRelative(input: unknown, windows = OS.family === 'windows'): string {
  if (input === undefined || input === null || input === '') return ''
  if (typeof input !== 'string') throw bad('path must be a string.')
  if (input.length > LONGEST_PATH) throw bad('path is too long.')
  if (input.includes('\0')) throw bad('path can’t contain NUL.')
  const path = windows ? input.replaceAll('\\', '/') : input
  // Absolute paths are refused in the form of every system, whichever this computer has.
  if (posix.isAbsolute(path) || win32.isAbsolute(path) || /^[a-z]:/i.test(path) || isAbsolute(path)) {
    throw outside('Use a path relative to the checkout.')
  }
  if (windows && path.includes(':')) throw bad('path can’t contain “:” on Windows.')
  const normal = posix.normalize(path).replace(/\/+$/, '')
  if (normal === '..' || normal.startsWith('../')) throw outside('That path leaves the checkout.')
  return normal === '.' ? '' : normal
}

/** Whether a path from git's output is within the checkout. Somebody may have written any path into the repository's index. */
export function isInside(path: string): boolean {
  try {
    return cleanRelative(path) === path
  } catch {
    return false
  }
}

/** Checks the path of a file or folder that has to exist. */
export async function confine(root: string, input: unknown): Promise<ConfinedPath> {
  const relativePath = cleanRelative(input)
  const shownPath = relativePath || '.'
  const path = join(root, relativePath)
  if (!isWithin(root, path)) throw outside('That path leaves the checkout.')

  // A harmless name can be a link to a blocked file, so both are checked.
  const reason = blockedReason(relativePath)
  if (reason) throw blocked(shownPath, reason)
  const abs = await realpath(path).catch(error => {
    throw unreachable(shownPath, (error as NodeJS.ErrnoException).code)
  })
  if (!isWithin(root, abs)) throw outside(`${shownPath} points outside the checkout.`)
  const rel = relOf(root, abs)
  const realReason = blockedReason(rel)
  if (realReason) throw blocked(shownPath, realReason)
  return { abs, rel }
}

function unreachable(path: string, code?: string): SupportToolError {
  if (code === 'ELOOP') return outside(`${path} is a symlink loop.`)
  const isGone = code === 'ENOENT' || code === 'ENOTDIR'
  return new SupportToolError('not_found', `${path} ${isGone ? 'isn’t in the checkout' : 'can’t be read'}.`)
}

const relOf = (root: string, abs: string): string => relative(root, abs).split(sep).join('/')

/** Checks a path for git, which also finds files that only exist in its index or commits. Undefined stands for the whole checkout. */
export function gitPathOf(input: unknown): string | undefined {
  const path = cleanRelative(input)
  const reason = blockedReason(path)
  if (reason) throw blocked(path, reason)
  return path || undefined
}

/** Makes git take the path as it is, from the top of the checkout, even if it has a "*" in it. */
export const literal = (path: string): string => `:(top,literal)${path}`

export const pathspecs = (path?: string): string[] => [path ? literal(path) : ':(top)', ...EXCLUDE_PATHSPECS]
