/*
 * Checks that a `not_found` counts as a missing route by its data or by a message beginning with
 * “Route ”, and that this beginning proves nothing under another code.
 */
import { expect, test } from 'vitest'
import { fail } from '../../core/result'
import { isMissingRoute } from './older-service'

test.each([
  [true, 'whatever it says', fail('not_found', 'Nothing here.', { missing: 'route' })],
  [true, 'of an older service', fail('not_found', 'Route GET /team not found')],
  [false, 'of a record', fail('not_found', 'This project doesn’t exist any more.')],
  [false, 'for another reason', fail('forbidden', 'Route GET /team is for admins.')],
])('is a missing route: %s, for a refusal %s', (expected, _, refusal) =>
  expect(isMissingRoute(refusal)).toBe(expected),
)
