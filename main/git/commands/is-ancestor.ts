import { askGit, type CheckoutHandle } from './git'
import { tipInFile } from './tip-in-file'

/** Whether `b` has everything that `a` has. */
export async function isAncestor(
  handle: CheckoutHandle,
  ancestor: string,
  descendant: string,
): Promise<boolean> {
  const [from = ancestor, to = descendant] = await Promise.all([
    tipInFile(handle, ancestor),
    tipInFile(handle, descendant),
  ])
  if (!from || !to || from === to) return !!from && !!to
  return (
    (await askGit(
      handle,
      ['merge-base', '--is-ancestor', from, to],
      /not a valid (?:object|commit) name/i,
    )) !== null
  )
}
