/**
 * Where a bar has no room for everything, buttons give their words away first, one after the other until the rest fits:
 * the icon stays, the words become its tooltip.
 */
import { type RefObject, useLayoutEffect } from 'react'

const isCut = (element: Element) => element.scrollWidth > element.clientWidth + 1

/** `words` selects what has to stay whole, `buttons` those that can do without theirs. */
export function useRoomForWords(bar: RefObject<HTMLElement | null>, words: string, buttons: string) {
  useLayoutEffect(() => {
    const own = bar.current!
    /** The tooltips that are not the button's own, such as why it is off. */
    const given = new WeakMap<HTMLElement, string>()
    const arrange = () => {
      // One that has to keep its words may stand where another gave them away: the element is the same.
      for (const button of own.querySelectorAll<HTMLElement>('[data-icon-only]')) {
        delete button.dataset.iconOnly
        if (button.title === given.get(button)) button.removeAttribute('title')
      }
      const whole = [...own.querySelectorAll(words)]
      for (const button of own.querySelectorAll<HTMLElement>(`${buttons}:has(> svg)`)) {
        if (!whole.some(isCut)) break
        if (!button.textContent) continue
        button.dataset.iconOnly = ''
        given.delete(button)
        if (button.title) continue
        button.title = button.textContent
        given.set(button, button.title)
      }
      // What was changed here is no reason to begin anew.
      changed.takeRecords()
    }
    const changed = new MutationObserver(arrange)
    changed.observe(own, {
      childList: true,
      characterData: true,
      subtree: true,
      attributeFilter: ['title', 'data-variant'],
    })
    // Only the bar itself is watched: what is in it changes its size by being arranged.
    const resized = new ResizeObserver(arrange)
    resized.observe(own)
    arrange()
    return () => {
      resized.disconnect()
      changed.disconnect()
    }
  }, [bar, words, buttons])
}
