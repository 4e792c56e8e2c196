/** The word to every open screen that what it shows of the tools may be out of date. */
import { useEffect } from 'react'

const CHANGED = 'plovin:integrations-changed'

export const notifyIntegrationsChanged = () => {
  window.dispatchEvent(new Event(CHANGED))
}

export function useIntegrationsChanged(reload: () => void) {
  useEffect(() => {
    window.addEventListener(CHANGED, reload)
    return () => window.removeEventListener(CHANGED, reload)
  }, [reload])
}
