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

/** What was loaded beyond the first page. It belongs to that page as it was, under the filters as they were. */
interface More extends RunPage {
  after: string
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
  const [more, setMore] = useState<More | null>(null)
  // A user who has read on is not thrown back to the first page.
  const furtherThan = (page: RunPage | null) => (more?.after === `${key}:${page?.nextCursor}` ? more : null)
  const { data, ...first } = useApi(key, () => request(), [], {
    failure: 'Couldn’t load the runs.',
    everyMs: page => (page?.runs.some(isLive) && !furtherThan(page) ? LIVE_POLL_MS : null),
  })
  const after = `${key}:${data?.nextCursor}`
  const further = furtherThan(data)
  useOnReturn(() => {
    if (!further) first.look()
  })

  const nextCursor = further ? further.nextCursor : (data?.nextCursor ?? null)

  async function loadMore() {
    if (!nextCursor || further?.loading) return
    const runs = further?.runs ?? []
    setMore({ after, runs, nextCursor, loading: true })
    const page = await ask(() => request(nextCursor))
    // By now the list can be another one, with further pages of its own.
    setMore(last => {
      if (last?.after !== after) return last
      return page.ok
        ? { after, runs: [...runs, ...page.data.runs], nextCursor: page.data.nextCursor, loading: false }
        : { ...last, loading: false }
    })
  }
  const runs = useMemo(() => [...(data?.runs ?? []), ...(further?.runs ?? [])], [data, further?.runs])
  return {
    ...first,
    runs,
    hasMore: nextCursor !== null,
    loadingMore: further?.loading ?? false,
    loadMore,
  }
}

/** By id. What another screen has seen of a project serves until there is an answer. */
export function useProjectDetails({ runs, updatedAt }: ReturnType<typeof useRuns>, filtered: string | null) {
  const [details, setDetails] = useState<ReadonlyMap<string, Project>>(new Map())
  const asked = useRef(new Set<string>())
  // biome-ignore lint/correctness/useExhaustiveDependencies: with every answer, those that couldn't be had are asked for again
  useEffect(() => {
    const ids = new Set(runs.map(run => run.projectId))
    if (filtered) ids.add(filtered)
    const seen = new Map<string, Project>()
    for (const id of ids) {
      if (asked.current.has(id)) continue
      asked.current.add(id)
      const earlier = readApiCache<Project>(apiCacheKey('pipeline.getProject', [id]))
      if (earlier) seen.set(id, earlier)
      void ask(() => window.plovin!.pipeline.getProject(id)).then(result => {
        if (result.ok) setDetails(last => new Map(last).set(id, result.data))
        else asked.current.delete(id)
      })
    }
    if (seen.size) setDetails(last => new Map([...seen, ...last]))
  }, [runs, updatedAt, filtered])
  return details
}
