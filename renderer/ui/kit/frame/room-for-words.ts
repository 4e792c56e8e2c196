/** Where a bar has no room for everything, buttons give their words away first: the icon stays, the words become its tooltip. */
import { type RefObject, useLayoutEffect } from 'react'

const isCut = (element: Element) => element.scrollWidth > element.clientWidth + 1

/** `words` selects what has to stay whole, `buttons` those that can do without theirs. */
export function useRoomForWords(bar: RefObject<HTMLElement | null>, words: string, buttons: string) {
  useLayoutEffect(() => {
    const own = bar.current!
    const arrange = () => {
      const yielding = [...own.querySelectorAll<HTMLElement>(`${buttons}:has(> svg)`)]
      for (const button of yielding) {
        if (button.dataset.iconOnly === 'titled') button.removeAttribute('title')
        delete button.dataset.iconOnly
      }
      if (![...own.querySelectorAll(words)].some(isCut)) return
      for (const button of yielding) {
        if (!button.textContent) continue
        button.dataset.iconOnly = button.title ? '' : 'titled'
        button.title ||= button.textContent
      }
    }
    arrange()
    // Of the bar alone: what is in it changes its size by being arranged.
    const resized = new ResizeObserver(arrange)
    const changed = new MutationObserver(arrange)
    resized.observe(own)
    changed.observe(own, { childList: true, characterData: true, subtree: true })
    return () => {
      resized.disconnect()
      changed.disconnect()
    }
  }, [bar, words, buttons])
}
