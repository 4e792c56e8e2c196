import { type CheckoutHandle, git } from './git'

/** How many commits a range holds; none when a side of it is missing. */
export async function count(handle: CheckoutHandle, range: string): Promise<number> {
  const { code, stdout } = await git(handle, ['rev-list', '--count', range])
  return (code === 0 && Number(stdout)) || 0
}
