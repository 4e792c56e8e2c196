// Finds the pipeline file in a commit.

import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { type CheckoutHandle, plumbing } from '../../git'

/** Git's id of the pipeline file's content in a commit; null when there is no such file. */
export async function blobAt(handle: CheckoutHandle, commit: string): Promise<string | null> {
  const entry = await plumbing.must(handle, ['ls-tree', commit, '--', PIPELINE_FILE_PATH])
  return /^\d+ blob (\w+)/.exec(entry)?.[1] ?? null
}
