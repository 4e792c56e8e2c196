import { type CheckoutHandle, git } from './git'

/** The commit that a revision stands for; null when there is none. */
export async function sha(handle: CheckoutHandle, revision: string): Promise<string | null> {
  const { code, stdout } = await git(handle, ['rev-parse', '--verify', '--quiet', `${revision}^{commit}`])
  return (code === 0 && stdout.trim()) || null
}
