/**
 * What the main process shows of a stage, as its screen follows it: what was known last time at once, then the loaded
 * view, then every one that is pushed or that answers an action. A refused action leaves the view as it was.
 */
import { useEffect, useRef, useState } from 'react'
import { STAGE_KINDS } from '../../../../common/stage-kinds'
import { type WayOn, wayOf } from '../../../../common/way-on'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import type { StageViews } from '../../../../main/core/bridge/stage-views'
import type { Failure, Result } from '../../../../main/core/result'
import type { StageKind } from '../../../../main/session/records'
import { notifyIntegrationsChanged } from '../../../integrations/catalog'
import { ask, type Loaded, NO_ANSWER, useApi, useNow, useOnReturn, usePolling } from '../../../ui/data'
import { pad2 } from '../../../ui/format'
import { useRefusal, useUnderWay } from './under-way'

/** The part of the bridge that every stage has. */
interface StageBridge<View> {
  state: (projectId: string, refresh?: boolean) => Promise<Result<View>>
  onState: (listener: (view: View) => void) => () => void
}

/** What was up for approval when somebody asked for it; null: an edit that was on its way has been refused. */
export type MarkShown = Promise<string | null>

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
  isUnavailable: boolean
  /** Held, or at work here. */
  busy: boolean
  /** Has the stage read anew, and gives what it is now. */
  reload: () => Promise<View | null>
  /** Shows the stage as it is until the work is over: what it is meanwhile holds only for a moment. */
  freezeDuring: <T>(work: () => Promise<T>) => Promise<T>
  clearError: () => void
  /** What is up for approval. Edits that are on their way come first. */
  markOnScreen: () => MarkShown
}

/** With something to show. */
export type Shown<Handle extends { state: unknown }> = Handle & { state: NonNullable<Handle['state']> }
export const isShown = <Handle extends { state: unknown }>(handle: Handle): handle is Shown<Handle> =>
  handle.state !== null

export interface StageActions<View> {
  /** Whether the main process took it. `quiet`: an edit that nothing on the screen waits for but an approval. */
  act: (request: () => Promise<Result<View>>, quiet?: boolean) => Promise<boolean>
  /** For a form that says itself why it was refused: the refusal, or null. */
  submit: (request: () => Promise<Result<View>>, quiet?: boolean) => Promise<Failure | null>
  /** Has the screen say a refusal that `submit` gave. */
  showRefusal: (refusal: Failure) => void
}

const LOOK_MS = 15_000
const TIMES_MS = 30_000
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
  // “Generated just now” has to stay true on a screen on which nothing else happens.
  useNow({ everyMs: TIMES_MS })
  const anew = useRef(false)
  /** The services were away when it was to be read anew. */
  const missed = useRef(false)
  /** What this computer knows has to do then: production can be put back without them. */
  async function read(): Promise<Result<View>> {
    const opens = !anew.current && fresh && (!isKnown || missed.current)
    const answer = await bridge().state(projectId, anew.current || opens)
    missed.current = opens && !answer.ok && answer.error.code === 'network_error'
    return missed.current ? bridge().state(projectId, false) : answer
  }
  const loaded: Loaded<View> = useApi(`stage${number}:${projectId}`, read, [], {
    failure: `Couldn’t load stage ${number}.`,
    follow: take =>
      bridge().onState(view => {
        if (view.projectId === projectId) take(view)
      }),
  })
  const { data: now, remembered, set, load } = loaded
  const [still, setStill] = useState<View | null>(null)
  const state = still?.projectId === projectId ? still : now
  const isKnown = state !== null && !remembered
  const isAtWork = isKnown && Boolean(state.working)
  // Limits and sign-outs show in an agent’s work.
  useEffect(() => (isAtWork ? notifyIntegrationsChanged : undefined), [isAtWork])
  const { refusal, tell, hasLeft } = useRefusal(`${kind}:${projectId}`)
  const [pending, during] = useUnderWay(`${kind}:${projectId}`)
  const edits = useRef(new Set<Promise<Failure | null>>())
  /** What the last action was answered with, which may not be drawn yet. */
  const answered = useRef<View | null>(null)

  async function look() {
    const answer = await ask(() => bridge().state(projectId, false))
    if (answer.ok) set(answer.data)
  }
  useOnReturn(look)
  /** A look begins what waits in the queue. That is for people who are there, and this window may only stand open. */
  async function follow() {
    const project = await ask(() => window.plovin!.pipeline.getProject(projectId))
    const stages = project.ok ? project.data.stages : []
    const stage = stages.find(each => each.number === state?.stage.number)
    if (stage && stage.status !== 'queued') await look()
  }
  // What goes on here is pushed. Of what a colleague does elsewhere, only the services know.
  usePolling(follow, { everyMs: LOOK_MS, isActive: !pending && !state?.working })

  async function send(request: () => Promise<Result<View>>): Promise<Failure | null> {
    const answer = await ask(request, NO_ANSWER)
    if (answer.ok) {
      answered.current = answer.data
      set(answer.data)
    } else if (OUTDATED.includes(answer.error.code)) {
      void load()
    }
    return answer.ok ? null : answer.error
  }

  const clearError = () => {
    tell(null)
    loaded.clearError()
  }

  async function submit(request: () => Promise<Result<View>>, quiet = false) {
    clearError()
    const sent = send(request)
    if (quiet) edits.current.add(sent)
    const refused = await (quiet ? sent : during(sent))
    edits.current.delete(sent)
    if (refused && hasLeft()) tell(refused)
    return refused
  }

  const held = pending || remembered || Boolean(state?.elsewhere)
  return {
    state,
    remembered,
    loading: loaded.loading,
    error: refusal?.message ?? loaded.error,
    errorCode: refusal?.code ?? null,
    errorWay: refusal ? wayOf(refusal) : loaded.errorWay,
    pending,
    isUnavailable: held,
    busy: held || Boolean(state?.working),
    reload() {
      anew.current = true
      const view = load()
      anew.current = false
      return view
    },
    async freezeDuring(work) {
      setStill(state)
      try {
        return await work()
      } finally {
        setStill(null)
      }
    },
    clearError,
    async markOnScreen() {
      let shown = state
      while (edits.current.size) {
        const refusals = await Promise.all(edits.current)
        if (refusals.some(Boolean)) return null
        shown = answered.current
      }
      return shown?.approves?.mark ?? ''
    },
    submit,
    showRefusal: tell,
    async act(request, quiet = false) {
      const refused = await submit(request, quiet)
      if (refused) tell(refused)
      return refused === null
    },
  }
}
