// Whether a stage could go on on this computer. A run that is taken over first, and then can't go on, stands still on both.

import { getShellEnv } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { type Checkout, ensureCheckout } from '../../git'
import { getProject } from '../../session'
import { repositoryOf } from './record'

/** Gives the checkout. The repository is cloned if needed, while the other computer works on. */
export async function readyHere(projectId: string): Promise<Result<Checkout>> {
  const project = await getProject(projectId)
  if (!project.ok) return project
  const { branch } = project.data.facts
  const env = await getShellEnv()
  const ensured = await ensureCheckout(projectId, repositoryOf(project.data), env, { branch })
  return ensured.ok ? ok(ensured.checkout) : fail('not_ready', ensured.message, { way: ensured.way })
}
