/**
 * Lets the keys 1 to 9 choose the option with that number, wherever the focus is. They do nothing while the user types,
 * or while a dialog or a menu is open.
 */
import { useEffect, useEffectEvent } from 'react'

const TEXT_FIELD = 'input:not([type="radio"], [type="checkbox"]), textarea, select, [contenteditable]'
const LAYER = '[data-layer="dialog"], [popover]:popover-open'

/** When several components want the keys, only the latest gets them. */
const listeners: ((index: number) => void)[] = []

function chooseByKey(event: KeyboardEvent) {
  if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return
  if (!/^[1-9]$/.test(event.key) || document.activeElement?.matches(TEXT_FIELD)) return
  if (document.querySelector(LAYER)) return
  listeners.at(-1)?.(Number(event.key) - 1)
}

export function useNumberKeys(choose: (index: number) => void) {
  const callChoose = useEffectEvent(choose)
  useEffect(() => {
    const listener = (index: number) => callChoose(index)
    if (listeners.push(listener) === 1) document.addEventListener('keydown', chooseByKey)
    return () => {
      listeners.splice(listeners.indexOf(listener), 1)
      if (listeners.length === 0) document.removeEventListener('keydown', chooseByKey)
    }
  }, [])
}
