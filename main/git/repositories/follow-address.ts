// Takes a project's clone along when the address of its repository is corrected: the work in it that nobody has pushed yet
// belongs to the same history. A clone of something else stays where it is, and the project gets another one.

import { type Env, OS } from '../../core/platform'
import { lockedGit } from '../checkout/queue'
import type { Checkout } from '../checkout-types'
import { FETCH_TIMEOUT_MS, fetch } from '../commands/fetch'
import { type CheckoutHandle, git, gitOrThrow } from '../commands/git'
import { GitError } from '../commands/git-error'
import { whyFailed } from '../commands/why'
import { sameRemote } from './addresses'
import { isShared, rememberAddress } from './checkouts'
import { remoteEnv, remoteSettings } from './remote-env'

interface Moved {
  projectId: string
  checkout: Checkout
  /** As the project has it. */
  address: string
  /** As git is given it. */
  url: string
  env: Env
  /** How long the new address may take. */
  timeoutMs?: number
}

/** Whether the clone is one of what is there. Throws when nothing can be reached. */
export async function followAddress(moved: Moved): Promise<boolean> {
  const { projectId, checkout, address, url, env, timeoutMs = FETCH_TIMEOUT_MS } = moved
  const follows = await lockedGit(
    checkout,
    async handle => {
      const there: CheckoutHandle = {
        ...handle,
        env: await remoteEnv(url, handle.env),
        remote: await remoteSettings(url),
      }
      if (!(await hasSameHistory(there, url, timeoutMs))) return false
      const { origin } = await handle.settings()
      const isElsewhere = !origin || !sameRemote(origin, url)
      if (isElsewhere && isShared(projectId, checkout)) return false
      await gitOrThrow(handle, ['remote', origin ? 'set-url' : 'add', 'origin', url])
      // What only the old place has would count as pushed.
      const reason = await fetch(there, timeoutMs)
      if (reason) throw unreachable(reason)
      return true
    },
    { env },
  )
  if (follows) rememberAddress(projectId, address)
  return follows
}

const unreachable = (reason: string) =>
  new GitError(`${OS.thisDevice} can’t reach the repository at its new address: ${reason}`)

/** So has one with nothing in it yet. */
async function hasSameHistory(there: CheckoutHandle, url: string, timeoutMs: number): Promise<boolean> {
  const args = ['fetch', '--quiet', '--no-tags', '--no-recurse-submodules', '--', url, 'HEAD']
  const fetched = await git(there, args, { timeoutMs })
  if (fetched.code !== 0) {
    if (/couldn't find remote ref HEAD/i.test(fetched.stderr)) return true
    throw unreachable(whyFailed(fetched))
  }
  return (await git(there, ['merge-base', 'HEAD', 'FETCH_HEAD'])).code === 0
}
