// Replaces a damaged clone by a new one. The old folder stays beside it, since it may have changes and keys of the user
// that are nowhere else.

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

/** Does nothing when `git fsck` finds no damage. Throws when no new clone can be made. The damaged one then stays in its place. */
export async function cloneAnew({ path, display }: Checkout, env: Env): Promise<void> {
  const bin = await which('git', env)
  if (!bin) return
  const askGitIn = (folder: string, ...args: string[]) =>
    run(bin, ['-C', folder, ...args], {
      env: safeEnv(env, folder),
      timeoutMs: CHECK_TIMEOUT_MS,
      windowsHide: true,
    })
  const askGit = (...args: string[]) => askGitIn(path, ...args)
  if ((await askGit('fsck', '--connectivity-only', '--no-dangling', '--no-progress')).code === 0) return

  const url = (await askGit('config', 'remote.origin.url')).stdout.trim()
  if (!url) throw new GitError(`${display} is damaged, and doesn’t say anymore what it is a clone of.`)
  const head = await readFile(join(path, '.git', 'HEAD'), 'utf8').catch(() => '')
  const branch = /^ref: refs\/heads\/(.+)/.exec(head)?.[1]

  let damagedFolder = `${path}-damaged`
  for (let number = 2; existsSync(damagedFolder); number++) damagedFolder = `${path}-damaged-${number}`
  await move(path, damagedFolder)
  const failure = await clone(path, { bin, env, url, github: githubRepo(url) })
  if (failure) {
    await move(damagedFolder, path)
    throw new GitError(`${display} is damaged. ${failure.message}`)
  }

  // Commits that nobody has pushed are copied, as far as git still finds them.
  const { stdout } = await askGitIn(damagedFolder, 'for-each-ref', '--format=%(refname)', 'refs/heads')
  for (const ref of stdout.split('\n').filter(Boolean)) {
    if ((await askGit('fetch', '--quiet', '--no-tags', damagedFolder, `${ref}:${ref}`)).code !== 0) {
      // Git doesn't fetch into the branch that is checked out.
      await askGit('pull', '--quiet', '--ff-only', '--no-tags', damagedFolder, ref)
    }
  }
  if (branch) await askGit('switch', '--quiet', branch)
  console.warn(`[plovin] ${path} was damaged and is cloned anew. It stays as ${damagedFolder}.`)
}
