// Whether this computer could go on with a stage. That is asked before it takes a run over from another one: otherwise
// the work might stand still on both.

import { lackText, mendOf, type WhoCan, whoCan } from '../../../common/who-can'
import { toolsHere } from '../../agents'
import { getShellEnv } from '../../core/process'
import { fail, ok, type Result } from '../../core/result'
import { type Checkout, ensureCheckout } from '../../git'
import { getProject } from '../../session'
import type { Stage } from '../../session/records'
import { repositoryOf } from './record'

/**
 * Answers the project's checkout. The repository is cloned if needed, while the other computer still works. Stages also ask for it when
 * they only need a file, as to open the design.
 */
export async function readyHere(projectId: string): Promise<Result<Checkout>> {
  const project = await getProject(projectId)
  if (!project.ok) return project
  const { branch } = project.data.facts
  const env = await getShellEnv()
  const ensured = await ensureCheckout(projectId, repositoryOf(project.data), env, { branch })
  return ensured.ok ? ok(ensured.checkout) : fail('not_ready', ensured.message, { way: ensured.way })
}

/**
 * Who does the stage's work on this computer. Refused where nobody can, since a run that was begun all the same would
 * fail.
 */
export async function whoCanHere(stage: Stage): Promise<Result<WhoCan>> {
  const can = whoCan(stage, await toolsHere(await getShellEnv()))
  const [lack] = can.lacks
  if (!lack) return ok(can)
  const code = lack.toolId === 'vask' ? 'vask_missing' : 'agent_missing'
  return fail(code, lackText(lack), { way: mendOf(lack) })
}
