// How an installation on Linux lies on the disk. Each version has a folder of its own, which never changes:
//
//   plovin-arbenza   what the user starts: a script that runs the version named in `current`
//   settings.env     what a team shares, such as its server's addresses
//   current          "0.1.0"
//   0.1.0/           the application, its libraries, and the Node.js that runs it

import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../../common/node/replace-file'
import { compareVersions, isVersion } from '../versions'

const VERSIONS_KEPT = 3

const currentFile = (root: string) => join(root, 'current')

export const isInstallation = (root: string): boolean => existsSync(currentFile(root))

export function readCurrent(root: string): string | null {
  const version = readText(currentFile(root))?.trim()
  return isVersion(version) ? version : null
}

/** Nothing starts without it, so it is on the disk before anything counts on it. */
export const writeCurrent = (root: string, version: string): void =>
  replaceFile(currentFile(root), `${version}\n`)

/** Someone may still work with the version before; what a killed unpacking has left goes. */
export function removeOldVersions(root: string, current: string): void {
  const names = readdirSync(root)
  const versions = names.filter(name => isVersion(name) && statSync(join(root, name)).isDirectory())
  const old = versions
    .filter(version => version !== current)
    .sort((a, b) => compareVersions(b, a)!)
    .slice(VERSIONS_KEPT - 1)
  for (const name of [...old, ...names.filter(isUnpacking)]) {
    rmSync(join(root, name), { recursive: true, force: true })
  }
}

export const unpackingFolder = (root: string, version: string) => join(root, `.unpacking-${version}`)
const isUnpacking = (name: string) => name.startsWith('.unpacking-')

function readText(path: string): string | null {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return null
  }
}
