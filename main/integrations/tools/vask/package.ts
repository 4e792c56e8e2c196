// The npm package of the `vask` program. It isn't in any registry, because the application brings it along.

import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { objectIn } from '../../../../common/json'

export const VASK_PACKAGE = '@plovin/vask'

let packageFolder: string | null = null

/** To call at the start, with the folder of the package within the application. */
export function setVaskSource(folder: string): void {
  packageFolder = folder
}

export const vaskSource = (): string | null => packageFolder

/** The version that the application brings. */
export const newestVersion = async (): Promise<string | null> =>
  packageFolder ? versionIn(packageFolder) : null

/** The version of an installed `vask` program, by its real path. Null when it doesn't come from this package. */
export const cliVersionOf = (real: string): Promise<string | null> => versionIn(dirname(dirname(real)))

async function versionIn(folder: string): Promise<string | null> {
  const file = join(folder, 'package.json')
  const { name, version } = (objectIn(await readFile(file, 'utf8').catch(() => '')) ?? {}) as {
    name?: unknown
    version?: unknown
  }
  return name === VASK_PACKAGE && typeof version === 'string' ? version : null
}
