/** Loads the typefaces that a preview shows. Until they are there, or without a network, the interface’s own stands in. */
import { useEffect, useEffectEvent } from 'react'
import type { BrandFont } from '../../../main/stages/design/identity/records'

const STYLESHEET_URL = 'https://fonts.googleapis.com/css2'
const FAMILY_NAME = /^[A-Za-z0-9][A-Za-z0-9 ]*$/

/** "Inter:400": each is asked for only once while the window is open. */
const loaded = new Set<string>()

function loadFont({ family, weight }: BrandFont) {
  const face = `${family}:${weight}`
  if (!FAMILY_NAME.test(family) || loaded.has(face)) return
  loaded.add(face)
  const link = document.createElement('link')
  link.rel = 'stylesheet'
  link.href = `${STYLESHEET_URL}?family=${encodeURIComponent(family).replaceAll('%20', '+')}:wght@${weight}&display=swap`
  document.head.append(link)
}

export function useGoogleFonts(fonts: readonly BrandFont[]) {
  const allFaces = fonts.map(({ family, weight }) => `${family}:${weight}`).join('|')
  const loadAll = useEffectEvent(() => fonts.forEach(loadFont))
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list is a new one each time, so its text is compared
  useEffect(() => loadAll(), [allFaces])
}

/** For CSS. Quotes and backslashes are left out of the name, since they could end it early. */
export const fontStack = (family: string) => `"${family.replace(/["\\]/g, '')}", var(--font-body)`
