/** Whether the window shows the design catalog: only on its own address, and never in a packaged build. */
import { useEffect } from 'react'
import { isCatalogHash, useHash } from '../../catalog/route'
import { sharedValue, useShared } from './shared-value'

/** Whether this build has a catalog. Null until the main process has been asked, once in the window's life. */
const catalogAllowed = sharedValue<boolean | null>(null)

async function isDevelopmentBuild() {
  try {
    return (await window.plovin?.getAppInfo())?.isPackaged === false
  } catch {
    return false
  }
}

export function useCatalogRoute(): 'off' | 'checking' | 'on' {
  const isCatalogAddress = isCatalogHash(useHash())
  const isAllowed = useShared(catalogAllowed)
  useEffect(() => {
    if (!isCatalogAddress) return
    if (isAllowed === false) window.location.replace('#/')
    if (isAllowed !== null) return

    let isMounted = true
    void isDevelopmentBuild().then(development => {
      if (isMounted) catalogAllowed.set(development)
    })
    return () => {
      isMounted = false
    }
  }, [isCatalogAddress, isAllowed])
  if (!isCatalogAddress || isAllowed === false) return 'off'
  return isAllowed ? 'on' : 'checking'
}
