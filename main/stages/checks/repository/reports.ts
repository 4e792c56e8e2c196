// The folder in the checkout for what the checks' tools write. Traces and screenshots may show secrets: nothing of it is ever
// committed, and no link of the repository leads its files elsewhere.

import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fail, ok, type Result } from '../../../core/result'
import { placeInside } from '../../../git'
import { REPORTS_DIR } from '../outcome'

/** Gives the folder's full path. */
export async function ensureReportsDir(root: string, display: string): Promise<Result<string>> {
  try {
    const folder = dirname(await placeInside({ dir: root, display }, `${REPORTS_DIR}/.gitignore`))
    await writeReportsFile(folder, '.gitignore', '*\n')
    return ok(folder)
  } catch (error) {
    return fail(
      'no_reports_folder',
      `Couldn’t make the folder for the checks’ reports: ${(error as Error).message}`,
    )
  }
}

/** The repository may bring another, or a link in its place, and its tests may have cleared the folder. */
export async function writeReportsFile(folder: string, name: string, text: string): Promise<void> {
  const path = join(folder, name)
  await rm(path, { recursive: true, force: true })
  await mkdir(folder, { recursive: true })
  await writeFile(path, text, { flag: 'wx' })
}
