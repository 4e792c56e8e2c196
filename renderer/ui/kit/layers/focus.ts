/** What the Tab key can reach within a layer, keeping the focus in it, and giving the focus back. */
import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'

const REACHABLE = ['a[href]', 'button', 'input:not([type="hidden"])', 'select', 'textarea', '[tabindex]']
  .map(selector => `${selector}:not(:disabled, [tabindex="-1"], [inert] *)`)
  .join()

/** What Tab reaches within `root`, in the order of the page. */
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

/** For every press of Tab in a panel: where it would leave the panel, the focus goes on at the panel's other end. */
export function wrapFocus(event: KeyboardEvent, panel: Element) {
  const reachable = focusables(panel)
  const isBackward = event.shiftKey
  const lastOnTheWay = isBackward ? reachable[0] : reachable.at(-1)
  const otherEnd = isBackward ? reachable.at(-1) : reachable[0]

  const active = document.activeElement
  const isLeaving = active === lastOnTheWay || !panel.contains(active) || (isBackward && active === panel)
  if (otherEnd && !isLeaving) return
  event.preventDefault()
  otherEnd?.focus()
}

/** The elements around this one, from the inside out, without the page's body. */
function ancestorsOf(element: Element | null | undefined): Element[] {
  const ancestors: Element[] = []
  let ancestor = element?.parentElement
  while (ancestor && ancestor !== document.body) {
    ancestors.push(ancestor)
    ancestor = ancestor.parentElement
  }
  return ancestors
}

const firstFocusableIn = (places: Element[]) => places.map(place => focusables(place)[0]).find(Boolean)

/** When the panel goes while the focus is in it, or nowhere, the focus returns to where the panel was opened from. */
export function useFocusReturn(
  panel: RefObject<HTMLElement | null>,
  opener: () => Element | null | undefined,
) {
  const currentOpener = useEffectEvent(() => opener() as HTMLElement | null | undefined)
  const focusedAtEnd = useRef<Element>(null)
  useLayoutEffect(() => {
    const panelElement = panel.current!
    // In development React takes every panel away once, and puts it back.
    if (focusedAtEnd.current) (focusedAtEnd.current as HTMLElement).focus()
    const aroundOpener = ancestorsOf(currentOpener())

    return () => {
      const active = document.activeElement
      if (active !== document.body && !panelElement.contains(active)) return
      focusedAtEnd.current = active

      const openerNow = currentOpener()
      if (openerNow?.isConnected === false) {
        // What was deleted in the panel may have taken the opener with it: then the focus goes to what is left around that.
        firstFocusableIn(aroundOpener.filter(place => place.isConnected))?.focus()
      } else {
        openerNow?.focus()
      }
    }
  }, [panel])
}
