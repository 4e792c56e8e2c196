import { ask, type CheckoutHandle } from './git'

export const hasRef = async (handle: CheckoutHandle, ref: string): Promise<boolean> =>
  (await ask(handle, ['show-ref', '--verify', '--quiet', ref])) !== null
