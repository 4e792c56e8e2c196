// Lets a project keep its clone when the address of its repository is corrected, since the clone may have commits that
// nobody has pushed yet. When the new address leads to another repository, the clone stays as it is, and the project
// gets another one.

import { type Env, OS } from '../../core/platform'
import { lockedGit } from '../checkout/queue'
import type { Checkout } from '../checkout-types'
import { FETCH_TIMEOUT_MS, fetch } from '../commands/fetch'
import { type CheckoutHandle, git, must } from '../commands/git'
import { GitError } from '../commands/git-error'
import { why } from '../commands/why'
import { sameRemote } from './addresses'
import { isShared, rememberAddress } from './checkouts'
import { remoteEnv, remoteSettings } from './remote-env'

interface MovedRepository {
  projectId: string
  checkout: Checkout
  /** The new address, as the project has it. */
  address: string
  /** The same address in the form that git gets. */
  url: string
  env: Env
  /** How long the new address may take to answer. */
  timeoutMs?: number
}

/**
 * Has the clone use the new address. False when that is another repository, or when another project uses the clone with the old
 * one. Throws when it can't be reached.
 */
export async function followAddress(moved: MovedRepository): Promise<boolean> {
  const { projectId, checkout, address, url, env, timeoutMs = FETCH_TIMEOUT_MS } = moved
  const follows = await lockedGit(
    checkout,
    async handle => {
      const atNewAddress: CheckoutHandle = {
        ...handle,
        env: await remoteEnv(url, handle.env),
        remote: await remoteSettings(url),
      }
      if (!(await hasSameHistory(atNewAddress, url, timeoutMs))) return false

      const { origin } = await handle.settings()
      const isOtherPlace = !origin || !sameRemote(origin, url)
      // Another project may still use the old address with this clone.
      if (isOtherPlace && isShared(projectId, checkout)) return false
      await must(handle, ['remote', origin ? 'set-url' : 'add', 'origin', url])
      // Else commits that only the old place has would count as pushed.
      const reason = await fetch(atNewAddress, timeoutMs)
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

/** Whether the repository there shares commits with the clone. An empty one counts as well. */
async function hasSameHistory(handle: CheckoutHandle, url: string, timeoutMs: number): Promise<boolean> {
  const args = ['fetch', '--quiet', '--no-tags', '--no-recurse-submodules', '--', url, 'HEAD']
  const fetched = await git(handle, args, { timeoutMs })
  if (fetched.code !== 0) {
    if (/couldn't find remote ref HEAD/i.test(fetched.stderr)) return true
    throw unreachable(why(fetched))
  }
  return (await git(handle, ['merge-base', 'HEAD', 'FETCH_HEAD'])).code === 0
}
