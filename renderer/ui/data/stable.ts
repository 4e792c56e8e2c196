/** A handler that stays the same function, for what isn't drawn again as long as nothing it shows has changed. */
import { useCallback, useLayoutEffect, useRef } from 'react'

/** Calls the newest `run`. Not to be called while drawing. */
export function useStable<Args extends unknown[], Answer>(run: (...args: Args) => Answer) {
  const newest = useRef(run)
  useLayoutEffect(() => {
    newest.current = run
  })
  return useCallback((...args: Args) => newest.current(...args), [])
}
