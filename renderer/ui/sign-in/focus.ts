/** For a field that the user is expected to fill in first: `ref={focusFirst}`. */
export const focusFirst = (field: HTMLElement | null) => field?.focus()
