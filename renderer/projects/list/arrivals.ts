/** What follows when a project has come into the workspace, is opened, or has left. */
import { useNavigate } from 'react-router'
import type { Project, ProjectCard } from '../../../main/session/records'
import { useProjects } from '../../ui/data'
import { AUTO_START, firstStagePath } from '../../ui/format'
import { useSelectedProject, useWorkspace } from '../../ui/session'
import { announceProjectCreated } from '../celebration/announcements'

export function useArrivals() {
  const { reload } = useProjects()
  const { refresh } = useWorkspace()
  const { selected, select, clear } = useSelectedProject()
  const navigate = useNavigate()

  /** On its first stage, which begins at once; or on its pipeline. */
  function enter(project: Project, start: boolean) {
    void refresh()
    announceProjectCreated(project)
    select({ id: project.id, name: project.name, repo: project.facts.repository ?? '' })
    reload()
    if (start) void navigate(firstStagePath(project), { state: AUTO_START })
    else void navigate('/pipeline')
  }

  return {
    created: (project: Project) => enter(project, true),
    imported: (project: Project, startFrom: 'stage01' | 'analyze') => enter(project, startFrom === 'stage01'),
    deleted({ id }: ProjectCard) {
      if (id === selected?.id) clear()
      void refresh()
      reload()
    },
  }
}
