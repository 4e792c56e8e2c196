/** Stands around each screen that can be the first: after an update, the new version counts as working once one is shown. */
import { type ReactNode, useEffect } from 'react'

/** A screen may still fail over the first answers that it shows: so long it has to last. */
const STANDS_AFTER_MS = 1000

export function FirstScreen({ children }: { children: ReactNode }) {
  useEffect(() => {
    // True: a screen is shown, and no error in its place.
    const timer = setTimeout(() => window.plovin?.updates.tellScreen(true), STANDS_AFTER_MS)
    return () => clearTimeout(timer)
  }, [])
  return children
}
