import { ask, type CheckoutHandle } from './git'

/** How many commits each side has that the other lacks; null when a side is missing. */
export async function aheadBehind(
  handle: CheckoutHandle,
  ref: string,
  other: string,
): Promise<{ ahead: number; behind: number } | null> {
  const args = ['rev-list', '--left-right', '--count', `${ref}...${other}`]
  const counts = await ask(handle, args, /unknown revision|bad revision/)
  const [ahead = 0, behind = 0] = (counts ?? '').split('\t').map(Number)
  return counts === null ? null : { ahead, behind }
}
