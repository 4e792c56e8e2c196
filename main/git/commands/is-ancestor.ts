import { type CheckoutHandle, git } from './git'

/** Whether `b` has everything that `a` has. */
export const isAncestor = async (handle: CheckoutHandle, a: string, b: string): Promise<boolean> =>
  (await git(handle, ['merge-base', '--is-ancestor', a, b])).code === 0
