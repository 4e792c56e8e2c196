// Unpacks a new version into a folder beside the one that runs. The
// folder gets its right name only once the version is complete.

import { existsSync } from 'node:fs'
import { access, chmod, constants, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { flush } from '../../../common/node/flush.mjs'
import { run, which } from '../../core/process'
import { installFailed } from '../failures'
import type { InstallPlan } from '../releases'
import { unpackingFolder } from './layout'

const UNPACK_MS = 120_000
const FIRST_RUN_MS = 20_000
/**
 * The exit code with which unzip reports a full disk. Python has no such code, so its error text
 * is searched as well.
 */
const UNZIP_DISK_FULL = 50

/** Unpacks a verified installer into `root`, the folder of the installation. */
export async function unpack(
  root: string,
  { version, artifactPath, appBundleName }: InstallPlan,
): Promise<void> {
  const folder = unpackingFolder(root, version)
  // An earlier attempt at the same version may have been killed and have left files here.
  await rm(folder, { recursive: true, force: true })
  try {
    const { code, stderr } = await extract(artifactPath, folder)
    if (code === UNZIP_DISK_FULL || /No space left/.test(stderr)) {
      throw installFailed(`There isn’t enough room for ${version} in ${root}.`)
    }
    if (code !== 0) {
      throw installFailed(`Couldn’t unpack ${version}: ${stderr.trim() || 'the archive can’t be read'}`)
    }

    const unpacked = join(folder, appBundleName, version)
    const node = join(unpacked, 'node')
    for (const file of [node, join(unpacked, 'main', 'index.js')]) {
      if (!existsSync(file)) throw installFailed(`The archive of ${version} doesn’t hold that version.`)
    }
    // Python doesn't keep the right to run a file when it unpacks one.
    const programs = [node, join(unpacked, 'npm'), join(unpacked, 'npx')]
    // This has to come before the first run, which would otherwise fail for lack of permission.
    // npm and npx may be missing, and are then skipped.
    for (const program of programs.filter(existsSync)) await chmod(program, 0o755)
    // Finds out, while the old version is still untouched, whether this Node.js can run here at
    // all, for example with the libraries of this system.
    const firstRun = await run(node, ['--version'], { timeoutMs: FIRST_RUN_MS })
    if (firstRun.code !== 0) {
      throw installFailed(`${version} doesn’t run on this computer: ${firstRun.stderr.trim()}`)
    }

    // The content has to reach the disk before the rename. Otherwise a power cut could leave the
    // right name on incomplete files.
    await flush(unpacked)
    const versionFolder = join(root, version)
    // A folder that isn't empty can't be replaced by a rename.
    await rm(versionFolder, { recursive: true, force: true })
    await rename(unpacked, versionFolder)
  } finally {
    // After a success this removes the emptied outer folders, after a failure everything that was
    // unpacked.
    await rm(folder, { recursive: true, force: true })
  }
}

async function extract(archive: string, folder: string) {
  const options = { timeoutMs: UNPACK_MS }
  const unzip = await which('unzip', process.env)
  // Without -o, unzip would ask before it overwrites a file, and nobody is there to answer.
  if (unzip) return run(unzip, ['-q', '-o', archive, '-d', folder], options)
  const python = await which('python3', process.env)
  if (!python) throw installFailed('Unpacking an update needs unzip or python3, and neither is installed.')
  return run(python, ['-m', 'zipfile', '-e', archive, folder], options)
}

export const mayWrite = (folder: string): Promise<boolean> =>
  access(folder, constants.W_OK).then(
    () => true,
    () => false,
  )
