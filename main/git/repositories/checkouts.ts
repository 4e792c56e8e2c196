// Remembers which folder on this computer has the clone of which project, and which clones the application has made itself.

import { existsSync, mkdirSync, readFileSync, realpathSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { tildify } from '../../core/process'
import { settingsFile } from '../../core/settings-file'
import type { Checkout } from '../checkout-types'

/** Paths by project id. */
const checkoutsFile = settingsFile<Record<string, string>>('checkouts.json')

/** The project's clone. Null: it has none, its folder is gone, or the user has made another repository there. */
export function findCheckout(projectId: string): Checkout | null {
  const paths = checkoutsFile.read()
  const path = Object.hasOwn(paths, projectId) ? paths[projectId] : null
  return path && isOwn(path) ? checkoutIn(path) : null
}

/** With links resolved, so that a clone always has the same path: the queue of its git jobs goes by that. */
const checkoutIn = (path: string): Checkout => ({ path: realpathSync(path), display: tildify(path) })

export function rememberCheckout(projectId: string, path: string, address: string): Checkout {
  markAsOwn(path, path)
  rememberAddress(projectId, address)
  checkoutsFile.change({ [projectId]: path })
  return checkoutIn(path)
}

/** Called for a deleted project. */
export const forgetCheckout = (projectId: string): void => checkoutsFile.change({ [projectId]: undefined })

const isRepository = (folder: string) => existsSync(join(folder, '.git', 'HEAD'))

/**
 * A file inside a clone that marks it as made by the application, and names its folder. A copy that somebody has made
 * of the clone names the same folder, and so can be told from it.
 */
const markFile = (folder: string) => join(folder, '.git', 'plovin', 'own')

/** Marks a clone. `place` is the folder where it will be: `folder` may still have another name. */
export function markAsOwn(folder: string, place: string): void {
  mkdirSync(dirname(markFile(folder)), { recursive: true })
  replaceFile(markFile(folder), place)
}

/**
 * Whether the application has made this clone. Stages switch branches there and commit all that is in the folder, so
 * they must never use a clone that the user has made.
 */
export function isOwn(folder: string): boolean {
  // A deletion that was interrupted leaves half of a clone.
  if (!isRepository(folder) || !existsSync(markFile(folder))) return false
  const place = readFileSync(markFile(folder), 'utf8')
  // The mark names another folder: when nothing is there, the clone was moved, else this is a copy.
  return !existsSync(join(place, '.git')) || realpathSync(place) === realpathSync(folder)
}

/** Whether another project has the same clone. */
export const isShared = (projectId: string, { path }: Checkout): boolean =>
  Object.keys(checkoutsFile.read()).some(id => id !== projectId && findCheckout(id)?.path === path)

/** The address of the repository that each project's clone belongs to, by project id. */
const addressesFile = settingsFile<Record<string, string>>('checkout-addresses.json')

/** That address. Empty: see `forgetAddress`. */
export const knownAddress = (projectId: string): string => addressesFile.read()[projectId] ?? ''

export const rememberAddress = (projectId: string, address: string): void =>
  addressesFile.change({ [projectId]: address })

/** Called when the project's address was edited. Before the clone is used again, it is compared with the new one. */
export const forgetAddress = (projectId: string): void => rememberAddress(projectId, '')
