// Small things that everybody does with texts and with what others have sent.

/** 3 is "03", as stages are numbered. */
export const pad2 = (number: number): string => String(number).padStart(2, '0')

export const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)

/** For a text that goes on within a sentence: "Your answers" becomes "your answers". */
export const uncapitalized = (text: string): string => text.charAt(0).toLowerCase() + text.slice(1)

/** "¡Café Ñandú!" is "-cafe-nandu-": dashes at the ends are left for the caller to remove. */
export const dashed = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')

/** The part of a file's, a branch's or an anchor's name that comes from a text: "Café Ñandú!" is "cafe-nandu". */
export const nameSlug = (name: string, fallback: string, longest = 48): string =>
  dashed(name).replace(/^-|-$/g, '').slice(0, longest) || fallback

/** What stands in an address, without its codes: "a b" for "a%20b". As it is where that can't be read. */
export function decoded(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return part
  }
}

/** "a.ts, b.ts, c.ts and 4 more" */
export const someOf = (names: readonly string[], most = 3): string =>
  names.slice(0, most).join(', ') + (names.length > most ? ` and ${names.length - most} more` : '')

/** For a regular expression that finds just this text. */
export const literally = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

export const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const LONGEST_PROGRAM = 60

/**
 * Programs name themselves. Their user reads the name in quotation marks before agreeing to something: it can't close them, and it
 * is too short to tell a story of its own.
 */
export function programName(ownName: string): string {
  const name = ownName.replace(/[^\p{L}\p{M}\p{N}._@/()+-]+/gu, ' ').trim()
  const letters = Array.from(name)
  if (letters.length <= LONGEST_PROGRAM) return name
  const start = letters.slice(0, LONGEST_PROGRAM - 1).join('')
  return `${start.trimEnd()}…`
}
