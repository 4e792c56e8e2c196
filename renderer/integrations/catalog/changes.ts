/** Tells every open screen that a tool has been connected, changed or removed, so that it loads the tools again. */
import { useEffect } from 'react'
import { useOnReturn } from '../../ui/data/timers'

const CHANGED = 'plovin:integrations-changed'

export const notifyIntegrationsChanged = () => {
  window.dispatchEvent(new Event(CHANGED))
}

/**
 * Calls `reload` when tools have changed. It does so too when the user comes back to the window, because colleagues
 * and other windows connect tools as well.
 */
export function useIntegrationsChanged(reload: () => void) {
  useEffect(() => {
    window.addEventListener(CHANGED, reload)
    return () => window.removeEventListener(CHANGED, reload)
  }, [reload])
  useOnReturn(reload)
}
