/** The keys 1 to 9 choose the option with that number, wherever the focus is, unless somebody writes or works in a layer. */
import { useEffect, useEffectEvent } from 'react'

const WRITING = 'input:not([type="radio"], [type="checkbox"]), textarea, select, [contenteditable]'
const LAYER = '[data-layer="dialog"], [popover]:popover-open'

/** Where several want the keys, only the one that came last gets them. */
const listening: ((index: number) => void)[] = []

function give(event: KeyboardEvent) {
  if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return
  if (!/^[1-9]$/.test(event.key) || document.activeElement?.matches(WRITING)) return
  if (document.querySelector(LAYER)) return
  listening.at(-1)?.(Number(event.key) - 1)
}

export function useNumberKeys(choose: (index: number) => void) {
  const chosen = useEffectEvent(choose)
  useEffect(() => {
    const own = (index: number) => chosen(index)
    if (listening.push(own) === 1) document.addEventListener('keydown', give)
    return () => {
      listening.splice(listening.indexOf(own), 1)
      if (listening.length === 0) document.removeEventListener('keydown', give)
    }
  }, [])
}
