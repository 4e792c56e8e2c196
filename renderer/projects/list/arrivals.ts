/** What follows when a project was created, imported or deleted: lists are loaded again, and a new project is opened. */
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

  /** Opens the new project: on its first stage, which begins its work at once, or on its pipeline. */
  function enter(project: Project, { startWork }: { startWork: boolean }) {
    void refresh()
    announceProjectCreated(project)
    select({ id: project.id, name: project.name, repo: project.facts.repository ?? '' })
    reload()

    if (startWork) void navigate(firstStagePath(project), { state: AUTO_START })
    else void navigate('/pipeline')
  }

  return {
    onCreated: (project: Project) => enter(project, { startWork: true }),
    onImported: (project: Project, startFrom: 'stage01' | 'analyze') =>
      enter(project, { startWork: startFrom === 'stage01' }),
    onDeleted({ id }: ProjectCard) {
      if (id === selected?.id) clear()
      void refresh()
      reload()
    },
  }
}
