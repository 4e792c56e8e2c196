// How an installation on Linux lies on the disk. Each version has a folder of its own, which never changes:
//
//   plovin-arbenza   what the user starts: a script that runs the version named in `current`
//   settings.env     what a team shares, such as its server's addresses
//   current          "0.1.0"
//   before           the version that the last update has left, to which the user can go back
//   0.1.0/           the application, its libraries, and the Node.js that runs it

import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { compareVersions, isVersion } from '../versions'

const VERSIONS_KEPT = 3

const currentFile = (root: string) => join(root, 'current')
const beforeFile = (root: string) => join(root, 'before')

export const isInstallation = (root: string): boolean => existsSync(currentFile(root))

export const readCurrent = (root: string): string | null => readVersion(currentFile(root))

/** Nothing starts without it, so it is on the disk before anything counts on it. */
export const writeCurrent = (root: string, version: string): void =>
  replaceFile(currentFile(root), `${version}\n`)

/** Null when it isn't there any more. */
export function readBefore(root: string): string | null {
  const version = readVersion(beforeFile(root))
  return version && version !== readCurrent(root) && existsSync(join(root, version)) ? version : null
}

export const writeBefore = (root: string, version: string): void =>
  replaceFile(beforeFile(root), `${version}\n`)

/** A version that has shown that it doesn't work would take the place of one that does. */
export function removeFailed(root: string, version: string): void {
  if (version === readCurrent(root)) return
  rmSync(join(root, version), { recursive: true, force: true })
}

/** Someone may still work with the version before; what a killed unpacking has left goes. */
export function removeOldVersions(root: string, current: string): void {
  const names = readdirSync(root)
  const versions = names.filter(name => isVersion(name) && statSync(join(root, name)).isDirectory())
  const kept = [current, readBefore(root)].filter(version => version !== null)
  const old = versions
    .filter(version => !kept.includes(version))
    .sort((a, b) => compareVersions(b, a)!)
    .slice(VERSIONS_KEPT - kept.length)
  for (const name of [...old, ...names.filter(isUnpacking)]) {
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
