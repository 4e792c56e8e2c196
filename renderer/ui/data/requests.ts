/**
 * The ways to the main process: `useApi` for what a screen shows, `useAction` for what the user starts, and `ask` for a
 * single answer.
 */
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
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

/** Says the same in the settings and the welcome, where there is no talk of an executor. */
export const NO_ANSWER_FROM_APP = 'Something went wrong talking to the app.'
const NO_DATA = 'Couldn’t load the data.'

/** The answer to a request. When none comes, that is a failure with the message `failure`. */
export async function ask<T>(request: () => Promise<Result<T>>, failure = NO_DATA): Promise<Result<T>> {
  try {
    return await request()
  } catch {
    return { ok: false, error: { code: 'internal_error', message: failure } }
  }
}

/** Makes a request of a channel that answers with the value itself, and not with a `Result`. */
export const asResult =
  <T>(request: () => Promise<T>) =>
  async (): Promise<Result<T>> => ({ ok: true, data: await request() })

type Settled<T> = { ok: true; data: T } | { ok: false; error: string }

/** As `ask`, for those who need only the error's message. */
export async function settle<T>(request: () => Promise<Result<T>>): Promise<Settled<T>> {
  const result = await ask(request)
  return result.ok ? result : { ok: false, error: result.error.message }
}

/**
 * What the user starts and waits for, one thing at a time. `busy` names what is going on, and `error` says why the last one has
 * failed, until the next begins.
 */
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
  /** For what others change, too: how often it is asked for again while the window can be seen. Null: only when needed. */
  everyMs?: number | null | ((data: T | null) => number | null)
  /** The error's message when there is no answer at all. */
  failure?: string
  /** Whether the last answer is kept on disk, to be there at once when the screen opens again. By itself it is. */
  keep?: boolean
  /**
   * Listens to what the main process pushes, and returns how to stop. With pushes, an answer says how things stand when it is
   * sent, as a push does: whatever comes last is the newest. Without them, an answer that was on its way when something newer
   * was asked for or set is dropped.
   */
  follow?: (take: (data: T) => void) => (() => void) | undefined
}

export interface Loaded<T> {
  /** Null until there is an answer; after a failure, the last one. */
  data: T | null
  /** There is nothing to show yet, and an answer is on its way. */
  loading: boolean
  /** Something is shown, and is being asked for again, by the user or for a change. */
  refreshing: boolean
  /** What is shown is from an earlier visit. */
  remembered: boolean
  error: string | null
  errorCode: string | null
  /** Where the user can mend what the error tells. Null: there is no such place. */
  errorWay: WayOn | null
  clearError: () => void
  /** When the last answer or push came, in milliseconds since 1970. */
  updatedAt: number | null
  /** Asks for it again, as a user does who presses "Try again". */
  reload: () => void
  /** Asks for it again without showing that. While an answer is on its way, it does nothing. */
  look: () => void
  /** As `reload`, for those who wait for the answer. Null: there is none, or a newer one. */
  load: () => Promise<T | null>
  /** Shows what the user has changed, or what the change was answered with. */
  set: (next: Next<T>) => void
}

type Next<T> = T | ((last: T | null) => T)

interface Shown<T> {
  /** Names what is asked for. Null: nothing is. */
  key: string | null
  asOf: string | undefined
  /** Undefined until there is an answer. */
  data: T | undefined
  remembered: boolean
  /** An answer is on its way. */
  pending: boolean
  error: Failure | null
  updatedAt: number | null
}

/** What is shown until the first answer comes: what an earlier visit has left, where that is kept. */
function beforeAnswer<T>(key: string | null, asOf: string | undefined, keep: boolean): Shown<T> {
  const data = key !== null && keep ? readApiCache<T>(key) : undefined
  const remembered = data !== undefined
  return { key, asOf, data, remembered, pending: key !== null, error: null, updatedAt: null }
}

/** Where new data comes from: an answer, a push of the main process, or this screen itself. */
type Source = 'answered' | 'pushed' | 'set'

function withData<T>(last: Shown<T>, next: Next<T>, source: Source): Shown<T> {
  const data = reuse(last.data, next instanceof Function ? next(last.data ?? null) : next)
  const isSettled = !last.remembered && !last.pending && !last.error
  // Most of what is pushed while a stage works changes nothing here, and then nothing need be drawn again.
  if (source !== 'answered' && data === last.data && isSettled) return last
  const updatedAt = source === 'set' ? last.updatedAt : Date.now()
  return { ...last, data, remembered: false, pending: false, error: null, updatedAt }
}

/** Tells which answers on their way still count: those that were asked for since the last call of `outdate`. */
function useRequestsUnderway() {
  const [requests] = useState(() => {
    let period = 0
    let underway = 0
    return {
      outdate() {
        period += 1
        underway = 0
      },
      /** To be called when something is asked for. The function that it returns is for the answer, and tells whether that counts. */
      begin() {
        const ownPeriod = period
        underway += 1
        return () => {
          if (ownPeriod !== period) return false
          underway -= 1
          return true
        }
      },
      hasAny: () => underway > 0,
    }
  })
  return requests
}

/**
 * What a screen shows of the main process, from the last known answer to the newest. `id` names the request, such as
 * "pipeline.getProject", and `deps` what it asks for. Without a request nothing is asked, and nothing is there.
 */
export function useApi<T>(
  id: string,
  request: (() => Promise<Result<T>>) | null | undefined | false | '',
  deps: unknown[] = [],
  { asOf, everyMs: period = null, failure, keep = true, follow }: LoadOptions<T> = {},
): Loaded<T> {
  const keyOfRequest = deps.length ? apiCacheKey(id, deps) : id
  const key = request ? keyOfRequest : null
  const [shown, setShown] = useState(() => beforeAnswer<T>(key, asOf, keep))
  if (shown.key !== key) setShown(beforeAnswer(key, asOf, keep))
  else if (shown.asOf !== asOf) setShown({ ...shown, asOf, pending: true, error: null })

  const requests = useRequestsUnderway()

  const send = useStable(async ({ quietly = false } = {}): Promise<T | null> => {
    if (!request || key === null) return null
    if (!follow) requests.outdate()
    const isStillWanted = requests.begin()
    const scope = apiCacheScope()
    const endRefresh = quietly ? undefined : trackCachedRefresh(key)
    const answer = await ask(request, failure)
    endRefresh?.()
    if (!isStillWanted()) return null

    if (!answer.ok) {
      // What was deleted isn't shown any more; after any other failure the last answer is the best there is.
      const isDeleted = answer.error.code === 'not_found'
      if (isDeleted) dropApiCache(key, scope)
      setShown(last => ({
        ...last,
        data: isDeleted ? undefined : last.data,
        pending: false,
        error: answer.error,
      }))
      return null
    }
    if (keep) writeApiCache(key, answer.data, scope)
    setShown(last => withData(last, answer.data, 'answered'))
    return answer.data
  })

  const take = useStable((next: Next<T>, source: Source) => {
    if (!follow) requests.outdate()
    setShown(last => withData(last, next, source))
  })
  const set = useCallback((next: Next<T>) => take(next, 'set'), [take])

  const listen = useEffectEvent(() => follow?.(data => take(data, 'pushed')))
  /** Pushes aren't kept one by one, but the last one is: it is there when the user comes back without a connection. */
  const keepLastPush = useEffectEvent((keyBefore: string, scope: string) => {
    if (follow && keep && shown.key === keyBefore && shown.data !== undefined && !shown.remembered) {
      writeApiCache(keyBefore, shown.data, scope)
    }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what loads anew
  useEffect(() => {
    if (key === null) return
    const scope = apiCacheScope()
    const leave = () => keepLastPush(key, scope)
    const stopListening = listen()
    window.addEventListener('pagehide', leave)
    void send()
    return () => {
      window.removeEventListener('pagehide', leave)
      leave()
      stopListening?.()
      requests.outdate()
    }
  }, [key, asOf])

  const load = useCallback(() => {
    setShown(last => ({ ...last, pending: last.key !== null, error: null }))
    return send()
  }, [send])
  const reload = useCallback(() => void load(), [load])
  useOnReconnect(reload)
  const look = useCallback(() => {
    if (!requests.hasAny()) void send({ quietly: true })
  }, [send, requests])
  const everyMs = typeof period === 'function' ? period(shown.data ?? null) : period
  usePolling(look, { everyMs: everyMs ?? 0, isActive: everyMs !== null })

  const clearError = useCallback(() => setShown(last => ({ ...last, error: null })), [])
  const { online } = useConnectivity()
  return { ...loadedOf(shown, online), clearError, reload, look, load, set }
}

function loadedOf<T>({ data, pending, remembered, error, updatedAt }: Shown<T>, online: boolean) {
  const hasData = data !== undefined
  // Offline, a screen with data needs no error: the window says so over every screen, and it is asked for again by itself.
  const shownError = hasData && !online ? null : error
  return {
    data: data ?? null,
    loading: pending && !hasData,
    refreshing: pending && hasData,
    remembered,
    error: shownError?.message ?? null,
    errorCode: shownError?.code ?? null,
    errorWay: wayOf(shownError),
    updatedAt,
  }
}
