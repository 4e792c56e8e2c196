import { askGit, type CheckoutHandle } from './git'

/** The last commit that both have in their history. Null: they have none, or one of them doesn't exist. */
export const mergeBase = async (handle: CheckoutHandle, one: string, other: string): Promise<string | null> =>
  (await askGit(handle, ['merge-base', one, other], /not a valid|bad revision/i))?.trim() || null
