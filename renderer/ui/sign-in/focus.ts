/** Which field of a form has the focus, at the start and after waiting. */
import { useEffect, useLayoutEffect, useRef } from 'react'

/** For a field that the user is expected to fill in first: `ref={focusFirst}`. */
export const focusFirst = (field: HTMLElement | null) => field?.focus()

/**
 * Gives a field its focus back that was disabled while something ran. Some browsers take the focus away before `busy` can be acted
 * on, so the last focused field is always remembered.
 */
export function useFocusKept(busy: boolean) {
  const lastFocused = useRef<Element>(null)
  useLayoutEffect(() => {
    if (!busy && document.activeElement === document.body) {
      ;(lastFocused.current as HTMLElement | null)?.focus()
    }
  }, [busy])
  useEffect(() => {
    if (busy) return
    const rememberFocus = () => {
      lastFocused.current = document.activeElement
    }
    rememberFocus()
    document.addEventListener('focusin', rememberFocus)
    return () => document.removeEventListener('focusin', rememberFocus)
  }, [busy])
}
