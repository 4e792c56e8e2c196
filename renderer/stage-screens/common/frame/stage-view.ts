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
  /** With `refresh`, the main process reads the stage anew, and doesn't answer with what it remembers. */
  state: (projectId: string, refresh?: boolean) => Promise<Result<View>>
  onState: (listener: (view: View) => void) => () => void
}

/**
 * The mark of what was up for approval when somebody asked for it, which comes once all edits are saved. Null: one of them has been
 * refused, so there is nothing to approve.
 */
export type MarkShown = Promise<string | null>

export interface StageHandle<View extends StageView = StageView> {
  state: View | null
  /** The view is from an earlier visit: it is there to be read until the newest one has come. */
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
  /** The stage is unavailable, or an agent is at work on it here. */
  busy: boolean
  /** Has the main process read the stage anew, and answers how it is now. */
  reload: () => Promise<View | null>
  /** Keeps showing the stage as it is until the work is done, since what it is meanwhile holds only for a moment. */
  freezeDuring: <T>(work: () => Promise<T>) => Promise<T>
  clearError: () => void
  /** What an approval has to name: the mark of what the user sees, with the edits that are still being saved. */
  markOnScreen: () => MarkShown
}

/** A handle that has something to show. */
export type Shown<Handle extends { state: unknown }> = Handle & { state: NonNullable<Handle['state']> }
export const isShown = <Handle extends { state: unknown }>(handle: Handle): handle is Shown<Handle> =>
  handle.state !== null

interface ActionOptions {
  /** For an edit: the screen isn't busy until it is saved, and only an approval waits for it. */
  quiet?: boolean
}

interface StageActions<View> {
  /** Asks the stage for something, and answers whether it was taken. The screen shows a refusal. */
  act: (request: () => Promise<Result<View>>, options?: ActionOptions) => Promise<boolean>
  /** As `act`, for a form that shows the refusal itself. Null: there was none. */
  submit: (request: () => Promise<Result<View>>, options?: ActionOptions) => Promise<Failure | null>
  /** Has the screen show a refusal that `submit` has answered. */
  showRefusal: (refusal: Failure) => void
}

/** How often it is looked whether a colleague has got the stage further. */
const LOOK_MS = 15_000
/** How often times such as “5 min ago” are drawn anew. */
const TIMES_MS = 30_000
/** With these codes an action is refused when the stage is no longer as the screen shows it: then it is loaded again. */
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

  /** True only while `reload` begins to load. */
  const isReloading = useRef(false)
  /** The services were away when the stage was to be read anew, so that is still to be done. */
  const hasMissedRefresh = useRef(false)
  async function read(): Promise<Result<View>> {
    const isOpening = !isReloading.current && fresh && (!isKnown || hasMissedRefresh.current)
    const answer = await bridge().state(projectId, isReloading.current || isOpening)
    hasMissedRefresh.current = isOpening && !answer.ok && answer.error.code === 'network_error'
    // Without the services, what this computer remembers has to do: production can be put back even then.
    return hasMissedRefresh.current ? bridge().state(projectId, false) : answer
  }
  const loaded: Loaded<View> = useApi(`stage${number}:${projectId}`, read, [], {
    failure: `Couldn’t load stage ${number}.`,
    follow: take =>
      bridge().onState(view => {
        if (view.projectId === projectId) take(view)
      }),
  })
  const { remembered, set, load } = loaded
  const { state, freezeDuring } = useFreeze(loaded.data, projectId)
  const isKnown = state !== null && !remembered

  const isAtWork = isKnown && Boolean(state.working)
  // An agent's work may have shown that a tool has reached its limit or is signed out.
  useEffect(() => (isAtWork ? notifyIntegrationsChanged : undefined), [isAtWork])

  const actions = useStageActions(`${kind}:${projectId}`, state, loaded)
  const { refusal, pending } = actions

  async function look() {
    const answer = await ask(() => bridge().state(projectId, false))
    if (answer.ok) set(answer.data)
  }
  useOnReturn(look)
  // What happens on this computer is pushed. Of what a colleague does elsewhere, only the services know.
  usePolling(() => lookUnlessQueued(projectId, state, look), {
    everyMs: LOOK_MS,
    isActive: !pending && !state?.working,
  })

  const isUnavailable = pending || remembered || Boolean(state?.elsewhere)
  return {
    state,
    remembered,
    loading: loaded.loading,
    error: refusal?.message ?? loaded.error,
    errorCode: refusal?.code ?? null,
    errorWay: refusal ? wayOf(refusal) : loaded.errorWay,
    pending,
    isUnavailable,
    busy: isUnavailable || Boolean(state?.working),
    reload() {
      isReloading.current = true
      const view = load()
      isReloading.current = false
      return view
    },
    freezeDuring,
    clearError: actions.clearError,
    markOnScreen: actions.markOnScreen,
    submit: actions.submit,
    showRefusal: actions.showRefusal,
    act: actions.act,
  }
}

/** What the screen asks of the stage, whether an answer is waited for, and why the last action was refused. */
function useStageActions<View extends StageView>(stageKey: string, state: View | null, loaded: Loaded<View>) {
  const { refusal, showRefusal, hasLeft } = useRefusal(stageKey)
  const [pending, track] = useUnderWay(stageKey)
  /** The edits that are being saved. */
  const edits = useRef(new Set<Promise<Failure | null>>())
  /** What the last action was answered with, which may not be drawn yet. */
  const lastAnswer = useRef<View | null>(null)

  async function send(request: () => Promise<Result<View>>): Promise<Failure | null> {
    const answer = await ask(request, NO_ANSWER)
    if (answer.ok) {
      lastAnswer.current = answer.data
      loaded.set(answer.data)
    } else if (OUTDATED.includes(answer.error.code)) {
      void loaded.load()
    }
    return answer.ok ? null : answer.error
  }

  const clearError = () => {
    showRefusal(null)
    loaded.clearError()
  }

  async function submit(request: () => Promise<Result<View>>, { quiet = false }: ActionOptions = {}) {
    clearError()
    const sending = send(request)
    if (quiet) edits.current.add(sending)
    const failure = await (quiet ? sending : track(sending))
    edits.current.delete(sending)
    // The form that would have shown it is gone.
    if (failure && hasLeft()) showRefusal(failure)
    return failure
  }

  async function act(request: () => Promise<Result<View>>, options?: ActionOptions) {
    const failure = await submit(request, options)
    if (failure) showRefusal(failure)
    return failure === null
  }

  async function markOnScreen() {
    let view = state
    // While some edits are waited for, others may come.
    while (edits.current.size) {
      const refusals = await Promise.all(edits.current)
      if (refusals.some(Boolean)) return null
      view = lastAnswer.current
    }
    // Empty when nothing is up for approval. The main process refuses to approve that.
    return view?.approves?.mark ?? ''
  }

  return { refusal, pending, clearError, showRefusal, submit, act, markOnScreen }
}

/** The newest view, or while `freezeDuring` runs, the one that was there when it began. */
function useFreeze<View extends StageView>(newest: View | null, projectId: string) {
  const [frozen, setFrozen] = useState<View | null>(null)
  const state = frozen?.projectId === projectId ? frozen : newest
  async function freezeDuring<T>(work: () => Promise<T>) {
    setFrozen(state)
    try {
      return await work()
    } finally {
      setFrozen(null)
    }
  }
  return { state, freezeDuring }
}

/**
 * Looking at a queued stage begins its work. That is for people who are there, and this window may only stand open: so it asks the
 * project first.
 */
async function lookUnlessQueued(projectId: string, state: StageView | null, look: () => Promise<void>) {
  const project = await ask(() => window.plovin!.pipeline.getProject(projectId))
  const stages = project.ok ? project.data.stages : []
  const stage = stages.find(({ number }) => number === state?.stage.number)
  if (stage && stage.status !== 'queued') await look()
}
