import { getProject } from '../../session'
import type { StageTarget } from './records'

/**
 * Before branches are switched and merged: others may have approved stages meanwhile, or opened them again. Without an
 * answer, what was known counts.
 */
export async function withNewestProject<T extends StageTarget>(target: T): Promise<T> {
  const read = await getProject(target.project.id)
  const stage = read.ok && read.data.stages.find(({ number }) => number === target.stage.number)
  return stage ? { ...target, project: read.data, stage } : target
}
