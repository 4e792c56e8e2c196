/*
 * Any answer of `sha` other than null counts as yes.
 */
import type { CheckoutHandle } from './git'
import { sha } from './sha'

export const hasRef = async (handle: CheckoutHandle, ref: string): Promise<boolean> =>
  (await sha(handle, ref)) !== null
