/**
 * Where a bar has no room for everything, buttons give their words away first, one after the other until the rest fits:
 * the icon stays, the words become its tooltip.
 */
import { type RefObject, useLayoutEffect } from 'react'

const isCut = (element: Element) => element.scrollWidth > element.clientWidth + 1

/** `wordsSelector` finds the texts in the bar that have to stay whole, `buttonsSelector` the buttons that can do without theirs. */
export function useRoomForWords(
  bar: RefObject<HTMLElement | null>,
  wordsSelector: string,
  buttonsSelector: string,
) {
  useLayoutEffect(() => {
    const barElement = bar.current!
    /** The tooltips that were set here. One that a button has anyway, such as why it is off, isn't touched. */
    const tooltipsSet = new WeakMap<HTMLElement, string>()

    const restoreWords = () => {
      for (const button of barElement.querySelectorAll<HTMLElement>('[data-icon-only]')) {
        delete button.dataset.iconOnly
        if (button.title === tooltipsSet.get(button)) button.removeAttribute('title')
      }
    }
    const shorten = (button: HTMLElement) => {
      button.dataset.iconOnly = ''
      tooltipsSet.delete(button)
      if (button.title || !button.textContent) return
      button.title = button.textContent
      tooltipsSet.set(button, button.title)
    }

    const arrange = () => {
      // React may use the element of a shortened button for another one, which has to keep its words.
      restoreWords()
      const texts = [...barElement.querySelectorAll(wordsSelector)]
      for (const button of barElement.querySelectorAll<HTMLElement>(`${buttonsSelector}:has(> svg)`)) {
        if (!texts.some(isCut)) break
        if (button.textContent) shorten(button)
      }
      // What was changed here is no reason to begin anew.
      contentObserver.takeRecords()
    }

    const contentObserver = new MutationObserver(arrange)
    contentObserver.observe(barElement, {
      childList: true,
      characterData: true,
      subtree: true,
      attributeFilter: ['title', 'data-variant'],
    })
    // Only the bar itself is watched: what is in it changes its size by being arranged.
    const sizeObserver = new ResizeObserver(arrange)
    sizeObserver.observe(barElement)
    arrange()
    return () => {
      sizeObserver.disconnect()
      contentObserver.disconnect()
    }
  }, [bar, wordsSelector, buttonsSelector])
}
