// The package that the vask program comes in. It is in no registry: the application brings it.

import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { objectIn } from '../../../../common/json'

export const VASK_PACKAGE = '@plovin/vask'

let packageFolder: string | null = null

/** The folder of the package within the application. */
export function setVaskSource(folder: string): void {
  packageFolder = folder
}

export const vaskSource = (): string | null => packageFolder

/** The version that the application brings. */
export const newestVersion = async (): Promise<string | null> =>
  packageFolder ? versionIn(packageFolder) : null

/** Null when the program, given by its real path, doesn't lie in this package. */
export const cliVersionOf = (real: string): Promise<string | null> => versionIn(dirname(dirname(real)))

async function versionIn(folder: string): Promise<string | null> {
  const file = join(folder, 'package.json')
  const { name, version } = (objectIn(await readFile(file, 'utf8').catch(() => '')) ?? {}) as {
    name?: unknown
    version?: unknown
  }
  return name === VASK_PACKAGE && typeof version === 'string' ? version : null
}
