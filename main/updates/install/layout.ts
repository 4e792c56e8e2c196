// The files of an installation on Linux. Each version has a folder of its own, which never changes:
//
//   plovin-arbenza   what the user starts: a script that runs the version named in `current`
//   settings.env     what a team shares, such as its server's addresses
//   current          "0.1.0"
//   before           the version that the last update has left, to which the user can go back
//   0.1.0/           the application, its libraries, and the Node.js that runs it, with its npm

import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { compareVersions, isVersion } from '../versions'

const VERSIONS_KEPT = 3

const currentVersionFile = (root: string) => join(root, 'current')
const previousVersionFile = (root: string) => join(root, 'before')

export const isInstallation = (root: string): boolean => existsSync(currentVersionFile(root))

export const readCurrentVersion = (root: string): string | null => readVersion(currentVersionFile(root))

/** Without this file the application doesn't start, so it is flushed to the disk at once. */
export const writeCurrentVersion = (root: string, version: string): void =>
  replaceFile(currentVersionFile(root), `${version}\n`)

/** The version to which the user can go back. Null when there is none, or its folder is gone. */
export function readPreviousVersion(root: string): string | null {
  const version = readVersion(previousVersionFile(root))
  return version && version !== readCurrentVersion(root) && existsSync(join(root, version)) ? version : null
}

export const writePreviousVersion = (root: string, version: string): void =>
  replaceFile(previousVersionFile(root), `${version}\n`)

/**
 * Removes a version that didn't start. Otherwise it would count
 * among the few that are kept, in place of one that works.
 */
export function removeFailedVersion(root: string, version: string): void {
  if (version === readCurrentVersion(root)) return
  rmSync(join(root, version), { recursive: true, force: true })
}

/**
 * Removes all but the newest versions, and what is left of an unpacking
 * that was killed. Other users may still run a previous version.
 */
export function removeOldVersions(root: string, current: string): void {
  const names = readdirSync(root)
  const versions = names.filter(name => isVersion(name) && statSync(join(root, name)).isDirectory())
  const neededVersions = [current, readPreviousVersion(root)].filter(version => version !== null)
  const oldVersions = versions
    .filter(version => !neededVersions.includes(version))
    .sort((one, other) => compareVersions(other, one)!)
    .slice(VERSIONS_KEPT - neededVersions.length)
  for (const name of [...oldVersions, ...names.filter(isUnpacking)]) {
    rmSync(join(root, name), { recursive: true, force: true })
  }
}

export const unpackingFolder = (root: string, version: string) => join(root, `.unpacking-${version}`)
const isUnpacking = (name: string) => name.startsWith('.unpacking-')

function readVersion(path: string): string | null {
  const version = readText(path)?.trim()
  return isVersion(version) ? version : null
}

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return null
  }
}
