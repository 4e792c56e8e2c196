/** Around each first screen: a new version of the application has proved itself once one stands. */
import { type ReactNode, useEffect } from 'react'

/** What fails over the first answers that it shows doesn't stand. */
const STANDS_AFTER_MS = 1000

export function FirstScreen({ children }: { children: ReactNode }) {
  useEffect(() => {
    const timer = setTimeout(() => window.plovin?.updates.tellScreen(true), STANDS_AFTER_MS)
    return () => clearTimeout(timer)
  }, [])
  return children
}
