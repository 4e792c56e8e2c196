/** The workspace's projects, loaded once for every screen. */
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import type { ProjectCard } from '../../../main/session/records'
import { type Loaded, useApi } from './requests'

export interface Projects extends Pick<Loaded<unknown>, 'loading' | 'error' | 'reload' | 'look'> {
  projects: ProjectCard[]
}

const ProjectsContext = createContext<Projects | null>(null)

export function ProjectsProvider({ children }: { children: ReactNode }) {
  const { data, loading, error, reload, look } = useApi(
    'projects.list',
    () => window.plovin!.pipeline.listProjects(),
    [],
    { failure: 'Couldn’t load the projects.' },
  )
  const projects = useMemo(
    () => ({ projects: data ?? [], loading, error, reload, look }),
    [data, loading, error, reload, look],
  )
  return <ProjectsContext value={projects}>{children}</ProjectsContext>
}

export function useProjects(): Projects {
  const projects = useContext(ProjectsContext)
  if (!projects) throw new Error('useProjects must be used within ProjectsProvider')
  return projects
}
