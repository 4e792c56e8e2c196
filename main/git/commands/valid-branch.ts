import { type CheckoutHandle, git } from './git'

/** What branches are mostly called, and git never refuses. */
const PLAIN = /^(?!HEAD$)\w[\w-]*(?:\/\w[\w-]*)*$/

/** Whether git takes the name for a new branch. "@{-1}" and its like name another branch. */
export async function validBranch(handle: CheckoutHandle, name: string): Promise<boolean> {
  if (PLAIN.test(name)) return true
  if (name.startsWith('-')) return false
  const { code, stdout } = await git(handle, ['check-ref-format', '--branch', name])
  return code === 0 && stdout.trim() === name
}
