// In whose name the application commits.

import type { CheckoutHandle } from './git'

export const PRODUCT = 'Plovin Arbenza'
export const CONTACT_EMAIL = 'hello@plovin.invalid'

const NAME = ['-c', `user.name=${PRODUCT}`]
const EMAIL = ['-c', `user.email=${CONTACT_EMAIL}`]

export const PLOVIN_IDENTITY = [...NAME, ...EMAIL]

/**
 * Git options that name the committer. None when the user has told git their name and address. When only the name is missing, the
 * product's stands beside the user's address. Without an address, both are the product's.
 */
export async function identity(handle: CheckoutHandle): Promise<string[]> {
  const { values } = await handle.settings()
  const isSet = (name: string) => !!values.get(name)?.at(-1)?.trim()
  if (!isSet('user.email')) return PLOVIN_IDENTITY
  return isSet('user.name') ? [] : NAME
}
