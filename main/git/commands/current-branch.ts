import { ask, type CheckoutHandle } from './git'
import { localRef } from './refs'

/** Null with a detached head. */
export async function currentBranch(handle: CheckoutHandle): Promise<string | null> {
  const ref = (await ask(handle, ['symbolic-ref', '--quiet', 'HEAD']))?.trim()
  return ref?.startsWith(localRef('')) ? ref.slice(localRef('').length) : null
}
