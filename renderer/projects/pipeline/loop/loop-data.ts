/** A loop project’s iterations and backlog, loaded again whenever anything happens in the project. */
import type { Result } from '../../../../main/core/result'
import type { BacklogItem, Iteration } from '../../../../main/session/records'
import { type Loaded, useApi } from '../../../ui/data'
import { resolved } from '../requests'

export interface LoopList<T> {
  /** False: the service doesn't run loops. */
  supported: boolean
  items: T[]
}

async function loopList<T>(request: Promise<Result<T[]>>): Promise<Result<LoopList<T>>> {
  const answer = await request
  if (answer.ok) return resolved({ supported: true, items: answer.data })
  return answer.error.code === 'loop_unsupported' ? resolved({ supported: false, items: [] }) : answer
}

const emptyList = () => resolved({ supported: true, items: [] })

export interface LoopData {
  /** Null until it is known. */
  supported: boolean | null
  iterations: Loaded<LoopList<Iteration>>
  backlog: Loaded<LoopList<BacklogItem>>
  reload: () => void
}

export function useLoopData(projectId: string, enabled: boolean, refreshKey: string | undefined): LoopData {
  const { pipeline } = window.plovin!
  const iterations = useApi<LoopList<Iteration>>(
    'pipeline.listIterations',
    () => (enabled ? loopList(pipeline.listIterations(projectId)) : emptyList()),
    [projectId, enabled],
    refreshKey,
  )
  const backlog = useApi<LoopList<BacklogItem>>(
    'pipeline.listBacklog',
    () => (enabled ? loopList(pipeline.listBacklog(projectId)) : emptyList()),
    [projectId, enabled],
    refreshKey,
  )
  return {
    supported: enabled ? (iterations.data?.supported ?? null) : null,
    iterations,
    backlog,
    reload() {
      iterations.reload()
      backlog.reload()
    },
  }
}
