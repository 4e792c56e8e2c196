/** What the pointer does to a text: the focus follows it, and letters are dragged and kicked. */
import { kicksFrom, letterAt } from './letters'
import type { Scene } from './scene'
import type { TechTextSettings } from './settings'

/** A press that lasts longer than this, or moves further, drags and isn't a click. */
const LONGEST_CLICK_MS = 450
const LONGEST_CLICK_WAY_PX = 6

export function followPointer(
  container: HTMLElement,
  scene: Scene,
  settings: () => TechTextSettings,
  wake: () => void,
  signal: AbortSignal,
) {
  const { pointer } = scene
  /** The last one: where on the screen, when, and on which letter, or -1. */
  let press = { x: 0, y: 0, time: 0, index: -1 }

  const on = (type: keyof GlobalEventHandlersEventMap, handle: (event: PointerEvent) => void) =>
    container.addEventListener(
      type,
      event => {
        // Of several fingers only the first one counts.
        if (!(event instanceof PointerEvent) || !event.isPrimary) return
        handle(event)
        wake()
      },
      { passive: true, signal },
    )

  const follow = (event: PointerEvent) => {
    const { left, top } = container.getBoundingClientRect()
    pointer.x = event.clientX - left
    pointer.y = event.clientY - top
    pointer.isInside = true
  }
  on('pointerenter', follow)
  on('pointermove', follow)
  on('pointerleave', () => {
    if (scene.draggedIndex < 0) pointer.isInside = false
  })

  on('pointerdown', event => {
    follow(event)
    const canPress = scene.introProgress === 1 && event.button === 0
    const index = canPress ? letterAt(scene.letters, scene.word, pointer) : -1
    press = { x: event.clientX, y: event.clientY, time: event.timeStamp, index }

    const letter = scene.letters[index]
    if (!letter || !settings().draggable) return
    scene.draggedIndex = index
    scene.grab = { x: pointer.x - letter.offset.x, y: pointer.y - letter.offset.y }
    container.setPointerCapture(event.pointerId)
  })

  const letGo = (event: PointerEvent) => {
    if (scene.draggedIndex < 0) return
    scene.draggedIndex = -1
    const { left, right, top, bottom } = container.getBoundingClientRect()
    const { clientX: x, clientY: y } = event
    pointer.isInside = x >= left && x < right && y >= top && y < bottom
  }
  on('pointercancel', letGo)
  on('pointerup', event => {
    letGo(event)
    const way = Math.hypot(event.clientX - press.x, event.clientY - press.y)
    const isClick = way < LONGEST_CLICK_WAY_PX && event.timeStamp - press.time < LONGEST_CLICK_MS
    if (!isClick || press.index < 0 || !settings().clickKick || scene.isStill) return
    const kicks = kicksFrom(press.index, {
      letterCount: scene.letters.length,
      fontSize: scene.word.size,
      now: scene.clock,
    })
    scene.kicks.push(...kicks)
  })
}

/** The CSS cursor over the text. Empty: the usual one. */
export function cursorOf(scene: Scene, settings: TechTextSettings): string {
  const { draggedIndex, focusIndex, pointer, introProgress } = scene
  if (draggedIndex >= 0) return 'grabbing'
  if (focusIndex < 0 || !pointer.isInside || introProgress < 1) return ''
  if (settings.draggable) return 'grab'
  return settings.clickKick ? 'pointer' : ''
}
