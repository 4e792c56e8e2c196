// Reads single files of the commit that is deployed, straight from git: checking out all of them would take seconds.

import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { which } from '../../../core/process'
import { inTemporaryFolder } from '../../../core/temporary-folder'
import { checkIncluded } from '../../../deploy/compose/bounds'
import { type ComposeModel, resolveCompose } from '../../../deploy/compose/model'
import type { StepContext } from '../../../deploy/steps/records'
import { type Checkout, inWorkTree, lockedGit, plumbing } from '../../../git'
import type { ReadFile } from '../setup/derive'

/** Does `work` with a function that reads a file of the commit. It answers null for what isn't a regular file there. */
export const readingCommit = <T>(
  checkout: Checkout,
  commit: string,
  work: (read: ReadFile) => Promise<T>,
): Promise<T> =>
  lockedGit(checkout, handle =>
    work(async path => {
      const entry = await plumbing.must(handle, ['ls-tree', '-z', '--full-tree', commit, '--', path])
      const blob = /^100\d+ blob (\w+)/.exec(entry)?.[1]
      return blob ? plumbing.must(handle, ['cat-file', 'blob', blob]) : null
    }),
  )

/** The compose file as Docker understands it. Null: that can't be found out on this computer, and the build step will tell why. */
export async function composeAt(
  { checkout, plan, env, signal }: Pick<StepContext, 'checkout' | 'plan' | 'env' | 'signal'>,
  text: string,
): Promise<ComposeModel | null> {
  const { compose, sha } = plan
  const docker = await which('docker', env)
  if (!compose || !sha || !docker) return null
  const { file } = compose
  const resolve = async (folder: string) => {
    await checkIncluded(folder, file)
    return resolveCompose(docker, folder, file, env, signal)
  }
  // A compose file that includes others needs the whole checkout. For all others, a folder with that one file is enough.
  const model = /\b(?:include|extends)\b/.test(text)
    ? inWorkTree(checkout, sha, resolve)
    : inTemporaryFolder('preflight', async folder => {
        await mkdir(dirname(join(folder, file)), { recursive: true })
        await writeFile(join(folder, file), text)
        return resolve(folder)
      })
  return model.catch(() => null)
}
