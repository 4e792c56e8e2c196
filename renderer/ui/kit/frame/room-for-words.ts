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
        delete button.dataset.iconOnly
        // A tooltip that says more is the button's own, such as why it is off.
        if (button.title === button.textContent) button.removeAttribute('title')
      }
      if ([...own.querySelectorAll(words)].some(isCut)) {
        for (const button of yielding) {
          if (!button.textContent) continue
          button.dataset.iconOnly = ''
          button.title ||= button.textContent
        }
      }
      // What was changed here is no reason to begin anew.
      changed.takeRecords()
    }
    const changed = new MutationObserver(arrange)
    changed.observe(own, { childList: true, characterData: true, subtree: true, attributeFilter: ['title'] })
    // Of the bar alone: what is in it changes its size by being arranged.
    const resized = new ResizeObserver(arrange)
    resized.observe(own)
    arrange()
    return () => {
      resized.disconnect()
      changed.disconnect()
    }
  }, [bar, words, buttons])
}
