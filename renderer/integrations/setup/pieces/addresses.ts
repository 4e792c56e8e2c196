/** Addresses of services, as they are shown and compared. */

export const withoutScheme = (url: string) => url.replace(/^https?:\/\//i, '')

/** Whether both are the same address. What was typed may lack the scheme, or end with slashes. */
export const sameAddress = (saved: string | null, typed: string) =>
  saved !== null && withoutScheme(saved) === withoutScheme(typed.trim()).replace(/\/+$/, '')
