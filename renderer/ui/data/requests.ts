/** Loading what a screen shows: the cached answer at once, the fresh one behind it, and again after being offline. */
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import type { Result } from '../../../main/core/result'
import { useOnReconnect } from './connectivity'
import {
  apiCacheKey,
  apiCacheScope,
  dropApiCache,
  readApiCache,
  trackCachedRefresh,
  writeApiCache,
} from './response-cache'

const NO_DATA = 'Couldn’t load the data.'

/** The answer to a request; one that never comes is a failure with this message. */
export async function ask<T>(request: () => Promise<Result<T>>, failure = NO_DATA): Promise<Result<T>> {
  try {
    return await request()
  } catch {
    return { ok: false, error: { code: 'internal_error', message: failure } }
  }
}

export type Settled<T> = { ok: true; data: T } | { ok: false; error: string }

export async function settle<T>(request: () => Promise<Result<T>>, fallback?: string): Promise<Settled<T>> {
  const result = await ask(request, fallback)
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

export interface Loaded<T> {
  data: T | null
  /** There is nothing to show yet. */
  loading: boolean
  /** What is shown is being asked for again. */
  refreshing: boolean
  error: string | null
  reload: () => void
}

/**
 * `id` names the request, such as "pipeline.getProject", and `deps` what it asks for. When only `asOf` changes, the
 * same is asked for again, and what is shown stays until there is an answer.
 */
export const useApi = <T>(
  id: string,
  request: () => Promise<Result<T>>,
  deps: unknown[] = [],
  asOf?: string,
): Loaded<T> => useCachedRequest(apiCacheKey(id, deps), request, undefined, asOf)

interface Shown<T> {
  key: string
  asOf: string | undefined
  /** Undefined until there is an answer. */
  data: T | undefined
  pending: boolean
  error: string | null
}

/** For requests whose answer is cached under a key that others know too. */
export function useCachedRequest<T>(
  key: string,
  request: () => Promise<Result<T>>,
  fallback?: string,
  asOf?: string,
): Loaded<T> {
  const begin = (): Shown<T> => ({ key, asOf, data: readApiCache<T>(key), pending: true, error: null })
  const [shown, setShown] = useState(begin)
  const [round, setRound] = useState(0)
  if (shown.key !== key) setShown(begin())
  else if (shown.asOf !== asOf) setShown({ ...shown, asOf, pending: true, error: null })

  const load = useEffectEvent(async (isCurrent: () => boolean) => {
    const scope = apiCacheScope()
    const refreshed = trackCachedRefresh(key)
    const result = await ask(request, fallback)
    refreshed()
    if (!isCurrent()) return
    // What was deleted isn't shown any more; after any other failure the last answer is the best there is.
    const gone = !result.ok && result.error.code === 'not_found'
    if (result.ok) writeApiCache(key, result.data, scope)
    else if (gone) dropApiCache(key, scope)
    setShown(last => ({
      ...last,
      data: result.ok ? result.data : gone ? undefined : last.data,
      pending: false,
      error: result.ok ? null : result.error.message,
    }))
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what loads anew
  useEffect(() => {
    let current = true
    void load(() => current)
    return () => {
      current = false
    }
  }, [key, asOf, round])

  const reload = useCallback(() => {
    setShown(last => ({ ...last, pending: true, error: null }))
    setRound(last => last + 1)
  }, [])
  useOnReconnect(reload)

  const known = shown.data !== undefined
  return {
    data: shown.data ?? null,
    loading: shown.pending && !known,
    refreshing: shown.pending && known,
    error: shown.error,
    reload,
  }
}
