/*
 * Checks how stored failures get a code and a way: `failureByWords` from the text alone,
 * `failureOfRun` from a run's own fields, with the text filling in what they lack.
 */
import { expect, test } from 'vitest'
import { inIntegrations } from '../core/result'
import type { RunError } from '../session/records'
import { failureByWords, failureOfRun } from './told-before'

// The first matching pattern wins: the timeout text also says 'exited with code 1' but stays
// 'timeout'. 429 counts only as a whole number, so 4290 is no quota.
test.each([
  ['Interrupted: Plovin was quit while this stage was running.', 'interrupted'],
  ['Stopped.', 'canceled'],
  ['Stopped', 'error'],
  ["Claude Code isn't installed.", 'missing'],
  ['Claude Code isn’t installed.', 'missing'],
  ['sh: CODEX: Command not found', 'missing'],
  ['It didn’t finish within 20 minutes and exited with code 1.', 'timeout'],
  ['The agent stopped unexpectedly.', 'crash'],
  ['git exited with code 128', 'exit'],
  ['git exited with code x', 'error'],
  ['HTTP 429', 'quota'],
  ['Line 4290', 'error'],
  ['Your usage limit was reached.', 'quota'],
])('“%s” was of the kind %s', (message, code) => expect(failureByWords(message).code).toBe(code))

/**
 * Its words point to 'missing' and to Integrations, so any other result must come from the stored
 * fields.
 */
const message = 'Claude Code isn’t installed. Set it up in Integrations.'
const claude = inIntegrations('claude_code')

test.each<[string, RunError, object]>([
  [
    'its own code and way',
    { code: 'timeout', message, way: claude },
    { code: 'timeout', data: { way: claude } },
  ],
  ['none that it hasn’t', { code: 'timeout', message, way: null }, { code: 'timeout', message }],
  [
    'those of its words, from before',
    { code: null, message },
    { code: 'missing', data: { way: inIntegrations() } },
  ],
  ['the code that it had', { code: 'deploy_blocked', message }, { code: 'deploy_blocked' }],
])('a run that has failed tells %s', (_, error, expected) =>
  expect(failureOfRun({ error })).toMatchObject(expected),
)

// Null says that there is no way. Only undefined lets the words choose one.
test('a run without a way leads nowhere, whatever its words are', () =>
  expect(failureOfRun({ error: { code: 'exit', message, way: null } })).not.toHaveProperty('data'))
