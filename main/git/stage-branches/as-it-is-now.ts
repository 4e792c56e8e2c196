import { getProject } from '../../session'
import type { StageTarget } from './records'

/**
 * The target with the project's newest state from the services, since others may have approved stages or opened them again.
 * When the services don't answer, the target stays as it is.
 */
export async function withNewestProject<T extends StageTarget>(target: T): Promise<T> {
  const project = await getProject(target.project.id)
  const stage = project.ok && project.data.stages.find(({ number }) => number === target.stage.number)
  return stage ? { ...target, project: project.data, stage } : target
}
