/** The word to every open screen that what it shows of the tools may be out of date. */
import { useEffect } from 'react'
import { useOnReturn } from '../../ui/data/timers'

const CHANGED = 'plovin:integrations-changed'

export const notifyIntegrationsChanged = () => {
  window.dispatchEvent(new Event(CHANGED))
}

/** Also when the user comes back to the window: tools are connected in other windows and by colleagues, too. */
export function useIntegrationsChanged(reload: () => void) {
  useEffect(() => {
    window.addEventListener(CHANGED, reload)
    return () => window.removeEventListener(CHANGED, reload)
  }, [reload])
  useOnReturn(reload)
}
