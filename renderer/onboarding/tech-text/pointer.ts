/** What the pointer does to a text: it draws the focus, drags letters and kicks them. */
import { kicksFrom, letterAt } from './letters'
import type { Scene } from './scene'
import type { TechTextSettings } from './settings'

const CLICK_MS = 450
const CLICK_PX = 6

export function followPointer(
  container: HTMLElement,
  scene: Scene,
  settings: () => TechTextSettings,
  wake: () => void,
  signal: AbortSignal,
) {
  const { pointer } = scene
  let press = { x: 0, y: 0, time: 0, letter: -1 }

  const on = (type: keyof GlobalEventHandlersEventMap, run: (event: PointerEvent) => void) =>
    container.addEventListener(
      type,
      event => {
        // A second finger has no say.
        if (!(event instanceof PointerEvent) || !event.isPrimary) return
        run(event)
        wake()
      },
      { passive: true, signal },
    )

  const follow = (event: PointerEvent) => {
    const { left, top } = container.getBoundingClientRect()
    pointer.x = event.clientX - left
    pointer.y = event.clientY - top
    pointer.inside = true
  }
  on('pointerenter', follow)
  on('pointermove', follow)
  on('pointerleave', () => {
    if (scene.dragged < 0) pointer.inside = false
  })

  on('pointerdown', event => {
    follow(event)
    const free = scene.progress === 1 && event.button === 0
    const letter = free ? letterAt(scene.letters, scene.word, pointer) : -1
    press = { x: event.clientX, y: event.clientY, time: event.timeStamp, letter }
    const taken = scene.letters[letter]
    if (!taken || !settings().draggable) return
    scene.dragged = letter
    scene.grab = { x: pointer.x - taken.offset.x, y: pointer.y - taken.offset.y }
    container.setPointerCapture(event.pointerId)
  })

  const letGo = (event: PointerEvent) => {
    if (scene.dragged < 0) return
    scene.dragged = -1
    const { left, right, top, bottom } = container.getBoundingClientRect()
    const { clientX: x, clientY: y } = event
    pointer.inside = x >= left && x < right && y >= top && y < bottom
  }
  on('pointercancel', letGo)
  on('pointerup', event => {
    letGo(event)
    const near = Math.hypot(event.clientX - press.x, event.clientY - press.y) < CLICK_PX
    if (!near || event.timeStamp - press.time >= CLICK_MS) return
    if (press.letter < 0 || !settings().clickKick || scene.still) return
    scene.kicks.push(...kicksFrom(press.letter, scene.letters.length, scene.word.size, scene.pulse))
  })
}

export function cursorOf({ dragged, focus, pointer, progress }: Scene, settings: TechTextSettings): string {
  if (dragged >= 0) return 'grabbing'
  if (focus < 0 || !pointer.inside || progress < 1) return ''
  if (settings.draggable) return 'grab'
  return settings.clickKick ? 'pointer' : ''
}
