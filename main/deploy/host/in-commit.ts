// A deployment takes its files from the commit alone, in a copy beside the checkout.

import { OS } from '../../core/platform'
import { inWorkTree } from '../../git'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'

/** `work` gets the folder with the commit's files, which is gone afterwards. */
export async function inCommit<T>(
  { plan, checkout, signal, add }: Pick<StepContext, 'plan' | 'checkout' | 'signal' | 'add'>,
  work: (folder: string) => Promise<T>,
): Promise<T> {
  const { sha, version } = plan
  if (!sha) {
    throw new StepError(`Plovin doesn’t know the commit of ${version}, so it can’t read its compose file.`, [
      `It was deployed from another ${OS.device}: roll back from there, or deploy a new version.`,
    ])
  }
  /** Whether git has made the folder: from then on, errors are those of `work`. */
  let hasFolder = false
  try {
    add(`git worktree add --detach … ${sha.slice(0, 12)}`, 'cmd')
    return await inWorkTree(checkout, sha, folder => {
      hasFolder = true
      throwIfCanceled(signal)
      return work(folder)
    })
  } catch (error) {
    if (hasFolder) throw error
    const why = error instanceof Error ? error.message : 'git failed'
    throw new StepError(`Couldn’t check out ${version}: ${why}`, [
      'The commit isn’t in the checkout anymore (a force-push?): deploy the latest commit instead.',
    ])
  }
}
