// In whose name the application commits.

import type { CheckoutHandle } from './git'

export const PRODUCT = 'Plovin Arbenza'
export const CONTACT_EMAIL = 'hello@plovin.invalid'

const NAME = ['-c', `user.name=${PRODUCT}`]
const EMAIL = ['-c', `user.email=${CONTACT_EMAIL}`]

export const PLOVIN_IDENTITY = [...NAME, ...EMAIL]

/** Options before the subcommand: none when the repository's own user is known, else the product's identity. */
export async function identity(handle: CheckoutHandle): Promise<string[]> {
  const { values } = await handle.settings()
  const isKnown = (name: string) => !!values.get(name)?.at(-1)?.trim()
  if (!isKnown('user.email')) return PLOVIN_IDENTITY
  return isKnown('user.name') ? [] : NAME
}
