// Reads what other programs have written, whose fields may be missing or of another kind than expected.

export type Fields = Record<string, unknown>

export const fieldsOf = (value: unknown): Fields =>
  value && typeof value === 'object' && !Array.isArray(value) ? (value as Fields) : {}

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null)

export const numberOf = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : 0

/** Null when the text is no JSON object. */
export function parseFields(text: string): Fields | null {
  if (!text.startsWith('{')) return null
  try {
    return fieldsOf(JSON.parse(text))
  } catch {
    return null
  }
}
