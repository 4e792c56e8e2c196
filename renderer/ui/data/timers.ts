/** Time that passes while a screen is looked at. */
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'

interface ClockOptions {
  /** False: the time stands still, and nothing is drawn for it. */
  isRunning?: boolean
  everyMs?: number
}

/** The current time, taken anew in every period. */
export function useNow({ isRunning = true, everyMs = 1000 }: ClockOptions = {}) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!isRunning) return
    setNow(Date.now())
    const timer = setInterval(() => setNow(Date.now()), everyMs)
    return () => clearInterval(timer)
  }, [isRunning, everyMs])
  return now
}

/** Calls `run` once, `afterMs` after `since` has got its value. Another value begins the time anew, and an empty one ends it. */
export function useLater(since: unknown, afterMs: number, run: () => void) {
  const callBack = useEffectEvent(run)
  useEffect(() => {
    if (!since) return
    const timer = setTimeout(() => callBack(), afterMs)
    return () => clearTimeout(timer)
  }, [since, afterMs])
}

/** Whether the value has stayed the same for a while: nobody is asked about what is still being typed. */
export function useSettled(value: string, afterMs: number): boolean {
  const [settled, setSettled] = useState<string | null>(null)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(value), afterMs)
    return () => clearTimeout(timer)
  }, [value, afterMs])
  return settled === value
}

/** Whether the window can be seen, even if it isn't the one in front. */
export const useVisible = () =>
  useSyncExternalStore(onVisibility, () => document.visibilityState !== 'hidden')

function onVisibility(changed: () => void) {
  document.addEventListener('visibilitychange', changed)
  return () => document.removeEventListener('visibilitychange', changed)
}

/** Calls back whenever the user comes back to the window: others may have been at work meanwhile. */
export function useOnReturn(returned: () => void) {
  const callBack = useEffectEvent(returned)
  useEffect(() => {
    const onFocus = () => callBack()
    window.addEventListener('focus', onFocus)
    return () => window.removeEventListener('focus', onFocus)
  }, [])
}

interface PollingOptions {
  everyMs: number
  /** False: there is nothing to ask for at the moment. */
  isActive?: boolean
}

/** Calls `poll` in every period, but not for a window that nobody sees: then as soon as it is seen. */
export function usePolling(poll: () => unknown, { everyMs, isActive = true }: PollingOptions) {
  const tick = useEffectEvent(poll)
  useEffect(() => {
    if (!isActive) return
    const look = () => {
      if (document.visibilityState !== 'hidden') tick()
    }
    const timer = setInterval(look, everyMs)
    document.addEventListener('visibilitychange', look)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', look)
    }
  }, [isActive, everyMs])
}
