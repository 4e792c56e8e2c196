// Files of the commit that is deployed, one by one: a copy of all of them takes seconds.

import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { which } from '../../../core/process'
import { inTemporaryFolder } from '../../../core/temporary-folder'
import { checkIncluded } from '../../../deploy/compose/bounds'
import { type ComposeModel, resolveCompose } from '../../../deploy/compose/model'
import type { StepContext } from '../../../deploy/steps/records'
import { type Checkout, inWorkTree, lockedGit, plumbing } from '../../../git'
import type { ReadFile } from '../setup/derive'

export const readingCommit = <T>(
  checkout: Checkout,
  commit: string,
  work: (read: ReadFile) => Promise<T>,
): Promise<T> =>
  lockedGit(checkout, handle =>
    work(async path => {
      const entry = await plumbing.gitOrThrow(handle, ['ls-tree', '-z', '--full-tree', commit, '--', path])
      const blob = /^100\d+ blob (\w+)/.exec(entry)?.[1]
      return blob ? plumbing.gitOrThrow(handle, ['cat-file', 'blob', blob]) : null
    }),
  )

/** Null when it can't be read here: its step will tell why. */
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
  // Only those that take in others need these too.
  const model = /\b(?:include|extends)\b/.test(text)
    ? inWorkTree(checkout, sha, resolve)
    : inTemporaryFolder('preflight', async folder => {
        await mkdir(dirname(join(folder, file)), { recursive: true })
        await writeFile(join(folder, file), text)
        return resolve(folder)
      })
  return model.catch(() => null)
}
