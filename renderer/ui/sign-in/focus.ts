/** Where the keyboard stands in a form. */
import { useLayoutEffect, useRef } from 'react'

/** For a field that the user is expected to fill in first: `ref={focusFirst}`. */
export const focusFirst = (field: HTMLElement | null) => field?.focus()

/** A field that is disabled while something runs loses the focus; afterwards it has it again. */
export function useFocusKept(busy: boolean) {
  const held = useRef<Element>(null)
  useLayoutEffect(() => {
    if (busy) held.current = document.activeElement
    else if (document.activeElement === document.body) (held.current as HTMLElement | null)?.focus()
  }, [busy])
}
