/** A loop project’s iterations and backlog, loaded again whenever anything happens in the project. */
import type { Result } from '../../../../main/core/result'
import type { BacklogItem, Iteration } from '../../../../main/session/records'
import { type Loaded, useApi } from '../../../ui/data'

interface LoopList<T> {
  /** False: the service doesn't run loops. */
  supported: boolean
  items: T[]
}

async function loopList<T>(request: Promise<Result<T[]>>): Promise<Result<LoopList<T>>> {
  const answer = await request
  if (answer.ok) return { ok: true, data: { supported: true, items: answer.data } }
  return answer.error.code === 'loop_unsupported'
    ? { ok: true, data: { supported: false, items: [] } }
    : answer
}

export interface LoopData {
  /** Null until it is known. */
  supported: boolean | null
  iterations: Loaded<LoopList<Iteration>>
  backlog: Loaded<LoopList<BacklogItem>>
  reload: () => void
}

export function useLoopData(projectId: string, enabled: boolean, refreshKey: string | undefined): LoopData {
  const { pipeline } = window.plovin!
  const iterations = useApi(
    'pipeline.listIterations',
    enabled && (() => loopList(pipeline.listIterations(projectId))),
    [projectId],
    { asOf: refreshKey },
  )
  const backlog = useApi(
    'pipeline.listBacklog',
    enabled && (() => loopList(pipeline.listBacklog(projectId))),
    [projectId],
    { asOf: refreshKey },
  )
  return {
    supported: iterations.data?.supported ?? null,
    iterations,
    backlog,
    reload() {
      iterations.reload()
      backlog.reload()
    },
  }
}
