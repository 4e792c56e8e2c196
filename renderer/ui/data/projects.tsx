/** The workspace's projects, loaded once for every screen. */
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { whoseTurn } from '../../../common/whose-turn'
import type { ProjectCard } from '../../../main/session/records'
import { type Loaded, useApi } from './requests'
import { useOnReturn, usePolling } from './timers'

interface Projects extends Pick<Loaded<unknown>, 'loading' | 'error' | 'reload' | 'look'> {
  projects: ProjectCard[]
}

/** Colleagues add projects, too, and get on with them. */
const LIST_MS = 15_000

/** A stage that waits for a person is shown so, though its run goes on, and whatever an earlier service has made of it. */
export function asItStands(card: ProjectCard): ProjectCard {
  const { stageNumber, stageKind, waitsFor } = card.activity ?? {}
  const status = card.stageStatuses[(stageNumber ?? 0) - 1]
  if (!stageNumber || (status !== 'running' && status !== 'queued')) return card
  const turn = whoseTurn({ status, kind: stageKind, waitsFor })
  if (turn.who !== 'person') return card
  return {
    ...card,
    state: card.state === 'running' ? 'waiting_approval' : card.state,
    stageStatuses: card.stageStatuses.with(stageNumber - 1, 'needs_review'),
    activity: { ...card.activity!, ...(turn.does && { waitsFor: turn.does }) },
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
