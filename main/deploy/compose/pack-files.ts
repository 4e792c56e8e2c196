// Packs the files of a repository that services on a host mount.

import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type Env, OS } from '../../core/platform'
import { run, which } from '../../core/process'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { tail } from '../steps/text'
import { ComposeError } from './model'

const MAX_UPLOAD_BYTES = 25_000_000
const PACK_MS = 120_000

interface PackedFiles {
  /** A tar archive, packed with gzip. */
  base64: string
  bytes: number
}

/** `paths` are in the repository; an empty one stands for all of it. */
export const packFiles = (repo: string, paths: Iterable<string>, env: Env): Promise<PackedFiles> =>
  inTemporaryFolder('files', async folder => {
    const archive = join(folder, 'files.tgz')
    const tar = (await which('tar', env)) ?? 'tar'
    const options = OS.family === 'mac' ? ['--no-xattrs', '--no-mac-metadata'] : []
    const names = [...paths].map(path => (path ? `./${path}` : '.'))
    const args = ['-czf', archive, ...options, '--exclude=./.git', '-C', repo, ...names]
    const packed = await run(tar, args, {
      // Without this variable, the tar of macOS adds files of its own.
      env: { ...env, COPYFILE_DISABLE: '1' },
      timeoutMs: PACK_MS,
      windowsHide: true,
    })

    if (packed.code !== 0) {
      const why = tail(packed.stderr, 1) || packed.spawnError || `exit ${packed.code}`
      throw new ComposeError(`Couldn’t pack the repository files the services mount: ${why}`)
    }
    const { size } = await stat(archive)
    if (size > MAX_UPLOAD_BYTES) {
      throw new ComposeError(
        `The repository files the services mount are ${Math.round(size / 1e6)} MB compressed (25 MB at most).`,
        ['A service mounts a large folder of the repository: mount only the files it needs.'],
      )
    }
    return { base64: await readFile(archive, 'base64'), bytes: size }
  })
