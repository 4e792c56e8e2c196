import { changedFiles } from './changed-files'
import type { CheckoutHandle } from './git'

export const isDirty = async (handle: CheckoutHandle, paths?: readonly string[]): Promise<boolean> =>
  (await changedFiles(handle, paths)).length > 0
