/** The workspace's projects, loaded once for every screen. */
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { shownStatus } from '../../../common/whose-turn'
import type { ProjectCard } from '../../../main/session/records'
import { type Loaded, useApi } from './requests'
import { useStageNews } from './stage-news'
import { useOnReturn, usePolling } from './timers'

interface Projects extends Pick<Loaded<unknown>, 'loading' | 'error' | 'reload' | 'look'> {
  projects: ProjectCard[]
}

/** How often the list is asked for again: colleagues add projects, too, and get on with them. */
const LIST_MS = 15_000

/**
 * The card with the status that its latest stage is shown by. That depends on whose turn it is: a run may go on while it waits
 * for an answer, and the list only has what the run's status says.
 */
export function withShownStatus(card: ProjectCard): ProjectCard {
  const { activity } = card
  const status = activity && card.stageStatuses[(activity.stageNumber ?? 0) - 1]
  if (!status) return card

  const turnStatus = shownStatus({ ...activity, status, kind: activity.stageKind })
  if (turnStatus === status) return card
  return {
    ...card,
    stageStatuses: card.stageStatuses.with(activity.stageNumber! - 1, turnStatus),
    activity: turnStatus === 'running' ? { ...activity, runStatus: 'running' } : activity,
  }
}

const ProjectsContext = createContext<Projects | null>(null)

export function ProjectsProvider({ children }: { children: ReactNode }) {
  const { data, loading, error, reload, look } = useApi(
    'projects.list',
    () => window.plovin!.pipeline.listProjects(),
    [],
    { failure: 'Couldn’t load the projects.' },
  )
  // The switcher, the team's presence and notices go by this list, whichever screen is open.
  usePolling(look, { everyMs: LIST_MS })
  useOnReturn(look)
  useStageNews(reload)
  const projects = useMemo(
    () => ({ projects: (data ?? []).map(withShownStatus), loading, error, reload, look }),
    [data, loading, error, reload, look],
  )
  return <ProjectsContext value={projects}>{children}</ProjectsContext>
}

export function useProjects(): Projects {
  const projects = useContext(ProjectsContext)
  if (!projects) throw new Error('useProjects must be used within ProjectsProvider')
  return projects
}
