// Reads what other programs have written, whose fields may be missing or of another kind than expected.

import { isObject } from '../../../common/texts'

export type Fields = Record<string, unknown>

export const fieldsOf = (value: unknown): Fields => (isObject(value) ? value : {})

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null)

export const numberOf = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : 0

/** Null when the text is no JSON object. `read` takes each value inside, as for `JSON.parse`. */
export function parseFields(text: string, read?: (field: string, value: unknown) => unknown): Fields | null {
  if (!text.startsWith('{')) return null
  try {
    return fieldsOf(JSON.parse(text, read))
  } catch {
    return null
  }
}
