import { type CheckoutHandle, git } from './git'
import { localRef } from './refs'

/** Null with a detached head. */
export async function currentBranch(handle: CheckoutHandle): Promise<string | null> {
  const { code, stdout } = await git(handle, ['symbolic-ref', '--quiet', 'HEAD'])
  const ref = stdout.trim()
  return code === 0 && ref.startsWith(localRef('')) ? ref.slice(localRef('').length) : null
}
