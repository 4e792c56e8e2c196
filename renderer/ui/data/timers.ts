/** Time that passes while a screen is looked at. */
import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'

/** The current time, taken anew in every period while `active`. */
export function useNow(active = true, everyMs = 1000) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!active) return
    setNow(Date.now())
    const timer = setInterval(() => setNow(Date.now()), everyMs)
    return () => clearInterval(timer)
  }, [active, everyMs])
  return now
}

/** Calls back once, so long after `since` has come or changed, if it and the screen are still there. */
export function useLater(since: unknown, afterMs: number, run: () => void) {
  const late = useEffectEvent(run)
  useEffect(() => {
    if (!since) return
    const timer = setTimeout(() => late(), afterMs)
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
  const react = useEffectEvent(returned)
  useEffect(() => {
    const onFocus = () => react()
    window.addEventListener('focus', onFocus)
    return () => window.removeEventListener('focus', onFocus)
  }, [])
}

/** Calls `poll` in every period while `active`, but not for a window that nobody sees: then as soon as it is seen. */
export function usePolling(poll: () => unknown, active: boolean, everyMs: number) {
  const tick = useEffectEvent(poll)
  useEffect(() => {
    if (!active) return
    const look = () => {
      if (document.visibilityState !== 'hidden') tick()
    }
    const timer = setInterval(look, everyMs)
    document.addEventListener('visibilitychange', look)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', look)
    }
  }, [active, everyMs])
}
