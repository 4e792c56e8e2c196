import type { CheckoutHandle } from './execute'

/** Whether the repository has a remote. Without one, nothing is to be fetched or pushed, and that is no failure. */
export const hasRemote = async ({ settings }: Pick<CheckoutHandle, 'settings'>): Promise<boolean> =>
  (await settings()).origin !== null
