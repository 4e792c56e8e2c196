/** What a settings page asks for when it opens, and then changes itself. */
import { useEffect, useEffectEvent, useState } from 'react'
import type { Result } from '../../main/core/result'
import { ask, useOnReconnect } from '../ui/data'

export interface FirstLoad<T> {
  data: T | null
  /** What a change has answered. */
  setData: (data: T) => void
  loading: boolean
  load: () => Promise<void>
}

/** `onError` is told why it didn't come, and null as soon as it is asked for again. */
export function useFirstLoad<T>(
  request: () => Promise<Result<T>>,
  failure: string,
  onError: (message: string | null) => void,
  wanted = true,
): FirstLoad<T> {
  const [data, setData] = useState<T | null>(null)
  const [loading, setLoading] = useState(true)

  async function load() {
    setLoading(true)
    const answer = await ask(request, failure)
    setLoading(false)
    if (answer.ok) setData(answer.data)
    else onError(answer.error.message)
  }
  function retry() {
    onError(null)
    return load()
  }
  const first = useEffectEvent(load)
  useEffect(() => {
    if (wanted) void first()
  }, [wanted])
  useOnReconnect(() => {
    if (wanted && !data && !loading) void retry()
  })
  return { data, setData, loading, load: data ? load : retry }
}
