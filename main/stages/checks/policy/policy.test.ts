/*
 * Checks how testing settings are parsed, layered and stored, from the pure functions up to the
 * two handlers that read and save them. The handler tests go through a fake shell and a real
 * testing.json in a temporary folder, so they see what ends up on disk. Shell, handlers and
 * application limit are set up anew before each test, because they are shared by the whole module.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import {
  describeTestingPolicy,
  parseTestingOverrides,
  policyLine,
  resolveTestingPolicy,
} from '../../../core/bridge/testing-policy'
import { loadConfig, setConfig } from '../../../core/config'
import { type FakeShell, fakeShell } from '../../../core/for-tests/fake-shell'
import { setShell } from '../../../core/shell'
import { registerTestingHandlers, runOverride, testingPolicy } from './policy'

let folder: string
let shell: FakeShell

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'policy-'))
  shell = fakeShell(folder)
  setShell(shell)
  registerTestingHandlers()
  appLimit()
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => rmSync(folder, { recursive: true, force: true })
})

/**
 * Without an argument the variable is undefined, which also undoes a limit that an earlier test
 * has set.
 */
const appLimit = (minutes?: string) =>
  setConfig(loadConfig({ PLOVIN_ENV: 'test', PLOVIN_TEST_TIMEOUT_MINUTES: minutes }))
const file = () => join(folder, 'testing.json')
const stored = () => JSON.parse(readFileSync(file(), 'utf8'))
const save = (overrides: unknown, project = 'prj_1') => shell.ask('testing:save-policy', project, overrides)

const LIMIT = 'The time limit must be a whole number of minutes from 5 to 360.'
const ROUNDS = 'The LLM review rounds must be a whole number from 1 to 5.'

// An object is the parsed result, a string the error message. With two wrong values, as in the row
// with 4 and "lax", the time limit is reported. The last row shows that null and unknown keys are
// dropped, and that both 5s are still within range.
test.each<[raw: unknown, expected: object | string]>([
  [undefined, {}],
  [null, {}],
  [[], 'The test settings must be an object.'],
  ['strict', 'The test settings must be an object.'],
  [{ timeoutMinutes: 4, llmReview: 'lax' }, LIMIT],
  [{ timeoutMinutes: 361 }, LIMIT],
  [{ timeoutMinutes: 60.5 }, LIMIT],
  [{ timeoutMinutes: '60' }, LIMIT],
  [{ llmReview: 'Strict' }, 'The LLM review must be "balanced" or "strict".'],
  [{ llmReviewRounds: 0 }, ROUNDS],
  [{ llmReviewRounds: 6 }, ROUNDS],
  [
    { timeoutMinutes: 5, llmReview: null, llmReviewRounds: 5, other: 1 },
    { timeoutMinutes: 5, llmReviewRounds: 5 },
  ],
])('%j as the settings of a project', (raw, expected) => {
  const read = parseTestingOverrides(raw)
  expect(read.ok ? read.data : read.error.message).toEqual(expected)
})

test.each([
  [{}, '60 min per step (default) · LLM review: balanced, up to 3 rounds (default)'],
  [
    { appTimeoutMinutes: 90, project: { llmReviewRounds: 1 } },
    '90 min per step (app default) · LLM review: balanced, up to 1 round (default / this project)',
  ],
  [
    { run: { llmReview: 'strict' as const }, project: { timeoutMinutes: 1000 }, appTimeoutMinutes: 4 },
    '60 min per step (default) · LLM review: strict (this run / default)',
  ],
])('each setting comes from the first layer that has it: %j', (layers, words) => {
  // A value out of range counts as absent: in the last row the project's 1000 and the
  // application's 4 are both passed over, which leaves the default of 60.
  const policy = resolveTestingPolicy(layers)
  expect(describeTestingPolicy(policy)).toBe(words)
  expect(`${policyLine(policy)} (`).toContain(words.split(' · ')[1]!.split(' (')[0])
})

test('a project keeps its own settings, and no others', async () => {
  appLimit('90')
  // Neither 1000 nor the unknown key would pass the parser, yet saving for prj_1 must leave this
  // entry as it is.
  const others = { prj_2: { timeoutMinutes: 1000, newer: true } }
  writeFileSync(file(), JSON.stringify(others))
  await save({ timeoutMinutes: 30 })
  // A save replaces the whole entry: the 30 minutes saved before are gone, so the application's 90
  // apply again.
  expect(await save({ llmReview: 'strict' })).toMatchObject({
    ok: true,
    data: {
      project: { llmReview: 'strict' },
      effective: { timeoutMinutes: 90, sources: { timeoutMinutes: 'app', llmReview: 'project' } },
      appTimeoutMinutes: 90,
    },
  })
  expect(stored()).toEqual({ ...others, prj_1: { llmReview: 'strict' } })
  expect(testingPolicy('prj_1', { llmReview: 'balanced' }).sources.llmReview).toBe('run')

  expect(await save({ timeoutMinutes: 1 })).toMatchObject({ error: { message: LIMIT } })
  expect(await save({}, '')).toMatchObject({
    error: { code: 'validation_failed', message: 'Which project?' },
  })
  expect(stored().prj_1).toEqual({ llmReview: 'strict' })
  // Null is dropped in parsing, which leaves nothing to keep, so the project's entry disappears
  // from the file.
  await save({ timeoutMinutes: null })
  expect(stored()).toEqual(others)

  writeFileSync(file(), '[1]')
  expect(await shell.ask('testing:policy', 'prj_2')).toMatchObject({ data: { project: {} } })
})

test('one run may have settings of its own', () => {
  expect([undefined, {}, { testing: null }, { testing: {} }].map(options => runOverride(options))).toEqual(
    Array(4).fill({ ok: true, data: null }),
  )
  expect(runOverride({ testing: { llmReviewRounds: 2 } })).toEqual({ ok: true, data: { llmReviewRounds: 2 } })
  expect(runOverride({ testing: { llmReviewRounds: 9 } })).toMatchObject({ error: { message: ROUNDS } })
})
