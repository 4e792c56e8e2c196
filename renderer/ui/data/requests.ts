/**
 * The ways to the main process: `useApi` for what a screen shows, `useAction` for what the user starts, and `ask` for a
 * single answer.
 */
import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react'
import { type WayOn, wayOf } from '../../../common/way-on'
import type { Failure, Result } from '../../../main/core/result'
import { useConnectivity, useOnReconnect } from './connectivity'
import {
  apiCacheKey,
  apiCacheScope,
  dropApiCache,
  readApiCache,
  trackCachedRefresh,
  writeApiCache,
} from './response-cache'
import { reuse } from './reuse'
import { useStable } from './stable'
import { usePolling } from './timers'

/** The main process didn’t take what was asked of it. */
export const NO_ANSWER = 'Something went wrong talking to the executor.'

/** The same in the settings and the welcome. */
export const NO_ANSWER_FROM_APP = 'Something went wrong talking to the app.'
const NO_DATA = 'Couldn’t load the data.'

/** The answer to a request; one that never comes is a failure with this message. */
export async function ask<T>(request: () => Promise<Result<T>>, failure = NO_DATA): Promise<Result<T>> {
  try {
    return await request()
  } catch {
    return { ok: false, error: { code: 'internal_error', message: failure } }
  }
}

/** For channels that answer with the value itself. */
export const plain =
  <T>(request: () => Promise<T>) =>
  async (): Promise<Result<T>> => ({ ok: true, data: await request() })

type Settled<T> = { ok: true; data: T } | { ok: false; error: string }

export async function settle<T>(request: () => Promise<Result<T>>): Promise<Settled<T>> {
  const result = await ask(request)
  return result.ok ? result : { ok: false, error: result.error.message }
}

/** What the user starts and waits for: one thing at a time, and why it failed until the next. */
export function useAction<Name extends string>() {
  const [state, setState] = useState<{ busy: Name | null; error: string | null }>({ busy: null, error: null })
  async function run<T>(name: Name, request: () => Promise<Result<T>>, failure: string) {
    setState({ busy: name, error: null })
    const result = await ask(request, failure)
    setState({ busy: null, error: result.ok ? null : result.error.message })
    return result
  }
  return { ...state, run, clear: () => setState(last => ({ ...last, error: null })) }
}

export interface LoadOptions<T> {
  /** When only this changes, the same is asked for again, and what is shown stays until there is an answer. */
  asOf?: string
  /** Others change it: it is asked for again in every period, as long as the window can be seen. */
  everyMs?: number | null | ((data: T | null) => number | null)
  /** Said when there is no answer at all. */
  failure?: string
  /** False: it is not for the disk. Else the last answer is there at once when the screen opens again. */
  keep?: boolean
  /**
   * Listens to what the main process pushes, and returns how to stop. There, an answer says how it stands when it is
   * sent, as a push does: whatever comes last is the newest. Without pushes, an answer that was on its way when
   * something newer was asked for or set is dropped.
   */
  follow?: (take: (data: T) => void) => (() => void) | undefined
}

export interface Loaded<T> {
  /** Null until there is an answer; after a failure, the last one. */
  data: T | null
  /** There is nothing to show yet. */
  loading: boolean
  /** What is shown was asked for again, by the user or for a change. */
  refreshing: boolean
  /** What is shown is from an earlier visit. */
  remembered: boolean
  error: string | null
  errorCode: string | null
  /** Where the user can mend it. */
  errorWay: WayOn | null
  clearError: () => void
  /** When the last answer or push came. */
  updatedAt: number | null
  reload: () => void
  /** Asks for it again without a word, as time does. A slow answer is waited for, however often it is looked at. */
  look: () => void
  /** As `reload`, for who waits for the answer. Null: there is none, or a newer one. */
  load: () => Promise<T | null>
  /** Shows what the user has changed, or what the change was answered with. */
  set: (next: Next<T>) => void
}

type Next<T> = T | ((last: T | null) => T)

interface Shown<T> {
  key: string | null
  asOf: string | undefined
  /** Undefined until there is an answer. */
  data: T | undefined
  remembered: boolean
  pending: boolean
  error: Failure | null
  updatedAt: number | null
}

/**
 * What a screen shows of the main process, from the last known answer to the newest. `id` names the request, such as
 * "pipeline.getProject", and `deps` what it asks for. Without a request nothing is asked, and nothing is there.
 */
export function useApi<T>(
  id: string,
  request: (() => Promise<Result<T>>) | null | undefined | false | '',
  deps: unknown[] = [],
  { asOf, everyMs: every = null, failure, keep = true, follow }: LoadOptions<T> = {},
): Loaded<T> {
  const key = request ? (deps.length ? apiCacheKey(id, deps) : id) : null
  const begin = (): Shown<T> => {
    const data = key !== null && keep ? readApiCache<T>(key) : undefined
    const remembered = data !== undefined
    return { key, asOf, data, remembered, pending: key !== null, error: null, updatedAt: null }
  }
  const [shown, setShown] = useState(begin)
  if (shown.key !== key) setShown(begin())
  else if (shown.asOf !== asOf) setShown({ ...shown, asOf, pending: true, error: null })

  /** Goes up with whatever makes the answers on their way outdated. */
  const turn = useRef(0)
  const underway = useRef(0)
  const outdate = useCallback(() => {
    turn.current++
    underway.current = 0
  }, [])

  const send = useStable(async (quietly = false): Promise<T | null> => {
    if (!request || key === null) return null
    if (!follow) outdate()
    const own = turn.current
    underway.current++
    const scope = apiCacheScope()
    const refreshed = quietly ? undefined : trackCachedRefresh(key)
    const answer = await ask(request, failure)
    refreshed?.()
    if (own !== turn.current) return null
    underway.current--
    if (!answer.ok) {
      // What was deleted isn't shown any more; after any other failure the last answer is the best there is.
      const gone = answer.error.code === 'not_found'
      if (gone) dropApiCache(key, scope)
      setShown(last => ({
        ...last,
        data: gone ? undefined : last.data,
        pending: false,
        error: answer.error,
      }))
      return null
    }
    if (keep) writeApiCache(key, answer.data, scope)
    show(answer.data, 'answered')
    return answer.data
  })

  const show = (next: Next<T>, came?: 'answered' | 'pushed') =>
    setShown(last => {
      const data = reuse(last.data, next instanceof Function ? next(last.data ?? null) : next)
      const isSettled = !last.remembered && !last.pending && !last.error
      // Most of what is pushed while a stage works says nothing new to who only glances at it.
      if (came !== 'answered' && data === last.data && isSettled) return last
      const updatedAt = came ? Date.now() : last.updatedAt
      return { ...last, data, remembered: false, pending: false, error: null, updatedAt }
    })
  const set = useStable((next: Next<T>, came?: 'pushed') => {
    if (!follow) outdate()
    show(next, came)
  })

  const listen = useEffectEvent(() => follow?.(data => set(data, 'pushed')))
  /** A user who comes back without a connection finds the data as it was left, and not as it once was. */
  const leave = useEffectEvent((left: string, scope: string) => {
    if (follow && keep && shown.key === left && shown.data !== undefined && !shown.remembered) {
      writeApiCache(left, shown.data, scope)
    }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what loads anew
  useEffect(() => {
    if (key === null) return
    const scope = apiCacheScope()
    const keepNow = () => leave(key, scope)
    const stop = listen()
    window.addEventListener('pagehide', keepNow)
    void send()
    return () => {
      window.removeEventListener('pagehide', keepNow)
      keepNow()
      stop?.()
      outdate()
    }
  }, [key, asOf])

  const load = useCallback(() => {
    setShown(last => ({ ...last, pending: last.key !== null, error: null }))
    return send()
  }, [send])
  const reload = useCallback(() => void load(), [load])
  useOnReconnect(reload)
  const look = useCallback(() => {
    if (!underway.current) void send(true)
  }, [send])
  const data = shown.data ?? null
  const everyMs = typeof every === 'function' ? every(data) : every
  usePolling(look, everyMs !== null, everyMs ?? 0)

  const { pending } = shown
  const isKnown = shown.data !== undefined
  // What is there stays, is asked for again by itself, and the window says over every screen that it is offline.
  const { online } = useConnectivity()
  const error = isKnown && !online ? null : shown.error
  return {
    data,
    loading: pending && !isKnown,
    refreshing: pending && isKnown,
    remembered: shown.remembered,
    error: error?.message ?? null,
    errorCode: error?.code ?? null,
    errorWay: wayOf(error),
    clearError: useCallback(() => setShown(last => ({ ...last, error: null })), []),
    updatedAt: shown.updatedAt,
    reload,
    look,
    load,
    set,
  }
}
