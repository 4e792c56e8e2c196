/** A `ref` for the form that a line opens into: at the end of a list it would lie out of sight. */
export function inSight(form: HTMLElement | null) {
  form?.parentElement?.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
}
