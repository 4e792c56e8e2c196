// In whose name the application commits.

import { type CheckoutHandle, git } from './git'

export const PRODUCT = 'Plovin Arbenza'
export const CONTACT_EMAIL = 'hello@plovin.invalid'

const NAME = ['-c', `user.name=${PRODUCT}`]
const EMAIL = ['-c', `user.email=${CONTACT_EMAIL}`]

export const PLOVIN_IDENTITY = [...NAME, ...EMAIL]

/** Options before the subcommand: none when the repository's own user is known, else the product's identity. */
export async function identity(handle: CheckoutHandle): Promise<string[]> {
  const { stdout } = await git(handle, ['config', '--get-regexp', '^user\\.(name|email)$'])
  if (!/^user\.email .*\S/m.test(stdout)) return PLOVIN_IDENTITY
  return /^user\.name .*\S/m.test(stdout) ? [] : NAME
}
