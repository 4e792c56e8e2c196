/**
 * The layers that are open: menus, pop-overs and dialogs, the innermost last. Keys go to the innermost, wherever the
 * focus is, so that Escape in a menu closes the menu and not the dialog under it.
 */
import { type SyntheticEvent, useEffectEvent, useLayoutEffect } from 'react'

/** Answers whether it keeps the key for itself; else the next layer out may have it. */
type TakeKey = (event: KeyboardEvent) => boolean

const layers: TakeKey[] = []

function giveToLayers(event: KeyboardEvent) {
  // The open list of a select closes itself, and an input method ends its own composition.
  if (event.defaultPrevented || event.isComposing || event.target instanceof HTMLOptionElement) return
  layers.findLast(take => take(event))
}

export function useLayer(takeKey: TakeKey) {
  const take = useEffectEvent(takeKey)
  useLayoutEffect(() => {
    const layer: TakeKey = event => take(event)
    if (layers.length === 0) document.addEventListener('keydown', giveToLayers)
    layers.push(layer)
    return () => {
      layers.splice(layers.indexOf(layer), 1)
      if (layers.length === 0) document.removeEventListener('keydown', giveToLayers)
    }
  }, [])
}

const stop = (event: SyntheticEvent) => event.stopPropagation()

/** For a layer's panel: what happens in it is no click, key or submission of the row or form that it was opened from. */
export const keepEvents = {
  onClick: stop,
  onSubmit: stop,
  onKeyUp: stop,
  onKeyDown(event: SyntheticEvent<Element, KeyboardEvent>) {
    event.stopPropagation()
    giveToLayers(event.nativeEvent)
  },
}
