/** Counts down the time until something can be tried again. */
import { useEffect, useState } from 'react'

/**
 * Rounded up, so that 0 appears only when the moment has come: 1200 ms left give 2. Past moments
 * give 0, not a negative number.
 */
const secondsUntil = (at: number) => Math.max(0, Math.ceil((at - Date.now()) / 1000))

export function useSecondsUntil(at: number): number {
  const [seconds, setSeconds] = useState(() => secondsUntil(at))
  useEffect(() => {
    const count = () => setSeconds(secondsUntil(at))
    // Counts at once when `at` changes; otherwise the old number would stand until the first tick,
    // a second later.
    count()
    const timer = setInterval(count, 1000)
    return () => clearInterval(timer)
  }, [at])
  return seconds
}

/** 59 s; 2 min; 2 min 5 s */
export function formatWait(seconds: number): string {
  if (seconds < 60) return `${seconds} s`
  const restSeconds = seconds % 60
  const minutes = `${Math.floor(seconds / 60)} min`
  return restSeconds ? `${minutes} ${restSeconds} s` : minutes
}
