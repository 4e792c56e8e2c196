/** A `ref` for what appears and grows at the end of a panel, where it could be out of sight. */
export function keepInView(element: HTMLElement | null) {
  if (!element) return
  element.style.scrollMarginBlock = '16px'
  const observer = new ResizeObserver(() => element.scrollIntoView({ block: 'nearest' }))
  observer.observe(element)
  return () => observer.disconnect()
}
