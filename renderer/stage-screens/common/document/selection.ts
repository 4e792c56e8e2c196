const LONGEST = 2000

/** The passage that the reader has selected, when it begins in this element. */
export function selectionIn(element: Element | null): string | null {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || !element?.contains(selection.getRangeAt(0).startContainer))
    return null
  return selection.toString().replace(/\s+/g, ' ').trim().slice(0, LONGEST) || null
}
