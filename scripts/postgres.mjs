// Finds an installed PostgreSQL server, whose tools Debian keeps out of PATH.

import { existsSync, readdirSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const DEBIAN_FOLDER = '/usr/lib/postgresql'

/** The folder with `initdb` and `postgres`, or null. The newest version goes first. */
export function findPostgres() {
  // Debian has a folder for each version, such as "17".
  const versions = existsSync(DEBIAN_FOLDER) ? readdirSync(DEBIAN_FOLDER) : []
  const newestFirst = versions.sort((one, other) => Number(other) - Number(one))
  const folders = [
    ...newestFirst.map(version => join(DEBIAN_FOLDER, version, 'bin')),
    ...(process.env.PATH ?? '').split(delimiter),
  ]
  const hasServer = folder =>
    folder && existsSync(join(folder, 'initdb')) && existsSync(join(folder, 'postgres'))
  return folders.find(hasServer) ?? null
}
