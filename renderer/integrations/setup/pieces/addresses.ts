/** Addresses of services, as people read and type them. */

export const withoutScheme = (url: string) => url.replace(/^https?:\/\//i, '')

/** With or without a scheme and a slash at the end. What is kept has none there. */
export const sameAddress = (saved: string | null, typed: string) =>
  saved !== null && withoutScheme(saved) === withoutScheme(typed.trim()).replace(/\/+$/, '')
