/** A `ref` for the form that a row opens into. At the end of a list, the form would be out of sight. */
export function scrollIntoSight(form: HTMLElement | null) {
  form?.parentElement?.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
}
