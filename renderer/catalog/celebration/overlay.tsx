/** The layer that plays the cartoon over everything else, and lets go of the window at once when asked to. */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { type CelebrationProps, EggErrorBoundary } from '../../projects/celebration/egg-host'
import { EGG_ID } from '../../projects/celebration/names'
import { cx } from '../../ui/kit/cx'
import { noDragRegion } from '../../ui/kit/drag-region'
import { CelebrationComposition } from './composition'
import { CELEBRATION_GIF } from './effects/footage'
import { DISPLAY_FONT, MONO_FONT } from './effects/theme'
import styles from './overlay.module.css'
import { Player } from './player/player'
import { CARTOON, KATAKANA } from './scenes/texts'
import celebrationSong from './song.mp3'
import { DURATION_IN_FRAMES, FPS, musicVolumeAt } from './timeline'

const SKIP_FADE_MS = 320
const SKIP_BUTTON_DELAY_MS = 1500

const clampSize = (value: number) => (Number.isFinite(value) ? Math.max(1, Math.round(value)) : 1)
const viewportSize = (width: number, height: number) => ({
  width: clampSize(width),
  height: clampSize(height),
})

/**
 * It stays outside the component because Player begins anew when `prepare` is another function. A
 * failure here doesn't stop the cartoon: Player takes it as null and plays on.
 */
async function loadMedia() {
  const picture = new Image()
  picture.src = CELEBRATION_GIF
  // The text given with the display font makes the browser fetch the faces that cover the katakana
  // as well as the Latin ones.
  await Promise.all([
    picture.decode(),
    document.fonts.load(`800 1em ${DISPLAY_FONT}`, `W${KATAKANA}`),
    document.fonts.load(`700 1em ${MONO_FONT}`),
  ])
}

/** The cartoon can end by itself, be skipped, crash or be taken away: `onDone` is called once in any case. */
function useEnding(onDone: () => void) {
  // Keeping the callback in a ref leaves `finish` and `skip` the same functions, so a new `onDone`
  // doesn't set up the listeners and effects again.
  const latestOnDone = useRef(onDone)
  useEffect(() => {
    latestOnDone.current = onDone
  })
  /** `skippedAt` and the timer are there from the moment when somebody skips it. */
  const state = useRef<{ isDone: boolean; skippedAt?: number; fadeTimer?: ReturnType<typeof setTimeout> }>({
    isDone: false,
  })
  const [isClosing, setIsClosing] = useState(false)

  const finish = useCallback(() => {
    if (state.current.isDone) return
    // Set before the callback runs, so a second ending, or one that `onDone` itself sets off,
    // returns at the check above.
    state.current.isDone = true
    clearTimeout(state.current.fadeTimer)
    latestOnDone.current()
  }, [])
  const skip = useCallback(() => {
    // Another click or Escape during the fade neither restarts the timer nor moves `skippedAt`.
    if (state.current.isDone || state.current.fadeTimer) return
    setIsClosing(true)
    state.current.skippedAt = performance.now()
    state.current.fadeTimer = setTimeout(finish, SKIP_FADE_MS)
  }, [finish])
  useEffect(
    () => () => {
      // If the layer goes away in mid-fade, the end is reported now and not when the timer fires;
      // `finish` clears that timer.
      if (state.current.fadeTimer) finish()
    },
    [finish],
  )
  /** From 1 down to 0 while the song fades with the picture. */
  const loudness = useCallback(() => {
    const { skippedAt } = state.current
    // 80 ms after a skip this gives 1 - 80 / 320 = 0.75; from 320 ms on it stays at 0, since a
    // volume can't be negative.
    return skippedAt ? Math.max(0, 1 - (performance.now() - skippedAt) / SKIP_FADE_MS) : 1
  }, [])
  return { isClosing, finish, skip, loudness }
}

/** Nothing else in the window can be reached, and whoever had the focus gets it back. */
function useWindowToItself(layer: React.RefObject<HTMLElement | null>) {
  useLayoutEffect(() => {
    // Noted before the others turn inert, because that and the focus call below move the focus
    // away.
    const focused = document.activeElement
    // Siblings that are inert already are left out, so the cleanup doesn't free something that was
    // locked before.
    const others = [...document.body.children].filter(
      child => child !== layer.current && !child.hasAttribute('inert'),
    )
    for (const other of others) other.setAttribute('inert', '')
    layer.current?.focus({ preventScroll: true })
    return () => {
      // Inert has to go first: an element inside an inert tree can't take the focus.
      for (const other of others) other.removeAttribute('inert')
      if (focused instanceof HTMLElement && focused.isConnected) focused.focus({ preventScroll: true })
    }
  }, [layer])
}

function useSizeOf(layer: React.RefObject<HTMLElement | null>) {
  const [size, setSize] = useState(() => viewportSize(window.innerWidth, window.innerHeight))
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const next = viewportSize(entry!.contentRect.width, entry!.contentRect.height)
      setSize(now => (now.width === next.width && now.height === next.height ? now : next))
    })
    observer.observe(layer.current!)
    return () => observer.disconnect()
  }, [layer])
  return size
}

export function CelebrationOverlay({ projectName, onDone }: CelebrationProps) {
  const layer = useRef<HTMLDivElement>(null)
  const button = useRef<HTMLButtonElement>(null)
  const { isClosing, finish, skip, loudness } = useEnding(onDone)
  const size = useSizeOf(layer)
  const [showSkip, setShowSkip] = useState(false)
  const [reducedMotion] = useState(() => matchMedia('(prefers-reduced-motion: reduce)').matches)
  // Player begins anew when `song` changes, so this object is kept as long as `loudness` is the
  // same function. Player asks for the volume with each frame it draws, so a skip is heard without
  // a new song object.
  const song = useMemo(
    () => ({ src: celebrationSong, volumeAt: (frame: number) => musicVolumeAt(frame) * loudness() }),
    [loudness],
  )
  useWindowToItself(layer)

  useEffect(() => {
    const timer = setTimeout(() => setShowSkip(true), SKIP_BUTTON_DELAY_MS)
    return () => clearTimeout(timer)
  }, [])
  useEffect(() => {
    if (showSkip) button.current?.focus({ preventScroll: true })
  }, [showSkip])

  // Caught in the capture phase, ahead of handlers deeper in the page. Tab would leave the layer,
  // so it goes to the button, or to the layer while there is no button yet; other keys pass.
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Tab' && event.key !== 'Escape') return
      event.preventDefault()
      event.stopPropagation()
      if (event.key === 'Escape') skip()
      else (button.current ?? layer.current)?.focus({ preventScroll: true })
    }
    document.addEventListener('keydown', onKey, true)
    return () => document.removeEventListener('keydown', onKey, true)
  }, [skip])

  // The portal makes the layer a direct child of the body, and `useWindowToItself` relies on that
  // when it locks the body's other children.
  return createPortal(
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape does the same, wherever the focus is
    <div
      ref={layer}
      role="dialog"
      aria-modal="true"
      aria-label={CARTOON}
      tabIndex={-1}
      data-egg={EGG_ID}
      className={cx(styles.layer, isClosing && styles.closing, noDragRegion)}
      onClick={skip}
    >
      <EggErrorBoundary
        onError={error => {
          console.error(`[eggs] ${CARTOON} crashed; closing the overlay`, error)
          finish()
        }}
      >
        <div aria-hidden="true">
          <Player
            {...size}
            fps={FPS}
            duration={DURATION_IN_FRAMES}
            song={song}
            prepare={loadMedia}
            onEnd={finish}
          >
            <CelebrationComposition projectName={projectName} reducedMotion={reducedMotion} />
          </Player>
        </div>
      </EggErrorBoundary>
      {showSkip && (
        <button
          ref={button}
          type="button"
          aria-label="Skip intro"
          className={styles.skip}
          onClick={event => {
            // Without this the click would also reach the layer and ask to skip a second time.
            event.stopPropagation()
            skip()
          }}
        >
          Skip
        </button>
      )}
    </div>,
    document.body,
  )
}
