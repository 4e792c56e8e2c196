/**
 * What the main process shows of a stage, as its screen follows it: the last known view at once, then the loaded one,
 * then every one that is pushed or that answers an action. A refused action leaves the view as it was.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { Failure, Result } from '../../../../main/core/result'
import {
  apiCacheScope,
  ask,
  readApiCache,
  trackCachedRefresh,
  useOnReconnect,
  writeApiCache,
} from '../../../ui/data'
import { pad2 } from '../../../ui/format'

/** The part of the bridge that every stage has. */
export interface StageBridge<View> {
  state: (projectId: string, refresh?: boolean) => Promise<Result<View>>
  onState: (listener: (view: View) => void) => () => void
}

export interface StageHandle<View> {
  state: View | null
  /** There is nothing to show yet. */
  loading: boolean
  /** Why the last action or loading failed. What went wrong in the stage’s own work is in the view. */
  error: string | null
  errorCode: string | null
  /** An action waits for its answer. */
  pending: boolean
  reload: () => void
  clearError: () => void
}

export interface StageActions<View> {
  /** Whether the main process took it. `quiet`: nothing on the screen waits for it. */
  act: (request: () => Promise<Result<View>>, quiet?: boolean) => Promise<boolean>
  /** For a form that says itself why it was refused: the refusal, or null. */
  submit: (request: () => Promise<Result<View>>, quiet?: boolean) => Promise<Failure | null>
}

const NO_ANSWER = 'Something went wrong talking to the executor.'

export function useStageView<View extends { projectId: string }>(
  number: number,
  bridge: () => StageBridge<View>,
  projectId: string,
): StageHandle<View> & StageActions<View> {
  const key = `stage${pad2(number)}:${projectId}`
  const [state, setState] = useState(() => readApiCache<View>(key) ?? null)
  const [loading, setLoading] = useState(state === null)
  const [failure, setFailure] = useState<{ message: string; code?: string } | null>(null)
  const [pending, setPending] = useState(false)

  async function load(refresh: boolean) {
    const scope = apiCacheScope()
    setLoading(true)
    const refreshed = trackCachedRefresh(key)
    const answer = await ask(() => bridge().state(projectId, refresh), `Couldn’t load stage ${pad2(number)}.`)
    refreshed()
    setLoading(false)
    if (!answer.ok) return setFailure({ message: answer.error.message })
    setState(answer.data)
    writeApiCache(key, answer.data, scope)
    // What an action was refused for stays until it is read.
    setFailure(last => (last?.code ? last : null))
  }

  const open = useEffectEvent(() => {
    void load(false)
    return bridge().onState(view => {
      if (view.projectId === projectId) setState(view)
    })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another project is another stage
  useEffect(() => open(), [projectId])
  useOnReconnect(() => void load(false))

  async function submit(request: () => Promise<Result<View>>, quiet = false) {
    if (!quiet) setPending(true)
    setFailure(null)
    const answer = await ask(request, NO_ANSWER)
    if (!quiet) setPending(false)
    if (!answer.ok) return answer.error
    setState(answer.data)
    return null
  }

  return {
    state,
    loading: loading && state === null,
    error: failure?.message ?? null,
    errorCode: failure?.code ?? null,
    pending,
    reload: () => void load(true),
    clearError: () => setFailure(null),
    submit,
    async act(request, quiet = false) {
      const refusal = await submit(request, quiet)
      if (refusal) setFailure(refusal)
      return refusal === null
    },
  }
}
