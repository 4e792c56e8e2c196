// Which folder on this computer holds the clone of which project.

import { existsSync, mkdirSync, readFileSync, realpathSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { tildify } from '../../core/process'
import { settingsFile } from '../../core/settings-file'
import type { Checkout } from '../checkout-types'

/** Paths by project id. */
const checkoutsFile = settingsFile<Record<string, string>>('checkouts.json')

/** Null as well when the folder is gone, or the user has made another repository there. */
export function findCheckout(projectId: string): Checkout | null {
  const known = checkoutsFile.read()
  const path = Object.hasOwn(known, projectId) ? known[projectId] : null
  return path && isOwn(path) ? checkoutIn(path) : null
}

/** Whichever way leads to a clone, it has one path: jobs wait there for each other, and a stage has the folder to itself. */
const checkoutIn = (path: string): Checkout => ({ path: realpathSync(path), display: tildify(path) })

export function rememberCheckout(projectId: string, path: string, address: string): Checkout {
  markAsOwn(path, path)
  markedFile.change({ [path]: true })
  checkoutsFile.change({ [projectId]: path })
  rememberAddress(projectId, address)
  return checkoutIn(path)
}

/** Those that still exist decide alone where their clone goes. */
export const forgetCheckout = (projectId: string): void => checkoutsFile.change({ [projectId]: undefined })

const isRepository = (folder: string) => existsSync(join(folder, '.git', 'HEAD'))

/** Says inside a clone that the application has made it, and where: a copy that somebody works in says the same. */
const markOf = (folder: string) => join(folder, '.git', 'plovin', 'own')

export function markAsOwn(folder: string, place: string): void {
  mkdirSync(dirname(markOf(folder)), { recursive: true })
  replaceFile(markOf(folder), place)
}

/**
 * Stages switch branches in a clone and commit all that lies there, so one that the user has made themselves is never taken, also where
 * ours was before.
 */
export function isOwn(folder: string): boolean {
  // Half of a clone is left where somebody's deletion was cut off.
  if (!isRepository(folder) || !existsSync(markOf(folder))) return false
  const place = readFileSync(markOf(folder), 'utf8')
  // Where nothing is left there, this one was moved.
  return !existsSync(join(place, '.git')) || realpathSync(place) === realpathSync(folder)
}

/** Folders whose clone has got its mark. One that lacks it there was made by somebody else since. */
const markedFile = settingsFile<Record<string, true>>('marked-checkouts.json')

/** Earlier versions put no mark into their clones. A disk may be away at the first start after them. */
export function markEarlierClones(): void {
  for (const path of new Set(Object.values(checkoutsFile.read()))) {
    if (!path || Object.hasOwn(markedFile.read(), path) || !existsSync(dirname(path))) continue
    try {
      if (isRepository(path) && !existsSync(markOf(path))) markAsOwn(path, path)
      markedFile.change({ [path]: true })
    } catch (error) {
      console.warn(`[plovin] ${path} can’t be marked as a clone of this application:`, error)
    }
  }
}

/** Projects may share a clone. */
export const isShared = (projectId: string, { path }: Checkout): boolean =>
  Object.keys(checkoutsFile.read()).some(id => id !== projectId && findCheckout(id)?.path === path)

/** What each project's clone was made for, or has followed to, by project id. */
const addressesFile = settingsFile<Record<string, string>>('checkout-addresses.json')

/** Null: an earlier version has made the clone, and written none down. */
export function knownAddress(projectId: string): string | null {
  const known = addressesFile.read()
  return Object.hasOwn(known, projectId) ? (known[projectId] ?? null) : null
}

export const rememberAddress = (projectId: string, address: string): void =>
  addressesFile.change({ [projectId]: address })

/** The clone is compared with it before it is used again: a new password alone changes the address, too. */
export const addressChanged = (projectId: string): void => rememberAddress(projectId, '')
