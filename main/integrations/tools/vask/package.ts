// The package that the vask program comes in.

import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { objectIn } from '../../programs/output'

export const VASK_PACKAGE = '@plovin/vask'

/** Null when the program, given by its real path, doesn't lie in this package. */
export async function cliVersionOf(real: string): Promise<string | null> {
  const file = join(dirname(dirname(real)), 'package.json')
  const { name, version } = (objectIn(await readFile(file, 'utf8').catch(() => '')) ?? {}) as {
    name?: unknown
    version?: unknown
  }
  return name === VASK_PACKAGE && typeof version === 'string' ? version : null
}
