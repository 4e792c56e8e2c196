/** A handler that stays the same function, for what isn't drawn again as long as nothing it shows has changed. */
import { useCallback, useLayoutEffect, useRef } from 'react'

/** The function that it returns calls the newest `run`. It is for events and effects, not for the time of drawing. */
export function useStable<Args extends unknown[], Answer>(run: (...args: Args) => Answer) {
  const newest = useRef(run)
  useLayoutEffect(() => {
    newest.current = run
  })
  return useCallback((...args: Args) => newest.current(...args), [])
}
