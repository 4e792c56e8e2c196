import { askGit, type CheckoutHandle } from './git'
import { tipInFile } from './tip-in-file'

/** The commit that a revision stands for; null when there is none. */
export async function sha(handle: CheckoutHandle, revision: string): Promise<string | null> {
  // Git's own files tell it mostly, and are read faster than git is started.
  const tip = await tipInFile(handle, revision)
  if (tip !== undefined) return tip
  return (await askGit(handle, ['rev-parse', '--verify', '--quiet', `${revision}^{commit}`]))?.trim() || null
}
