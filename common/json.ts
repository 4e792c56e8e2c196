// Reads what other programs, services and people have written: it may be no JSON at all, and fields may be missing or of another
// kind than expected.

import { isObject } from './texts'

export type Fields = Record<string, unknown>

export const fieldsOf = (value: unknown): Fields => (isObject(value) ? value : {})

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const textOf = (value: unknown): string | null => (typeof value === 'string' ? value : null)

/** What somebody has typed. Empty for anything but a text. */
export const givenText = (value: unknown, longest?: number): string =>
  typeof value === 'string' ? value.trim().slice(0, longest) : ''

export const numberOf = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : 0

type Read = (field: string, value: unknown) => unknown

/** Undefined: the text is no JSON. `read` takes each value inside, as for `JSON.parse`. */
export function jsonIn(text: string, read?: Read): unknown {
  try {
    return JSON.parse(text, read)
  } catch {
    return undefined
  }
}

/** Null when the text is no JSON object. */
export const objectIn = <T extends object = Fields>(text: string, read?: Read): Partial<T> | null =>
  /^\s*\{/.test(text) ? ((jsonIn(text, read) as T | undefined) ?? null) : null
