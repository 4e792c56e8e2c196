import { type CheckoutHandle, git } from './git'

/** How many commits each side has that the other lacks; null when a side is missing. */
export async function aheadBehind(
  handle: CheckoutHandle,
  ref: string,
  other: string,
): Promise<{ ahead: number; behind: number } | null> {
  const { code, stdout } = await git(handle, ['rev-list', '--left-right', '--count', `${ref}...${other}`])
  const [ahead = 0, behind = 0] = stdout.split('\t').map(Number)
  return code === 0 ? { ahead, behind } : null
}
