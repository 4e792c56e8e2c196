// What is written down of an update until the new version has shown that it works. It lies with the user's data, which is
// what may have to come back: an installation can have other users, and the data can be opened by another installation.

import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { isVersion } from '../versions'

interface Unfinished {
  /** The folder of the installation. */
  root: string
  from: string
  to: string
  startedAt: string
  /** The process that changes from the one version to the other. */
  switcher?: number
}

export const unfinishedFile = (userData: string) => join(userData, 'update.json')

export function readUnfinished(userData: string): Unfinished | null {
  try {
    const value = JSON.parse(readFileSync(unfinishedFile(userData), 'utf8'))
    return isVersion(value?.from) && isVersion(value.to) ? value : null
  } catch {
    return null
  }
}

export const writeUnfinished = (userData: string, update: Unfinished): void =>
  replaceFile(unfinishedFile(userData), `${JSON.stringify(update, null, 2)}\n`, { mode: 0o600 })

export const forgetUnfinished = (userData: string): void => rmSync(unfinishedFile(userData), { force: true })
