/** Time that passes while a screen is looked at. */
import { useEffect, useEffectEvent, useState } from 'react'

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

/** Calls back whenever the user comes back to the window: others may have been at work meanwhile. */
export function useOnReturn(returned: () => void) {
  const react = useEffectEvent(returned)
  useEffect(() => {
    const onFocus = () => react()
    window.addEventListener('focus', onFocus)
    return () => window.removeEventListener('focus', onFocus)
  }, [])
}

/** Calls `poll` in every period while `active`, but not for a window that nobody sees. */
export function usePolling(poll: () => unknown, active: boolean, everyMs: number) {
  const tick = useEffectEvent(poll)
  useEffect(() => {
    if (!active) return
    const timer = setInterval(() => {
      if (!document.hidden) tick()
    }, everyMs)
    return () => clearInterval(timer)
  }, [active, everyMs])
}
