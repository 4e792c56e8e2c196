import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

const FAILS = 'test("fails", () => expect(1).toBe(2))'

test.each([
  ['failed beside others that ran', { a: FAILS, b: 'test("passes", () => {})' }, [], ['a']],
  ['failed before others could run', { a: FAILS, b: FAILS }, ['--bail=1'], []],
  [
    'failed beside an error of no test',
    { a: FAILS, b: 'test("passes", () => void Promise.reject(new Error("late")))' },
    [],
    [],
  ],
])('a second try is for files that %s', (_, files, options, again) => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'test-results-')))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, `${name}.test.js`), text)
  const results = join(folder, 'results.json')
  const vitest = join(import.meta.dirname, '../node_modules/vitest/vitest.mjs')
  const reporter = `--reporter=${join(import.meta.dirname, 'test-results.mjs')}`
  const args = ['run', '--root', folder, '--globals', '--no-file-parallelism', reporter, ...options]
  const { status } = spawnSync(process.execPath, [vitest, ...args], {
    cwd: folder,
    env: { ...process.env, PLOVIN_TEST_RESULTS: results },
  })
  expect(status).toBe(1)
  const paths = again.map(name => join(folder, `${name}.test.js`))
  expect(JSON.parse(readFileSync(results, 'utf8'))).toMatchObject({ again: paths })
})
