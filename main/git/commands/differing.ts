import { type CheckoutHandle, gitOrThrow } from './git'

/** The files that aren't the same in two commits or trees. A renamed one counts under both names. */
export async function differing(handle: CheckoutHandle, from: string, to: string): Promise<string[]> {
  const args = ['diff-tree', '-r', '--name-only', '--no-renames', '-z', from, to]
  return (await gitOrThrow(handle, args)).split('\0').filter(Boolean)
}
