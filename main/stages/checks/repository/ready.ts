// Tells whether this computer can check the product: it needs a checkout, and the package manager that installs the product's packages.

import { type Env, OS } from '../../../core/platform'
import { getShellEnv, which } from '../../../core/process'
import { fail, ok, type Result } from '../../../core/result'
import { readyHere } from '../../common/ready'
import { repoEnv } from './commands'
import { detect } from './detect'
import { installCommand, staleInstalls } from './install'

export async function ready(projectId: string): Promise<Result<unknown>> {
  const checkout = await readyHere(projectId)
  return checkout.ok ? canInstall(checkout.data.path, await getShellEnv()) : checkout
}

/** Fails when packages have to be installed, and their package manager is missing. */
export async function canInstall(root: string, env: Env): Promise<Result<null>> {
  for (const repo of await staleInstalls(await detect(root))) {
    const [program] = installCommand(repo) ?? []
    if (program && !(await which(program, repoEnv(repo, env)))) {
      return fail('not_ready', `${program} isn’t installed on ${OS.thisDevice}.`)
    }
  }
  return ok(null)
}
