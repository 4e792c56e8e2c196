import { type CheckoutHandle, git } from './git'
import { hasRef } from './has-ref'
import { remoteRef } from './refs'

/** What the remote calls its default branch; null when it doesn't say, or names one that is gone. */
export async function defaultBranch(handle: CheckoutHandle): Promise<string | null> {
  const { code, stdout } = await git(handle, ['symbolic-ref', '--quiet', remoteRef('HEAD')])
  const ref = stdout.trim()
  return code === 0 && (await hasRef(handle, ref)) ? ref.slice(remoteRef('').length) : null
}
