/** How whoever opens a tool's panel learns that something typed there isn't saved, and asks before it is lost. */
import { createContext, useCallback, useContext, useEffect, useState } from 'react'

/** Is called with 1 by each form that gets something to save, and with -1 once it is saved or given up. */
export const UnsavedFormsContext = createContext<(change: 1 | -1) => void>(() => {})

/** For whoever opens the panel: whether it has such a form, and what the forms are to call. */
export function useUnsavedForms() {
  const [count, setCount] = useState(0)
  const change = useCallback((by: 1 | -1) => setCount(last => last + by), [])
  return { hasUnsaved: count > 0, change }
}

/** For a form. */
export function useTellUnsaved(isUnsaved: boolean) {
  const change = useContext(UnsavedFormsContext)
  useEffect(() => {
    if (!isUnsaved) return
    change(1)
    return () => change(-1)
  }, [isUnsaved, change])
}
