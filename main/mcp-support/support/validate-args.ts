// Checks the arguments of a call against the tool's schema. The assistant that has made the call reads the first problem, so that it can
// correct it.

import { isObject } from '../../../common/texts'

/**
 * Nothing about a schema is known beyond its being an object, so each keyword is tested for its
 * type before it is used.
 */
type Schema = Record<string, unknown>

/** The first problem in a sentence, or null when there is none. */
export function validateArgs(schema: Schema, args: unknown): string | null {
  if (!isObject(args)) return 'The arguments must be an object.'
  // Required names are looked at first, so a call that lacks one and also has an unknown one hears
  // about the missing one.
  for (const name of Array.isArray(schema.required) ? schema.required : []) {
    if (argumentOf(args, name) === null) return `Missing "${name}".`
  }
  const properties = isObject(schema.properties) ? schema.properties : {}
  for (const [name, value] of Object.entries(args)) {
    // Only the schema's own keys count. With `in`, an argument called "toString" would be found on
    // the prototype and pass as known.
    if (!Object.hasOwn(properties, name)) {
      if (schema.additionalProperties === false) return `Unknown argument "${name}".`
      continue
    }
    const property = properties[name]
    // An argument that is null or undefined counts as not given and isn't checked further, so
    // `stage: null` passes although null is no integer.
    const problem = value != null && isObject(property) && problemOf(property, value)
    if (problem) return `"${name}" ${problem}`
  }
  return null
}

/**
 * Absent, undefined and null all come out as null here, which is why `{ projectId: null }` is
 * reported as missing.
 */
const argumentOf = (args: Schema, name: string) => (Object.hasOwn(args, name) ? (args[name] ?? null) : null)

/**
 * The type is settled before the limits, so a number given for a text is told about its type and
 * not about a length.
 */
function problemOf(schema: Schema, value: unknown): string | null {
  // `type` may be one name or a list of them, and flat() makes a list of either. Without a type
  // the list is empty and the type check is skipped.
  const types = schema.type === undefined ? [] : [schema.type].flat().map(String)
  if (types.length && !types.some(type => matchesType(type, value))) {
    return `must be ${types.map(withArticle).join(' or ')}.`
  }
  if (Array.isArray(schema.enum) && !schema.enum.includes(value)) {
    return `must be one of: ${schema.enum.map(option => JSON.stringify(option)).join(', ')}.`
  }
  if (typeof value === 'number') return numberProblem(schema, value)
  if (typeof value === 'string') {
    if (value.length < limit(schema.minLength, 0)) return 'is too short.'
    const most = limit(schema.maxLength)
    return value.length > most ? `is too long (at most ${most} characters).` : null
  }
  const most = limit(schema.maxItems)
  return Array.isArray(value) && value.length > most ? `has too many items (at most ${most}).` : null
}

const withArticle = (type: string) => (/^[aeio]/.test(type) ? `an ${type}` : `a ${type}`)

/**
 * Each bound that the schema leaves out becomes an infinity that no finite number crosses. With a
 * minimum of 1 and a maximum of 50, 0 is too small, and because both are numbers the answer names
 * the whole range.
 */
function numberProblem(schema: Schema, value: number): string | null {
  const { minimum, maximum } = schema
  const tooSmall =
    value < limit(minimum, Number.NEGATIVE_INFINITY) ||
    value <= limit(schema.exclusiveMinimum, Number.NEGATIVE_INFINITY)
  const tooLarge = value > limit(maximum) || value >= limit(schema.exclusiveMaximum)
  if (!tooSmall && !tooLarge) return null
  if (typeof minimum === 'number' && typeof maximum === 'number') {
    return `must be between ${minimum} and ${maximum}.`
  }
  return tooSmall ? 'is too small.' : 'is too large.'
}

/**
 * A bound that isn't a number is treated as if it weren't there.
 */
const limit = (bound: unknown, otherwise = Number.POSITIVE_INFINITY) =>
  typeof bound === 'number' ? bound : otherwise

/** Types that aren't in this list aren't checked. */
const TYPES: Partial<Record<string, (value: unknown) => boolean>> = {
  string: value => typeof value === 'string',
  integer: Number.isInteger,
  number: Number.isFinite,
  boolean: value => typeof value === 'boolean',
  array: Array.isArray,
  object: isObject,
  null: value => value === null,
}

/**
 * A type without an entry gives undefined, which turns into true: for `date`, any value matches.
 */
const matchesType = (type: string, value: unknown) => TYPES[type]?.(value) ?? true
