/** Keeps a text drawn: a frame at a time while something moves, and none while nothing does or nobody sees it. */
import { paint } from './paint'
import { cursorOf, followPointer } from './pointer'
import { advance, newScene, setWord } from './scene'
import type { TechTextSettings } from './settings'
import { drawSprites } from './sprites'
import { layOut, measureOn } from './word'

export interface Animation {
  /** Something has changed that may be seen. */
  wake: () => void
  stop: () => void
}

/** The frame of a letter at the edge needs some room outside, but what stands beside the text is left alone. */
const BLEED = 12

/** The canvas carries the two colors as those of borders that it doesn't have: so the page works them out. */
export function animate(
  container: HTMLElement,
  canvas: HTMLCanvasElement,
  settings: () => TechTextSettings,
): Animation {
  const context = canvas.getContext('2d')
  const scratch = document.createElement('canvas').getContext('2d')
  if (!context || !scratch) return { wake() {}, stop() {} }

  const scene = newScene(matchMedia('(prefers-reduced-motion: reduce)').matches)
  const styles = getComputedStyle(canvas)
  const end = new AbortController()
  const size = { width: 1, height: 1 }
  let request = 0
  let before = 0
  let visible = false
  let laidOut = ''
  let askedFont = ''

  const wake = () => {
    if (request || !visible || end.signal.aborted) return
    // The time asleep doesn't count.
    before = performance.now()
    request = requestAnimationFrame(draw)
  }
  const layOutAgain = () => {
    laidOut = ''
    wake()
  }

  function draw(now: number) {
    const elapsed = Math.min(0.05, Math.max(0.001, (now - before) / 1000))
    before = now
    const current = settings()
    const ratio = Math.min(2, devicePixelRatio)
    const bleed = Math.round(BLEED * ratio)
    resize(ratio, bleed)
    place(current, ratio)
    const more = advance(scene, current, elapsed)
    const cursor = cursorOf(scene, current)
    if (container.style.cursor !== cursor) container.style.cursor = cursor
    context!.fillStyle = context!.strokeStyle = styles.borderBottomColor
    paint({ context: context!, ratio, bleed }, scratch!, scene, current)
    request = more && visible ? requestAnimationFrame(draw) : 0
  }

  /** Gives the canvas as many pixels as the display has there. That empties it, so it happens only before drawing. */
  function resize(ratio: number, bleed: number) {
    const width = Math.round(size.width * ratio) + 2 * bleed
    const height = Math.round(size.height * ratio) + 2 * bleed
    if (canvas.width === width && canvas.height === height) return
    canvas.width = width
    canvas.height = height
    canvas.style.width = `${width / ratio}px`
    canvas.style.height = `${height / ratio}px`
    canvas.style.margin = `${-bleed / ratio}px`
  }

  function place(current: TechTextSettings, ratio: number) {
    const { text, fontWeight, fontSize, letterSpacing, align, dashLength, dashGap, strokeWidth } = current
    const family = current.fontFamily || styles.fontFamily || 'sans-serif'
    const ink = styles.borderTopColor
    const looks = [text, family, fontWeight, fontSize, letterSpacing, align, ink, dashLength, dashGap]
    const key = [...looks, strokeWidth, current.lineStyle, size.width, size.height, ratio].join('\n')
    if (key === laidOut) return
    laidOut = key

    const wanted = `${fontWeight} 64px ${family}`
    if (wanted !== askedFont) {
      askedFont = wanted
      document.fonts.load(wanted, text).then(layOutAgain, layOutAgain)
    }
    const { word, places } = layOut(measureOn(scratch!, current, family), current, size)
    const font = `${fontWeight} ${word.size}px ${family}`
    const letters = places.map(letter => ({
      ...letter,
      ...drawSprites(letter, word.baseline, current, { font, ink, ratio }),
    }))
    setWord(scene, word, letters)
  }

  followPointer(container, scene, settings, wake, end.signal)
  const resizes = new ResizeObserver(() => {
    size.width = Math.max(1, container.clientWidth)
    size.height = Math.max(1, container.clientHeight)
    wake()
  })
  resizes.observe(container)
  const views = new IntersectionObserver(entries => {
    visible = entries.at(-1)!.isIntersecting
    wake()
  })
  views.observe(container)
  const themes = new MutationObserver(wake)
  for (const element of [document.documentElement, document.body]) {
    themes.observe(element, { attributeFilter: ['class', 'style', 'data-theme'] })
  }
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', wake, { signal: end.signal })
  void document.fonts.ready.then(() => {
    scene.fontsReady = true
    layOutAgain()
  })

  return {
    wake,
    stop() {
      end.abort()
      cancelAnimationFrame(request)
      for (const observer of [resizes, views, themes]) observer.disconnect()
      container.style.cursor = ''
    },
  }
}
