import { type CheckoutHandle, git } from './git'

export const hasRef = async (handle: CheckoutHandle, ref: string): Promise<boolean> =>
  (await git(handle, ['show-ref', '--verify', '--quiet', ref])).code === 0
