/** From the welcome into the application: to the first project's first stage, which begins at once, or to the projects. */
import type { Project } from '../../../main/session/records'
import { announceProjectCreated } from '../../projects/celebration/announcements'
import { AUTO_START, firstStagePath } from '../format'
import { rememberSelectedProject } from '../session'
import { router } from './router'

export async function enterFromWelcome(project: Project | null, workspaceId: string | null): Promise<void> {
  if (!project) return router.navigate('/projects')
  announceProjectCreated(project)
  const { id, name, facts } = project
  rememberSelectedProject({ id, name, repo: facts.repository ?? '' }, workspaceId)
  await router.navigate(firstStagePath(project), { state: AUTO_START })
}
