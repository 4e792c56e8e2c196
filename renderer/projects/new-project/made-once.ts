/**
 * Creates a project, and never a second one: its answer can be lost on the way although the project is there. So after
 * a failure the workspace's projects are looked at, and one that has got this repository since is it.
 */
import type { Result } from '../../../main/core/result'
import type { Project } from '../../../main/session/records'
import { sameRepository } from '../../projects/import/repository-names'
import { ask } from '../../ui/data'

export interface Attempt {
  repository: string
  /** The projects that were there before it, by their ids. */
  before: readonly string[]
}

/** `again`: the same was tried before, and failed. */
export async function madeOnce(
  attempt: Attempt,
  again: boolean,
  create: () => Promise<Result<Project>>,
): Promise<Result<Project>> {
  if (again) {
    const there = await projectOf(attempt)
    if (there) return there
  }
  const created = await create()
  if (created.ok) return created
  const there = await projectOf(attempt)
  return there?.ok ? there : created
}

/** Null when there is surely none. */
async function projectOf({ repository, before }: Attempt): Promise<Result<Project> | null> {
  const { pipeline } = window.plovin!
  const listed = await ask(() => pipeline.listProjects(), 'Couldn’t load the projects.')
  if (!listed.ok) return listed
  const card = listed.data.find(
    card => sameRepository(card.repository ?? '', repository) && !before.includes(card.id),
  )
  return card ? ask(() => pipeline.getProject(card.id), 'Couldn’t open the project.') : null
}
