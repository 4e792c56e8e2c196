// Which language the validated product is asked for: its plan names one, or its own pages do.

const TAG = /^[a-z]{2,3}(?:-[a-z0-9]{2,8}){0,3}$/i

/** A language tag ("pt-BR"), or null for anything else. */
export function localeOf(value: unknown): string | null {
  const tag = typeof value === 'string' ? value.trim() : ''
  return TAG.test(tag) ? tag : null
}
