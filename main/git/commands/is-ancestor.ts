import { ask, type CheckoutHandle } from './git'

/** Whether `b` has everything that `a` has. */
export const isAncestor = async (handle: CheckoutHandle, a: string, b: string): Promise<boolean> =>
  (await ask(handle, ['merge-base', '--is-ancestor', a, b], /not a valid (?:object|commit) name/i)) !== null
