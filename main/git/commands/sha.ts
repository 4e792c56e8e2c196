import { ask, type CheckoutHandle } from './git'

/** The commit that a revision stands for; null when there is none. */
export const sha = async (handle: CheckoutHandle, revision: string): Promise<string | null> =>
  (await ask(handle, ['rev-parse', '--verify', '--quiet', `${revision}^{commit}`]))?.trim() || null
