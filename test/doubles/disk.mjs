// A disk that can be cut off from its power: what nobody has flushed is lost. It is a file with an ext4 file system, which
// only root on Linux can mount, and not in every container.

import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

const run = (program, ...args) => execFileSync(program, args, { stdio: ['ignore', 'ignore', 'pipe'] })

/** The file system writes the names of files down after a second, and what is in them up to half a minute later. */
const MOUNT = ['-t', 'ext4', '-o', 'loop,commit=1']
const NAMES_MS = 1500

/** Null where there can be none.
 * @returns {{ path: string, cut: () => Promise<void>, remove: () => void } | null} */
export function makeDisk(megabytes = 200) {
  if (process.platform !== 'linux' || process.getuid() !== 0) return null
  const folder = mkdtempSync(join(tmpdir(), 'disk-'))
  const image = join(folder, 'image')
  const path = join(folder, 'disk')
  const remove = () => {
    try {
      run('umount', '--lazy', path)
    } catch {
      // The disk was never mounted.
    }
    rmSync(folder, { recursive: true, force: true })
  }
  try {
    writeFileSync(image, '')
    truncateSync(image, megabytes * 2 ** 20)
    mkdirSync(path)
    run('mkfs.ext4', '-q', '-F', image)
    run('mount', ...MOUNT, image, path)
  } catch {
    remove()
    return null
  }
  return {
    path,
    /** Whatever works on it has to be ended before. Afterwards it is there again, as after a start of the machine. */
    async cut() {
      await sleep(NAMES_MS)
      const found = `${image}.found`
      run('cp', '--sparse=always', image, found)
      run('umount', path)
      run('mv', found, image)
      run('mount', ...MOUNT, image, path)
    },
    remove,
  }
}
