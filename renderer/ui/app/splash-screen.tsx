/** Fills the window while it isn't known yet what to show. */
import { type ComponentType, useEffect, useLayoutEffect, useState } from 'react'
import { Brand, cx, dragRegion, noDragRegion } from '../kit'
import styles from './splash-screen.module.css'

/** The logo is shown after this time: most waits are shorter than it takes to read one. */
const LOGO_MS = 150

/** Since when a splash has been shown. Each gate has one of its own, and they follow each other without a gap. */
let shownSince: number | null = null

/** For how many milliseconds splashes had been shown when this one came. */
function useShownBefore(): number {
  const [earlierMs] = useState(() => (shownSince === null ? 0 : performance.now() - shownSince))
  useLayoutEffect(() => {
    shownSince = performance.now() - earlierMs
    return () => {
      shownSince = null
    }
  }, [earlierMs])
  return earlierMs
}

/** The decoration under the logo, once it has been loaded. */
let PlatformLockup: ComponentType | null = null

/**
 * The decoration, once somebody has waited long enough to see it. It doesn't come through `lazy`: after each fallback React
 * holds back whatever else has loaded, and here that would be the first screen.
 */
function useLockup(shownBefore: number): ComponentType | null {
  const [Lockup, setLockup] = useState(() => (shownBefore < LOGO_MS ? null : PlatformLockup))
  useEffect(() => {
    let isGone = false
    const timer = setTimeout(async () => {
      try {
        PlatformLockup = (await import('../../onboarding/tech-text/platform-lockup')).PlatformLockup
        if (!isGone) setLockup(() => PlatformLockup)
      } catch {
        // The window works without its decoration.
      }
    }, LOGO_MS - shownBefore)
    return () => {
      isGone = true
      clearTimeout(timer)
    }
  }, [shownBefore])
  return Lockup
}

export function SplashScreen() {
  const shownBefore = useShownBefore()
  const Lockup = useLockup(shownBefore)
  return (
    <div
      role="status"
      aria-label="Loading"
      data-testid="splash-screen"
      className={cx(styles.splash, dragRegion)}
    >
      <Brand className={styles.logo} style={{ animationDelay: `${LOGO_MS - shownBefore}ms` }} />
      {Lockup && (
        <div className={cx(styles.lockup, noDragRegion)} style={{ animationDelay: `${-shownBefore}ms` }}>
          <Lockup />
        </div>
      )}
    </div>
  )
}
