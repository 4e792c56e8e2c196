/** A loop project’s iterations and backlog, loaded again whenever anything happens in the project. */
import type { Result } from '../../../../main/core/result'
import { useApi } from '../../../ui/data'

interface LoopList<T> {
  /** False for an earlier service, which doesn't run loops. */
  supported: boolean
  items: T[]
}

async function loopList<T>(request: Promise<Result<T[]>>): Promise<Result<LoopList<T>>> {
  const answer = await request
  if (answer.ok) return { ok: true, data: { supported: true, items: answer.data } }
  if (answer.error.code !== 'loop_unsupported') return answer
  return { ok: true, data: { supported: false, items: [] } }
}

export type LoopData = ReturnType<typeof useLoopData>

/** Loads nothing while `enabled` is false, and everything again when `refreshKey` changes. */
export function useLoopData(projectId: string, enabled: boolean, refreshKey: string | undefined) {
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
    /** Whether the service runs loops. Null until that is known. */
    supported: iterations.data?.supported ?? null,
    iterations,
    backlog,
    reload() {
      iterations.reload()
      backlog.reload()
    },
  }
}
