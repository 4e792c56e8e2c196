/** What the Tab key can reach within a layer, keeping the focus in it, and giving the focus back. */
import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'

const REACHABLE = ['a[href]', 'button', 'input:not([type="hidden"])', 'select', 'textarea', '[tabindex]']
  .map(each => `${each}:not(:disabled, [tabindex="-1"], [inert] *)`)
  .join()

export function focusables(root: Element): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>(REACHABLE)].filter(
    element =>
      (element.checkVisibility() || element === document.activeElement) && !isPassedOver(element, root),
  )
}

/** In a group of radio buttons, Tab reaches only the chosen one. */
function isPassedOver(element: HTMLElement, root: Element) {
  if (!(element instanceof HTMLInputElement) || element.type !== 'radio' || element.checked) return false
  return root.querySelector(`input[type="radio"][name="${CSS.escape(element.name)}"]:checked`) !== null
}

/** On Tab at either end of the panel, or from outside it, goes on at its other end. */
export function wrapFocus(event: KeyboardEvent, panel: Element) {
  const reachable = focusables(panel)
  const [from, to] = event.shiftKey ? [reachable[0], reachable.at(-1)] : [reachable.at(-1), reachable[0]]
  const active = document.activeElement
  const leaving = active === from || !panel.contains(active) || (event.shiftKey && active === panel)
  if (to && !leaving) return
  event.preventDefault()
  to?.focus()
}

/** What it stands in, from the inside out. */
function around(element: Element | null | undefined): Element[] {
  const places: Element[] = []
  for (let at = element?.parentElement; at && at !== document.body; at = at.parentElement) places.push(at)
  return places
}

const firstIn = (places: Element[]) => places.map(place => focusables(place)[0]).find(Boolean)

/** When the panel goes while the focus is in it, or nowhere, the focus returns to where the panel was opened from. */
export function useFocusReturn(
  panel: RefObject<HTMLElement | null>,
  opener: () => Element | null | undefined,
) {
  const openedFrom = useEffectEvent(() => opener() as HTMLElement | null | undefined)
  const held = useRef<Element>(null)
  useLayoutEffect(() => {
    const own = panel.current!
    // In development React takes every panel away once, and puts it back.
    if (held.current) (held.current as HTMLElement).focus()
    const places = around(openedFrom())
    return () => {
      const active = document.activeElement
      if (active !== document.body && !own.contains(active)) return
      held.current = active
      const from = openedFrom()
      // What was deleted in the panel may have taken the button with it: then it goes to what is left around that.
      if (from?.isConnected === false) firstIn(places.filter(place => place.isConnected))?.focus()
      else from?.focus()
    }
  }, [panel])
}
