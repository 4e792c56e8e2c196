// Notes an update on the disk until the new version has shown that it works. The note lies with the user's data and
// not in the installation, since it is the data that may have to be restored, and both can have several of the other.

import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { isVersion } from '../versions'

interface UnfinishedUpdate {
  /** The folder of the installation. */
  root: string
  /** The version that ran before. */
  from: string
  /** The new version, or an older one to which the user goes back. */
  to: string
  startedAt: string
  /** The id of the process that ends the one version and starts the other: switch.mjs. */
  switcher?: number
}

export const unfinishedFile = (userData: string) => join(userData, 'update.json')

export function readUnfinished(userData: string): UnfinishedUpdate | null {
  try {
    const value = JSON.parse(readFileSync(unfinishedFile(userData), 'utf8'))
    return isVersion(value?.from) && isVersion(value.to) ? value : null
  } catch {
    return null
  }
}

export const writeUnfinished = (userData: string, update: UnfinishedUpdate): void =>
  replaceFile(unfinishedFile(userData), `${JSON.stringify(update, null, 2)}\n`, { mode: 0o600 })

export const forgetUnfinished = (userData: string): void => rmSync(unfinishedFile(userData), { force: true })
