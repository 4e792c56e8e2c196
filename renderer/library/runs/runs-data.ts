/** The runs that fit the filters, page by page, and the projects that they belong to. */
import { useEffect, useMemo, useRef, useState } from 'react'
import type { Project, Run } from '../../../main/session/records'
import type { RunPage } from '../../../main/session/service/runs'
import { apiCacheKey, ask, readApiCache, useApi, useOnReturn } from '../../ui/data'
import { STATUS_FILTER, type StatusChoice } from './run-words'

export interface RunFilters {
  projectId: string | null
  stage: number | null
  status: StatusChoice
}

export const isFiltered = ({ projectId, stage, status }: RunFilters) =>
  projectId !== null || stage !== null || status !== 'all'

const isLive = ({ status }: Run) => status === 'running' || status === 'queued'

const PAGE = 50
const LIVE_POLL_MS = 15_000

/** The runs that were loaded after those of the first page. */
interface LaterPages extends RunPage {
  /** The filters and the end of the first page when these were loaded. With others, these don't continue the list. */
  follows: string
  /** Whether one more page is being loaded. */
  loading: boolean
}

export function useRuns({ projectId, stage, status }: RunFilters) {
  const key = `runs:${projectId ?? ''}:${stage ?? ''}:${status}`
  const request = (cursor?: string) =>
    window.plovin!.pipeline.listRuns({
      projectId,
      stage,
      status: STATUS_FILTER[status].statuses,
      limit: PAGE,
      cursor,
    })
  const [laterPages, setLaterPages] = useState<LaterPages | null>(null)
  const endOf = (firstPage: RunPage | null) => `${key}:${firstPage?.nextCursor}`
  const pagesAfter = (firstPage: RunPage | null) =>
    laterPages?.follows === endOf(firstPage) ? laterPages : null

  // Once the user has read on, the first page isn't loaded again by itself: that would take the later ones away.
  const { data: firstPage, ...loaded } = useApi(key, () => request(), [], {
    failure: 'Couldn’t load the runs.',
    everyMs: page => (page?.runs.some(isLive) && !pagesAfter(page) ? LIVE_POLL_MS : null),
  })
  const currentLaterPages = pagesAfter(firstPage)
  useOnReturn(() => {
    if (!currentLaterPages) loaded.look()
  })

  const nextCursor = currentLaterPages ? currentLaterPages.nextCursor : (firstPage?.nextCursor ?? null)

  async function loadMore() {
    if (!nextCursor || currentLaterPages?.loading) return
    const follows = endOf(firstPage)
    const laterRuns = currentLaterPages?.runs ?? []
    setLaterPages({ follows, runs: laterRuns, nextCursor, loading: true })

    const page = await ask(() => request(nextCursor))
    setLaterPages(latest => {
      // Meanwhile, the user may have chosen other filters, and read on there.
      if (latest?.follows !== follows) return latest
      if (!page.ok) return { ...latest, loading: false }
      const { runs, nextCursor } = page.data
      return { follows, runs: [...laterRuns, ...runs], nextCursor, loading: false }
    })
  }

  const laterRuns = currentLaterPages?.runs
  const runs = useMemo(() => [...(firstPage?.runs ?? []), ...(laterRuns ?? [])], [firstPage, laterRuns])
  return {
    ...loaded,
    runs,
    hasMore: nextCursor !== null,
    loadingMore: currentLaterPages?.loading ?? false,
    loadMore,
  }
}

/**
 * The projects of the runs, and the one that the list is filtered by, by their ids. Until a project is loaded, what another
 * screen has loaded of it serves.
 */
export function useProjectDetails(
  { runs, updatedAt }: ReturnType<typeof useRuns>,
  filteredProjectId: string | null,
) {
  const [details, setDetails] = useState<ReadonlyMap<string, Project>>(new Map())
  const requestedIds = useRef(new Set<string>())
  // biome-ignore lint/correctness/useExhaustiveDependencies: with every answer, those that couldn't be had are asked for again
  useEffect(() => {
    const ids = new Set(runs.map(run => run.projectId))
    if (filteredProjectId) ids.add(filteredProjectId)

    const cachedProjects = new Map<string, Project>()
    for (const id of ids) {
      if (requestedIds.current.has(id)) continue
      requestedIds.current.add(id)
      const cached = readApiCache<Project>(apiCacheKey('pipeline.getProject', [id]))
      if (cached) cachedProjects.set(id, cached)
      void ask(() => window.plovin!.pipeline.getProject(id)).then(result => {
        if (result.ok) setDetails(last => new Map(last).set(id, result.data))
        else requestedIds.current.delete(id)
      })
    }
    if (cachedProjects.size) setDetails(last => new Map([...cachedProjects, ...last]))
  }, [runs, updatedAt, filteredProjectId])
  return details
}
