// The folder in the checkout for the reports of the checks' tools. Traces and screenshots may show secrets, so a .gitignore keeps the folder
// from being committed, and a symbolic link in the repository can't lead its files elsewhere.

import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fail, ok, type Result } from '../../../core/result'
import { placeInside } from '../../../git'
import { REPORTS_DIR } from '../outcome'

/** Makes the folder, and answers its full path. */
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

/** Replaces whatever has that name, since the repository may have a symbolic link there. The product's tests may have removed the folder. */
export async function writeReportsFile(folder: string, name: string, text: string): Promise<void> {
  const path = join(folder, name)
  await rm(path, { recursive: true, force: true })
  await mkdir(folder, { recursive: true })
  await writeFile(path, text, { flag: 'wx' })
}
