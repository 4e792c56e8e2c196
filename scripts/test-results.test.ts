/*
 * Runs the test runner as a process of its own on small files in a temporary folder, and checks
 * which of them the reporter names for a second try.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

const FAILING = 'test("fails", () => expect(1).toBe(2))'
const PASSING = 'test("passes", () => {})'
/**
 * Nothing handles this rejection, so the test passes while the run gets an error that belongs to
 * no test.
 */
const PASSING_WITH_LATE_ERROR = 'test("passes", () => void Promise.reject(new Error("late")))'

test.each([
  { which: 'failed beside others that ran', files: { a: FAILING, b: PASSING }, again: ['a'] },
  {
    which: 'failed before others could run',
    files: { a: FAILING, b: FAILING },
    options: ['--bail=1'],
    again: [],
  },
  {
    which: 'failed beside an error of no test',
    files: { a: FAILING, b: PASSING_WITH_LATE_ERROR },
    again: [],
  },
])('a second try is for files that $which', ({ files, options = [], again }) => {
  // The runner names files by their real paths, which differ where the temporary folder lies
  // behind a symbolic link.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'test-results-')))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, `${name}.test.js`), text)

  const resultsFile = join(folder, 'results.json')
  const vitest = join(import.meta.dirname, '../node_modules/vitest/vitest.mjs')
  const reporter = `--reporter=${join(import.meta.dirname, 'test-results.mjs')}`
  // The files don't import `test` and `expect`, hence --globals. One file at a time, --bail=1 can
  // stop the run before the second.
  const args = ['run', '--root', folder, '--globals', '--no-file-parallelism', reporter, ...options]
  const { status } = spawnSync(process.execPath, [vitest, ...args], {
    cwd: folder,
    env: { ...process.env, PLOVIN_TEST_RESULTS: resultsFile },
  })

  expect(status).toBe(1)
  const paths = again.map(name => join(folder, `${name}.test.js`))
  // An empty `again` matches only an empty list; the counts aren't compared.
  expect(JSON.parse(readFileSync(resultsFile, 'utf8'))).toMatchObject({ again: paths })
})
