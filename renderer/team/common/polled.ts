/**
 * What others change all the time, kept fresh while somebody looks at it: the last known answer at once, then a new one
 * in every period.
 */
import { useCallback, useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import type { Failure, Result } from '../../../main/core/result'
import {
  apiCacheKey,
  apiCacheScope,
  ask,
  readApiCache,
  trackCachedRefresh,
  useOnReconnect,
  writeApiCache,
} from '../../ui/data'

export interface Polled<T> {
  /** Null until there is an answer; after a failure, the last one. */
  data: T | null
  /** There is nothing to show yet. */
  loading: boolean
  error: Failure | null
  /** When the last answer came, for `liveLabel`. */
  updatedAt: number | null
  reload: () => void
  /** Shows what the user has just changed, until the next answer. */
  set: (data: T) => void
}

/** `id` names the request, such as "team.overview", and `deps` what it asks for. */
export function usePolled<T>(
  id: string,
  request: () => Promise<Result<T>>,
  everyMs: number,
  deps: unknown[] = [],
): Polled<T> {
  const key = apiCacheKey(id, deps)
  const [shown, setShown] = useState(() => known<T>(key))
  const [round, setRound] = useState(0)
  const visible = useVisible()
  if (shown.key !== key) setShown(known<T>(key))

  const load = useEffectEvent(async (isCurrent: () => boolean, first = false) => {
    const scope = apiCacheScope()
    const refreshed = first ? trackCachedRefresh(key) : () => {}
    const answer = await ask(request)
    refreshed()
    if (!isCurrent()) return
    if (answer.ok) writeApiCache(key, answer.data, scope)
    setShown(last =>
      answer.ok
        ? { ...last, data: answer.data, loading: false, error: null, updatedAt: Date.now() }
        : { ...last, loading: false, error: answer.error },
    )
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what begins anew
  useEffect(() => {
    let current = true
    const isCurrent = () => current
    void load(isCurrent, true)
    const timer = visible ? setInterval(() => void load(isCurrent), everyMs) : undefined
    return () => {
      current = false
      clearInterval(timer)
    }
  }, [key, round, visible, everyMs])

  const reload = useCallback(() => setRound(last => last + 1), [])
  const set = useCallback((data: T) => setShown(last => ({ ...last, data, loading: false })), [])
  useOnReconnect(reload)
  const { data, loading, error, updatedAt } = shown
  return { data, loading, error, updatedAt, reload, set }
}

interface Shown<T> extends Omit<Polled<T>, 'reload' | 'set'> {
  key: string
}

function known<T>(key: string): Shown<T> {
  const data = readApiCache<T>(key)
  return { key, data: data ?? null, loading: data === undefined, error: null, updatedAt: null }
}

/** Whether the window can be seen, even if it isn't the one in front. */
export const useVisible = () =>
  useSyncExternalStore(onVisibility, () => document.visibilityState !== 'hidden')

function onVisibility(changed: () => void) {
  document.addEventListener('visibilitychange', changed)
  return () => document.removeEventListener('visibilitychange', changed)
}

export const OVERVIEW_POLL_MS = 20_000

/** Who is there and on what. All screens share one answer. */
export const useTeamOverview = () =>
  usePolled('team.overview', () => window.plovin!.team.overview(), OVERVIEW_POLL_MS)
