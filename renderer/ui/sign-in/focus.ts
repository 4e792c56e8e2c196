/** Where the keyboard stands in a form. */
import { useEffect, useLayoutEffect, useRef } from 'react'

/** For a field that the user is expected to fill in first: `ref={focusFirst}`. */
export const focusFirst = (field: HTMLElement | null) => field?.focus()

/**
 * A field that is disabled while something runs loses the focus, in some browsers before anybody is told; afterwards it has
 * it again.
 */
export function useFocusKept(busy: boolean) {
  const held = useRef<Element>(null)
  useLayoutEffect(() => {
    if (!busy && document.activeElement === document.body) (held.current as HTMLElement | null)?.focus()
  }, [busy])
  useEffect(() => {
    if (busy) return
    const keep = () => {
      held.current = document.activeElement
    }
    keep()
    document.addEventListener('focusin', keep)
    return () => document.removeEventListener('focusin', keep)
  }, [busy])
}
