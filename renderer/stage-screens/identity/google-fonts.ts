/** Loads the typefaces that a preview shows. Until they are there, or without a network, the interface’s own stands in. */
import { useEffect, useEffectEvent } from 'react'
import type { BrandFont } from '../../../main/stages/design/identity/records'

const SERVICE = 'https://fonts.googleapis.com/css2'
const FAMILY = /^[A-Za-z0-9][A-Za-z0-9 ]*$/

/** For as long as the window is open. */
const loaded = new Set<string>()

function load({ family, weight }: BrandFont) {
  const face = `${family}:${weight}`
  if (!FAMILY.test(family) || loaded.has(face)) return
  loaded.add(face)
  const link = document.createElement('link')
  link.rel = 'stylesheet'
  link.href = `${SERVICE}?family=${encodeURIComponent(family).replaceAll('%20', '+')}:wght@${weight}&display=swap`
  document.head.append(link)
}

export function useGoogleFonts(fonts: readonly BrandFont[]) {
  const wanted = fonts.map(({ family, weight }) => `${family}:${weight}`).join('|')
  const loadAll = useEffectEvent(() => fonts.forEach(load))
  // biome-ignore lint/correctness/useExhaustiveDependencies: other fonts are other words
  useEffect(() => loadAll(), [wanted])
}

export const fontStack = (family: string) => `"${family.replace(/["\\]/g, '')}", var(--font-body)`
