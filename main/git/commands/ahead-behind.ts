import { askGit, type CheckoutHandle } from './git'
import { tipInFile } from './tip-in-file'

/** How many commits `ref` has that `otherRef` lacks (ahead), and the reverse (behind). Null when one doesn't exist. */
export async function aheadBehind(
  handle: CheckoutHandle,
  ref: string,
  otherRef: string,
): Promise<{ ahead: number; behind: number } | null> {
  // Undefined: the commit can't be read from git's files. Git then finds it itself, by the name.
  const [ours = ref, theirs = otherRef] = await Promise.all([
    tipInFile(handle, ref),
    tipInFile(handle, otherRef),
  ])
  if (!ours || !theirs) return null
  if (ours === theirs) return { ahead: 0, behind: 0 }
  const args = ['rev-list', '--left-right', '--count', `${ours}...${theirs}`]
  const counts = await askGit(handle, args, /unknown revision|bad revision/)
  const [ahead = 0, behind = 0] = (counts ?? '').split('\t').map(Number)
  return counts === null ? null : { ahead, behind }
}
