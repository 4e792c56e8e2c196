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

/** Of a group of radio buttons, Tab reaches only the chosen one. */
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

/** When the panel goes while the focus is in it, or nowhere, the focus returns to where the panel was opened from. */
export function useFocusReturn(
  panel: RefObject<HTMLElement | null>,
  opener: () => Element | null | undefined,
) {
  const giveBack = useEffectEvent(() => (opener() as HTMLElement | null)?.focus())
  const held = useRef<Element>(null)
  useLayoutEffect(() => {
    const own = panel.current!
    // In development React takes every panel away once, and puts it back.
    if (held.current) (held.current as HTMLElement).focus()
    return () => {
      const active = document.activeElement
      if (active !== document.body && !own.contains(active)) return
      held.current = active
      giveBack()
    }
  }, [panel])
}
