/** The workspace's projects, loaded once for every screen. */
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { shownStatus } from '../../../common/whose-turn'
import type { ProjectCard } from '../../../main/session/records'
import { type Loaded, useApi } from './requests'
import { useOnReturn, usePolling } from './timers'

export interface Projects extends Pick<Loaded<unknown>, 'loading' | 'error' | 'reload' | 'look'> {
  projects: ProjectCard[]
}

/** Colleagues add projects, too, and get on with them. */
const LIST_MS = 15_000

/** A stage that waits for a person is shown so, though its run goes on. */
function asItStands(card: ProjectCard): ProjectCard {
  const { stageNumber, waitsFor } = card.activity ?? {}
  if (!stageNumber || !waitsFor) return card
  const stageStatuses = card.stageStatuses.map((status, index) =>
    index + 1 === stageNumber ? shownStatus({ status, waitsFor }) : status,
  )
  return { ...card, stageStatuses }
}

const ProjectsContext = createContext<Projects | null>(null)

export function ProjectsProvider({ children }: { children: ReactNode }) {
  const { data, loading, error, reload, look } = useApi(
    'projects.list',
    () => window.plovin!.pipeline.listProjects(),
    [],
    { failure: 'Couldn’t load the projects.' },
  )
  // The switcher, the team's presence and notices go by it, whichever screen is open.
  usePolling(look, true, LIST_MS)
  useOnReturn(look)
  const projects = useMemo(
    () => ({ projects: (data ?? []).map(asItStands), loading, error, reload, look }),
    [data, loading, error, reload, look],
  )
  return <ProjectsContext value={projects}>{children}</ProjectsContext>
}

export function useProjects(): Projects {
  const projects = useContext(ProjectsContext)
  if (!projects) throw new Error('useProjects must be used within ProjectsProvider')
  return projects
}
