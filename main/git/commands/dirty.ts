import { changedFiles } from './changed-files'
import type { CheckoutHandle } from './git'

/** Whether the checkout has changes that aren't committed, at these paths or anywhere. */
export const dirty = async (handle: CheckoutHandle, paths?: readonly string[]): Promise<boolean> =>
  (await changedFiles(handle, paths)).length > 0
