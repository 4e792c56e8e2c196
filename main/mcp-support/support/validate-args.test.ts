/*
 * Checks the exact wording of validateArgs, since the sentence is what the caller acts on. One
 * schema serves the whole table, and each row is built to trip a single check, with null as the
 * answer for arguments that pass. A separate test covers a schema that names no properties.
 */
import { expect, test } from 'vitest'
import { validateArgs } from './validate-args'

/**
 * `odd: true` isn't an object and `date` isn't a type that validateArgs knows, so the last row of
 * the table can give both of them odd values and still expect null.
 */
const SCHEMA = {
  type: 'object',
  required: ['projectId'],
  additionalProperties: false,
  properties: {
    projectId: { type: 'string', minLength: 2, maxLength: 5 },
    stage: { type: 'integer', minimum: 1, maximum: 50 },
    share: { type: 'number', exclusiveMinimum: 0 },
    level: { type: ['string', 'null'], enum: ['info', 'warn', null] },
    mode: { type: ['integer', 'array'], maxItems: 1 },
    odd: true,
    any: { type: 'date' },
  },
}

// The `__proto__` row goes through JSON.parse because an object literal would set the prototype
// there instead of making a key of its own.
test.each([
  [[], 'The arguments must be an object.'],
  [{}, 'Missing "projectId".'],
  [{ projectId: null }, 'Missing "projectId".'],
  [{ toString: 1, projectId: 'ab' }, 'Unknown argument "toString".'],
  [JSON.parse('{"projectId":"ab","__proto__":{}}'), 'Unknown argument "__proto__".'],
  [{ projectId: 5 }, '"projectId" must be a string.'],
  [{ projectId: 'a' }, '"projectId" is too short.'],
  [{ projectId: 'abcdef' }, '"projectId" is too long (at most 5 characters).'],
  [{ projectId: 'ab', stage: 0 }, '"stage" must be between 1 and 50.'],
  [{ projectId: 'ab', stage: 1.5 }, '"stage" must be an integer.'],
  [{ projectId: 'ab', share: 0 }, '"share" is too small.'],
  [{ projectId: 'ab', share: Number.NaN }, '"share" must be a number.'],
  [{ projectId: 'ab', level: 'all' }, '"level" must be one of: "info", "warn", null.'],
  [{ projectId: 'ab', mode: 'x' }, '"mode" must be an integer or an array.'],
  [{ projectId: 'ab', mode: [1, 2] }, '"mode" has too many items (at most 1).'],
  [{ projectId: 'ab', stage: null, odd: 1, any: {}, mode: 2, level: 'warn' }, null],
])('%j: %s', (args, problem) => expect(validateArgs(SCHEMA, args)).toBe(problem))

test('without a word about others, they pass', () => {
  expect(validateArgs({ type: 'object' }, { more: 1 })).toBeNull()
})
