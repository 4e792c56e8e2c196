/*
 * Runs tables of example failures through the functions that decide whether a turn is tried again,
 * shorten the reason and word the delay. No clock or agent is involved.
 */
import { expect, test } from 'vitest'
import { isTransient, reasonWithoutAdvice, retryDelayMs, waitText } from './retries'

// Rows without a code count as plain 'error'. The 'exit' and 'quota' rows contain transient words,
// yet stay false because of their code. The pattern wants exactly three digits, so 5000 is no 5xx
// status.
test.each<[string | null, boolean, string?]>([
  ['API Error: 529 overloaded', true],
  ['read ECONNRESET', true],
  ['Gemini CLI lost the connection to its model: fetch failed', true],
  ['Gemini CLI lost the connection to its model: terminated', true],
  ['stream disconnected before completion: error sending request', true],
  ['The Plovin Platform answered 502.', true, 'service_unavailable'],
  ['fetch failed', true, 'network_error'],
  ['Claude Code exited with code 1: 503 Service Unavailable', false, 'exit'],
  ['429 Too Many Requests: temporarily', false, 'quota'],
  ['Line 5000 is wrong', false],
  ['', false],
  [null, false],
])('%s is tried again: %s', (error, transient, code = 'error') =>
  expect(isTransient({ code, error })).toBe(transient),
)

test.each([
  [
    'API Error: Connection dropped (ECONNRESET). Check the gateway, then try again.',
    'API Error: Connection dropped (ECONNRESET)',
  ],
  ['The model is busy, please try again later', 'The model is busy'],
  ['Version 1.5 is too old.', 'Version 1.5 is too old'],
  ['Please try again.', 'Please try again'],
])('the reason alone of %s', (message, reason) => expect(reasonWithoutAdvice(message)).toBe(reason))

test('waits twice as long each time, and says how long', () => {
  // The first two delays need the default base of 5000 ms, doubled once for attempt 2.
  const waits = [retryDelayMs(1), retryDelayMs(2), 60_000, 90_000]
  expect(waits.map(waitText)).toEqual(['5 s', '10 s', '1 min', '1 min 30 s'])
})
