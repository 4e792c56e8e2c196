import { ask, type CheckoutHandle } from './git'
import { tipInFile } from './tip-in-file'

/** Whether `b` has everything that `a` has. */
export async function isAncestor(handle: CheckoutHandle, a: string, b: string): Promise<boolean> {
  const [from = a, to = b] = await Promise.all([tipInFile(handle, a), tipInFile(handle, b)])
  if (!from || !to || from === to) return !!from && !!to
  return (
    (await ask(handle, ['merge-base', '--is-ancestor', from, to], /not a valid (?:object|commit) name/i)) !==
    null
  )
}
