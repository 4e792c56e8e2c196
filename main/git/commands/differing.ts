import { type CheckoutHandle, must } from './git'

/** The files that differ between two commits or trees. A renamed file counts under both names. */
export async function differing(handle: CheckoutHandle, from: string, to: string): Promise<string[]> {
  const args = ['diff-tree', '-r', '--name-only', '--no-renames', '-z', from, to]
  return (await must(handle, args)).split('\0').filter(Boolean)
}
