/** Keeps a text drawn: a frame at a time while something moves, and none while nothing does or nobody sees it. */
import { paint } from './paint'
import { cursorOf, followPointer } from './pointer'
import { advance, newScene, setWord } from './scene'
import type { TechTextSettings } from './settings'
import { drawSprites } from './sprites'
import { layOut, measureOn } from './word'

export interface Animation {
  /** Draws again, since something has changed that may be seen. */
  wake: () => void
  stop: () => void
}

/**
 * How far the canvas reaches out of the container on each side, in CSS pixels: enough for the frame around a letter at the
 * edge, and too little to draw over what stands beside the text.
 */
const BLEED = 12

/** The longest step of the animation, in seconds. After a frame that came late, it goes on from where it was. */
const LONGEST_STEP = 0.05

/**
 * The text is drawn in the color of the canvas's top border, and all else in that of its bottom border. It has no borders:
 * in this way the browser turns variables and "currentColor" into colors that can be drawn with.
 */
export function animate(
  container: HTMLElement,
  canvas: HTMLCanvasElement,
  settings: () => TechTextSettings,
): Animation {
  const context = canvas.getContext('2d')
  const scratch = document.createElement('canvas').getContext('2d')
  if (!context || !scratch) return { wake() {}, stop() {} }

  const scene = newScene({ isStill: matchMedia('(prefers-reduced-motion: reduce)').matches })
  const styles = getComputedStyle(canvas)
  const lifetime = new AbortController()
  const containerSize = { width: 1, height: 1 }
  /** Of the next frame. Zero while nothing moves. */
  let frameRequest = 0
  let lastFrameAt = 0
  let isVisible = false
  /** All that the letters' places and pictures depend on, as text. Empty: they have to be made anew. */
  let layoutKey = ''
  let requestedFont = ''

  const wake = () => {
    if (frameRequest || !isVisible || lifetime.signal.aborted) return
    // The time since the last frame was spent at rest, and doesn't count.
    lastFrameAt = performance.now()
    frameRequest = requestAnimationFrame(draw)
  }
  const layOutAgain = () => {
    layoutKey = ''
    wake()
  }

  function draw(now: number) {
    const elapsed = Math.min(LONGEST_STEP, Math.max(0.001, (now - lastFrameAt) / 1000))
    lastFrameAt = now

    const current = settings()
    const ratio = Math.min(2, devicePixelRatio)
    const bleed = Math.round(BLEED * ratio)
    resizeCanvas(ratio, bleed)
    layOutText(current, ratio)
    const isMoving = advance(scene, current, elapsed)

    const cursor = cursorOf(scene, current)
    if (container.style.cursor !== cursor) container.style.cursor = cursor
    context!.fillStyle = styles.borderBottomColor
    context!.strokeStyle = styles.borderBottomColor
    paint({ context: context!, ratio, bleed }, scratch!, scene, current)
    frameRequest = isMoving && isVisible ? requestAnimationFrame(draw) : 0
  }

  /** Gives the canvas as many pixels as the display has there. That empties it, so it happens only before drawing. */
  function resizeCanvas(ratio: number, bleed: number) {
    const width = Math.round(containerSize.width * ratio) + 2 * bleed
    const height = Math.round(containerSize.height * ratio) + 2 * bleed
    if (canvas.width === width && canvas.height === height) return
    canvas.width = width
    canvas.height = height
    canvas.style.width = `${width / ratio}px`
    canvas.style.height = `${height / ratio}px`
    canvas.style.margin = `${-bleed / ratio}px`
  }

  /** Finds the letters' places and draws their pictures, if anything has changed that they depend on. */
  function layOutText(current: TechTextSettings, ratio: number) {
    const { text, fontWeight, fontSize, letterSpacing, align } = current
    const { dashLength, dashGap, strokeWidth, lineStyle } = current
    const family = current.fontFamily || styles.fontFamily || 'sans-serif'
    const ink = styles.borderTopColor
    const { width, height } = containerSize
    const letterLooks = [text, family, fontWeight, fontSize, letterSpacing, align, ink]
    const outlineLooks = [dashLength, dashGap, strokeWidth, lineStyle]
    const key = [...letterLooks, ...outlineLooks, width, height, ratio].join('\n')
    if (key === layoutKey) return
    layoutKey = key

    const neededFont = `${fontWeight} 64px ${family}`
    if (neededFont !== requestedFont) {
      requestedFont = neededFont
      document.fonts.load(neededFont, text).then(layOutAgain, layOutAgain)
    }

    const { word, places } = layOut(measureOn(scratch!, current, family), current, containerSize)
    const font = `${fontWeight} ${word.size}px ${family}`
    const letters = places.map(letter => ({
      ...letter,
      ...drawSprites(letter, word.baseline, current, { font, ink, ratio }),
    }))
    setWord(scene, word, letters)
  }

  followPointer(container, scene, settings, wake, lifetime.signal)

  const resizeObserver = new ResizeObserver(() => {
    containerSize.width = Math.max(1, container.clientWidth)
    containerSize.height = Math.max(1, container.clientHeight)
    wake()
  })
  resizeObserver.observe(container)

  const visibilityObserver = new IntersectionObserver(entries => {
    isVisible = entries.at(-1)!.isIntersecting
    wake()
  })
  visibilityObserver.observe(container)

  // Another theme has other colors.
  const themeObserver = new MutationObserver(wake)
  for (const element of [document.documentElement, document.body]) {
    themeObserver.observe(element, { attributeFilter: ['class', 'style', 'data-theme'] })
  }
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', wake, { signal: lifetime.signal })

  void document.fonts.ready.then(() => {
    scene.fontsReady = true
    layOutAgain()
  })

  return {
    wake,
    stop() {
      lifetime.abort()
      cancelAnimationFrame(frameRequest)
      resizeObserver.disconnect()
      visibilityObserver.disconnect()
      themeObserver.disconnect()
      container.style.cursor = ''
    },
  }
}
