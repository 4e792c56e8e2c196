// A disk whose power can be cut: afterwards, what no program has flushed is lost, as after a real power cut. It is a
// file with an ext4 file system in it. Only root on Linux can mount one, and not in every container.

import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

const run = (program, ...args) => execFileSync(program, args, { stdio: ['ignore', 'ignore', 'pipe'] })

/**
 * The file system writes the names of files down after a second (`commit=1`), and what is in them up to half a minute
 * later. In between, a file that nobody has flushed is there and empty: this is the moment that tests are about.
 */
const MOUNT_OPTIONS = ['-t', 'ext4', '-o', 'loop,commit=1']
const UNTIL_NAMES_ARE_WRITTEN_MS = 1500

/**
 * Null where this computer can't mount one: the test is left out then.
 * @returns {{ path: string, cut: () => Promise<void>, remove: () => void } | null}
 */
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
    run('mount', ...MOUNT_OPTIONS, image, path)
  } catch {
    remove()
    return null
  }

  return {
    path,
    /**
     * Cuts the power, and mounts the disk again as a restarted computer would. Programs that work on the disk have to
     * be ended before.
     */
    async cut() {
      await sleep(UNTIL_NAMES_ARE_WRITTEN_MS)
      // Unmounting writes everything down, so the image as it was before takes its place.
      const imageAtCut = `${image}.found`
      run('cp', '--sparse=always', image, imageAtCut)
      run('umount', path)
      run('mv', imageAtCut, image)
      run('mount', ...MOUNT_OPTIONS, image, path)
    },
    remove,
  }
}
