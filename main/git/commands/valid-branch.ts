import { type CheckoutHandle, git } from './git'

/** Plain names, which git always takes: no need to ask it. */
const PLAIN = /^(?!HEAD$)\w[\w-]*(?:\/\w[\w-]*)*$/

/** Whether a new branch can have this name. Git accepts "@{-1}" as well, but as a way to name another branch. */
export async function validBranch(handle: CheckoutHandle, name: string): Promise<boolean> {
  if (PLAIN.test(name)) return true
  if (name.startsWith('-')) return false
  const { code, stdout } = await git(handle, ['check-ref-format', '--branch', name])
  return code === 0 && stdout.trim() === name
}
