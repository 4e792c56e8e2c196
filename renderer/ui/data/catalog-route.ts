/** Whether the window shows the design catalog: only on its own address, and never in a packaged build. */
import { useEffect } from 'react'
import { isCatalogHash, useHash } from '../../catalog/route'
import { sharedValue, useShared } from './shared-value'

/** Asked once in the window's life. */
const allowed = sharedValue<boolean | null>(null)

async function isDevelopmentBuild() {
  try {
    return (await window.plovin?.getAppInfo())?.isPackaged === false
  } catch {
    return false
  }
}

export function useCatalogRoute(): 'off' | 'checking' | 'on' {
  const wanted = isCatalogHash(useHash())
  const answer = useShared(allowed)
  useEffect(() => {
    if (!wanted) return
    if (answer === false) window.location.replace('#/')
    if (answer !== null) return
    let current = true
    void isDevelopmentBuild().then(development => {
      if (current) allowed.set(development)
    })
    return () => {
      current = false
    }
  }, [wanted, answer])
  if (!wanted || answer === false) return 'off'
  return answer ? 'on' : 'checking'
}
