// Puts a new clone in the place of one that is damaged. Everything that was there stays beside it: nobody has pushed the
// user's own changes and keys.

import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { move } from '../../../common/node/move.mjs'
import type { Env } from '../../core/platform'
import { run, which } from '../../core/process'
import { safeEnv } from '../checkout/open'
import type { Checkout } from '../checkout-types'
import { GitError } from '../commands/git-error'
import { githubRepo } from './addresses'
import { clone } from './clone'

const CHECK_TIMEOUT_MS = 600_000

/** Does nothing when git finds all that it needs. */
export async function cloneAnew({ path, display }: Checkout, env: Env): Promise<void> {
  const bin = await which('git', env)
  if (!bin) return
  const askIn = (folder: string, ...args: string[]) =>
    run(bin, ['-C', folder, ...args], {
      env: safeEnv(env, folder),
      timeoutMs: CHECK_TIMEOUT_MS,
      windowsHide: true,
    })
  const ask = (...args: string[]) => askIn(path, ...args)
  if ((await ask('fsck', '--connectivity-only', '--no-dangling', '--no-progress')).code === 0) return
  const url = (await ask('config', 'remote.origin.url')).stdout.trim()
  if (!url) throw new GitError(`${display} is damaged, and doesn’t say anymore what it is a clone of.`)
  const head = await readFile(join(path, '.git', 'HEAD'), 'utf8').catch(() => '')
  const branch = /^ref: refs\/heads\/(.+)/.exec(head)?.[1]
  let kept = `${path}-damaged`
  for (let number = 2; existsSync(kept); number++) kept = `${path}-damaged-${number}`
  await move(path, kept)
  const failure = await clone(path, { bin, env, url, github: githubRepo(url) })
  if (!failure) {
    // What nobody has pushed comes along, as far as git still finds all of it.
    const { stdout } = await askIn(kept, 'for-each-ref', '--format=%(refname)', 'refs/heads')
    for (const ref of stdout.split('\n').filter(Boolean)) {
      if ((await ask('fetch', '--quiet', '--no-tags', kept, `${ref}:${ref}`)).code !== 0) {
        await ask('pull', '--quiet', '--ff-only', '--no-tags', kept, ref)
      }
    }
    if (branch) await ask('switch', '--quiet', branch)
    return console.warn(`[plovin] ${path} was damaged and is cloned anew. It stays as ${kept}.`)
  }
  await move(kept, path)
  throw new GitError(`${display} is damaged. ${failure.message}`)
}
