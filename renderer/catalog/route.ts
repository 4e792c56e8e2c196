/** Where the design catalog is found. Stands apart from the catalog, so that asking for the way doesn't load it. */
import { useSyncExternalStore } from 'react'

export const CATALOG_HASH = '#/__catalog'

export const isCatalogHash = (hash: string) => hash === CATALOG_HASH || hash.startsWith(`${CATALOG_HASH}/`)

/** The section that the hash selects, as it is written there; none selects all. */
export const catalogSection = (hash: string): string | null =>
  (isCatalogHash(hash) && hash.slice(CATALOG_HASH.length + 1)) || null

const onHashChange = (notify: () => void) => {
  window.addEventListener('hashchange', notify)
  return () => window.removeEventListener('hashchange', notify)
}

/** The window's location hash, with its "#". */
export const useHash = () => useSyncExternalStore(onHashChange, () => window.location.hash)
