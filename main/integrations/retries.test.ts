import { expect, test } from 'vitest'
import { isTransient, retryDelayMs, waitText } from './retries'

test.each([
  ['API Error: 529 overloaded', true],
  ['read ECONNRESET', true],
  ['Stopped.', false],
  ['Claude Code exited with code 1: 503 Service Unavailable', false],
  ['429 Too Many Requests: temporarily', false],
  ['Line 5000 is wrong', false],
  ['', false],
  [null, false],
])('%s is tried again: %s', (message, transient) => expect(isTransient(message)).toBe(transient))

test('waits twice as long each time, and says how long', () => {
  const waits = [retryDelayMs(1), retryDelayMs(2), 60_000, 90_000]
  expect(waits.map(waitText)).toEqual(['5 s', '10 s', '1 min', '1 min 30 s'])
})
