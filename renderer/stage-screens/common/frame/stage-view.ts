/**
 * What the main process shows of a stage, as its screen follows it: what was known last time at once, then the loaded
 * view, then every one that is pushed or that answers an action. A refused action leaves the view as it was.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { STAGE_KINDS } from '../../../../common/stage-kinds'
import { type WayOn, wayOf } from '../../../../common/way-on'
import type { StageView, StageViews } from '../../../../main/core/bridge/stage-views'
import type { Failure, Result } from '../../../../main/core/result'
import type { StageKind } from '../../../../main/session/records'
import {
  apiCacheScope,
  ask,
  readApiCache,
  reuse,
  trackCachedRefresh,
  useOnReconnect,
  useOnReturn,
  usePolling,
  writeApiCache,
} from '../../../ui/data'
import { pad2 } from '../../../ui/format'

/** The part of the bridge that every stage has. */
export interface StageBridge<View> {
  state: (projectId: string, refresh?: boolean) => Promise<Result<View>>
  onState: (listener: (view: View) => void) => () => void
}

export interface StageHandle<View extends StageView = StageView> {
  state: View | null
  /** The view is from an earlier time: there to be read, until the real one is known. */
  remembered: boolean
  /** There is nothing to show yet. */
  loading: boolean
  /** Why the last action or loading failed. What went wrong in the stage’s own work is in the view. */
  error: string | null
  errorCode: string | null
  /** Where the user can mend it. */
  errorWay: WayOn | null
  /** An action waits for its answer. */
  pending: boolean
  /** Nothing can be asked of the stage now: an action is pending, the view is remembered, or another computer works. */
  held: boolean
  /** Held, or at work here. */
  busy: boolean
  /** Has the stage read anew, and gives what it is now. */
  reload: () => Promise<View | null>
  clearError: () => void
  /** What is up for approval. Edits that are on their way come first; null when one of them was refused. */
  markShown: () => Promise<string | null>
}

/** With something to show. */
export type Shown<Handle extends { state: unknown }> = Handle & { state: NonNullable<Handle['state']> }
export const isShown = <Handle extends { state: unknown }>(s: Handle): s is Shown<Handle> => s.state !== null

export interface StageActions<View> {
  /** Whether the main process took it. `quiet`: an edit that nothing on the screen waits for but an approval. */
  act: (request: () => Promise<Result<View>>, quiet?: boolean) => Promise<boolean>
  /** For a form that says itself why it was refused: the refusal, or null. */
  submit: (request: () => Promise<Result<View>>, quiet?: boolean) => Promise<Failure | null>
  /** Has the screen say a refusal that `submit` gave. */
  tell: (refusal: Failure) => void
}

const LOOK_MS = 15_000
const NO_ANSWER = 'Something went wrong talking to the executor.'
/** What is shown is older than what there is. */
const OUTDATED = ['conflict', 'driven_elsewhere', 'invalid_state']

export function useStageView<K extends StageKind>(
  kind: K,
  bridge: () => StageBridge<StageViews[K]>,
  projectId: string,
  /** `fresh`: what the stage shows changes outside the pipeline, so it is read anew whenever its screen opens. */
  { fresh = false }: { fresh?: boolean } = {},
): StageHandle<StageViews[K]> & StageActions<StageViews[K]> {
  type View = StageViews[K]
  const number = pad2(STAGE_KINDS.indexOf(kind) + 1)
  const key = `stage${number}:${projectId}`
  const [{ state, remembered }, setShown] = useState(() => {
    const known = readApiCache<View>(key) ?? null
    return { state: known, remembered: known !== null }
  })
  const newest = useRef(state)
  const [loading, setLoading] = useState(state === null)
  const [failure, setFailure] = useState<(Pick<Failure, 'message'> & Partial<Failure>) | null>(null)
  const [pending, setPending] = useState(false)
  const edits = useRef(new Set<Promise<Failure | null>>())
  /** More has come than is kept for the next time. */
  const grown = useRef(false)

  function show(view: View) {
    newest.current = reuse(newest.current, view)
    grown.current = true
    setShown({ state: newest.current, remembered: false })
  }

  async function load(refresh: boolean): Promise<View | null> {
    const scope = apiCacheScope()
    setLoading(true)
    const refreshed = trackCachedRefresh(key)
    const answer = await ask(() => bridge().state(projectId, refresh), `Couldn’t load stage ${number}.`)
    refreshed()
    setLoading(false)
    if (!answer.ok) {
      const { message, data } = answer.error
      setFailure({ message, data })
      return null
    }
    show(answer.data)
    writeApiCache(key, answer.data, scope)
    grown.current = false
    // What an action was refused for stays until it is read.
    setFailure(last => (last?.code ? last : null))
    return answer.data
  }

  const open = useEffectEvent(() => {
    const scope = apiCacheScope()
    void load(fresh)
    const stop = bridge().onState(view => {
      if (view.projectId === projectId) show(view)
    })
    // Whoever comes back without a connection finds the stage as it was left, and not as it once was.
    const keep = () => {
      if (!grown.current || newest.current?.projectId !== projectId) return
      writeApiCache(key, newest.current, scope)
      grown.current = false
    }
    window.addEventListener('pagehide', keep)
    return () => {
      window.removeEventListener('pagehide', keep)
      keep()
      stop()
    }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another project is another stage
  useEffect(() => open(), [projectId])
  useOnReconnect(() => void load(false))
  async function look() {
    const answer = await ask(() => bridge().state(projectId, false))
    if (answer.ok) show(answer.data)
  }
  useOnReturn(look)
  /** A look begins what waits in the queue. That is for people who are there, and this window may only stand open. */
  async function follow() {
    const project = await ask(() => window.plovin!.pipeline.getProject(projectId))
    const stages = project.ok ? project.data.stages : []
    const stage = stages.find(each => each.number === newest.current?.stage.number)
    if (stage && stage.status !== 'queued') await look()
  }
  // What goes on here is pushed. Of what a colleague does elsewhere, only the services know.
  usePolling(follow, !pending && !state?.working, LOOK_MS)

  async function send(request: () => Promise<Result<View>>): Promise<Failure | null> {
    const answer = await ask(request, NO_ANSWER)
    if (answer.ok) show(answer.data)
    else if (OUTDATED.includes(answer.error.code)) void load(false)
    return answer.ok ? null : answer.error
  }

  async function submit(request: () => Promise<Result<View>>, quiet = false) {
    setFailure(null)
    const sent = send(request)
    if (quiet) edits.current.add(sent)
    else setPending(true)
    const refusal = await sent
    if (quiet) edits.current.delete(sent)
    else setPending(false)
    return refusal
  }

  const held = pending || remembered || Boolean(state?.elsewhere)
  return {
    state,
    remembered,
    loading: loading && state === null,
    error: failure?.message ?? null,
    errorCode: failure?.code ?? null,
    errorWay: wayOf(failure),
    pending,
    held,
    busy: held || Boolean(state?.working),
    reload: () => load(true),
    clearError: () => setFailure(null),
    async markShown() {
      let shown = state
      while (edits.current.size) {
        const refusals = await Promise.all(edits.current)
        if (refusals.some(Boolean)) return null
        shown = newest.current
      }
      return shown?.approves?.mark ?? ''
    },
    submit,
    tell: setFailure,
    async act(request, quiet = false) {
      const refusal = await submit(request, quiet)
      if (refusal) setFailure(refusal)
      return refusal === null
    },
  }
}
