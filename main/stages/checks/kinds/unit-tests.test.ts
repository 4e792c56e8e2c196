/*
 * Puts small products on disk, runs the unit test check on them and compares the outcome it
 * returns: status, summary, findings and whether it has really looked. The products use real
 * runners such as Vitest, Playwright and Node's own, while most cases for Jest replay a recorded
 * report through a small script. Nearly all go the same way: files become a root, the root becomes
 * a context, and `unitTests.run` gets that context. Many tests change files or scripts between two
 * runs on one root, so the order of their steps matters. The folder with the reporters is shared
 * by the whole module and must be in place before the first test runs.
 */
import {
  chmodSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { withSnippets } from '../findings/source'
import { hasTool, installTools, testContext, testProduct } from '../for-tests'
import type { NewFinding } from '../records'
import { lint } from './lint'
import { setTestReporters } from './reported'
import { stackLine } from './test-report'
import { unitTests } from './unit-tests'

// An application may stand in a folder like this.
const application = mkdtempSync(join(tmpdir(), 'Program Files été '))
// The folder's name has spaces and accented letters, so a reporter's path that gets into a command
// or an option without quotes breaks the tests below.
cpSync(join(import.meta.dirname, '../reporters'), application, { recursive: true })
// This runs while the module loads, ahead of every test, so each run of the check takes its
// reporters from the copy.
setTestReporters(application)
// Only after the last test, as all of them share this one folder.
afterAll(() => rmSync(application, { recursive: true }))

/**
 * Each call makes a new context for the same root, so two calls in a row are two separate runs of
 * the check. Tests that need open findings, another environment or the folder of the reports call
 * `testContext` themselves.
 */
const outcomeOf = async (root: string) => unitTests.run((await testContext(root)).context)

/**
 * Meant to be spread into a product's files. A later 'package.json' key replaces this one as a
 * whole, so tests that add scripts spread `VITEST['package.json']` as well.
 */
const VITEST = { 'package.json': { name: 'shop', type: 'module', devDependencies: { vitest: '4' } } }
const IMPORT = `import { expect, test } from 'vitest'\n`

// The product's own configuration would stop at the first failure and write its report elsewhere,
// yet both failures and the torn file must be found. The error in words.test.js has misleading
// words, “No tests found”, and an `errors` that is an object and not a list. Neither may change
// how the failure is read.
test('Vitest’s failed tests are findings, and so is what is thrown outside them', async () => {
  const root = testProduct(
    {
      ...VITEST,
      // Neither may keep anything from being found.
      'vitest.config.js': 'export default { test: { bail: 1, outputFile: "mine.json", maxWorkers: 1 } }\n',
      'src/pay.test.js': `${IMPORT}
test('has a price', () => {})
test('adds tax', () => {
  expect(1).toBe(2)
})
test.skip('later', () => {})\n`,
      'src/torn.test.js': `import './gone'\n`,
      'src/words.test.js': `${IMPORT}test('says so', () => {
  throw Object.assign(new Error('No tests found'), { errors: { email: { message: 'is missing' } } })
})\n`,
    },
    { tools: ['vitest'] },
  )
  expect(await outcomeOf(root)).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: '2 of 4 tests failed',
    tool: 'vitest',
    findings: expect.arrayContaining([
      expect.objectContaining({
        severity: 'high',
        title: 'adds tax failed',
        file: 'src/pay.test.js',
        line: 5,
        fixHint: expect.stringMatching(/^AssertionError: expected 1 to be 2/),
      }),
      expect.objectContaining({
        title: 'src/torn.test.js couldn’t run',
        rule: 'test.suite',
        snippet: expect.stringContaining(`Cannot find module './gone' imported from src/torn.test.js`),
      }),
      expect.objectContaining({ title: 'says so failed' }),
    ]),
    config: { tool: expect.stringMatching(/^Vitest \d/), files: ['vitest.config.js'] },
  })

  // With the failing files gone, what remains is an error that belongs to no test. The timer
  // throws after 20 ms, when “sends a receipt” has already ended. The second test waits 200 ms,
  // which keeps the worker alive long enough for the error to be noticed.
  for (const name of ['torn', 'words']) rmSync(join(root, `src/${name}.test.js`))
  writeFileSync(
    join(root, 'src/pay.test.js'),
    `${IMPORT}
test('sends a receipt', () => { setTimeout(() => { throw new Error('too late') }, 20) })
test('waits', () => new Promise(done => setTimeout(done, 200)))\n`,
  )
  // Both tests pass here, so the status can only come from the error outside them.
  expect(await outcomeOf(root)).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: '1 error outside the tests',
    findings: [{ rule: 'test.unhandled', snippet: expect.stringMatching(/^Error: too late/) }],
  })
})

// SIGKILL can't be caught, so the worker has no chance to report how its test ended. The check
// then has to say that it hasn't looked, rather than count only the tests it knows of.
test('what ran in a worker that was killed isn’t known', async () => {
  const root = testProduct(
    {
      ...VITEST,
      'a.test.js': `${IMPORT}test('eats the memory', () => void process.kill(process.pid, 'SIGKILL'))`,
      'b.test.js': `${IMPORT}test('pays', () => {})`,
    },
    { tools: ['vitest'] },
  )
  expect(await outcomeOf(root)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    findings: [{ rule: 'test.unhandled' }],
  })
})

// Vitest is installed, but the script calls `ng`, here a shell script that prints a line like
// Vitest's and writes no report. The outcome therefore rests on the script's end and has no number
// of tests in its summary.
test('a framework that sets Vitest up itself runs the tests', async () => {
  const pack = { devDependencies: { vitest: '4' }, scripts: { test: 'ng test' } }
  const files = { 'package.json': pack, 'node_modules/.bin/ng': '#!/bin/sh\necho "  Tests  2 passed (2)"\n' }
  const root = testProduct(files, { tools: ['vitest'] })
  // The shell starts this file directly, which needs the right to execute it.
  chmodSync(join(root, 'node_modules/.bin/ng'), 0o755)
  expect(await outcomeOf(root)).toMatchObject({ status: 'passed', summary: 'The test script passed' })
})

// Goes through one root step by step: no test file, only a skipped test, then one test that runs
// beside a skipped one. Only the last of these may pass.
test('tests pass only when some ran and all were read', async () => {
  const root = testProduct(VITEST, { tools: ['vitest'] })
  const outcomes = []
  for (const content of [
    null,
    `test.skip('later', () => {})`,
    `test.skip('later', () => {})\ntest('now', () => {})`,
  ]) {
    // For `null` nothing is written, so the first round has no test file at all. The later rounds
    // overwrite the same file.
    if (content) writeFileSync(join(root, 'pay.test.js'), IMPORT + content)
    const { hasLooked, status, summary, findings } = await outcomeOf(root)
    // The rules of the findings are appended to the row, so a row of three values also says that
    // there were no findings.
    outcomes.push([hasLooked, status, summary, ...findings.map(({ rule }) => rule)])
  }
  // A script that finds none of the tests that are there leaves them to their own runner, unless it fails.
  for (const [script, summary] of [
    ['vitest run gone --passWithNoTests', outcomes.at(-1)![2]],
    ['vitest run gone', 'The test command finds none of the tests that are there'],
    ['vitest run pay && vitest run gone', 'A part of the test command finds no tests, and fails'],
  ]) {
    // The word “gone” matches no test file. With `--passWithNoTests` Vitest still ends well, and
    // the expected summary is that of the round before: the check has run the tests without the
    // script. Without that option Vitest fails, which has to show, also when an earlier part of
    // the command has run tests.
    const scripts = { test: script }
    writeFileSync(join(root, 'package.json'), JSON.stringify({ ...VITEST['package.json'], scripts }))
    expect(await outcomeOf(root)).toMatchObject({ summary })
  }
  // The report of the attempt before is still there.
  writeFileSync(join(root, 'vitest.config.js'), 'export default {')
  // The configuration no longer parses, so Vitest ends before any test. If the report of an
  // earlier run were read, this would look like a run with results.
  const { hasLooked, status, summary } = await outcomeOf(root)
  expect([...outcomes, [hasLooked, status, summary]]).toEqual([
    [false, 'needs_review', 'No unit tests in the repository', 'plovin.missing.tests'],
    [false, 'needs_review', 'No unit test ran', 'plovin.missing.tests'],
    [true, 'passed', '1 test passed in 1 file, 1 skipped'],
    [false, 'failed', 'vitest couldn’t run'],
  ])
})

// An open finding may only go when its test has run and passed. The test in a.test.js passes
// throughout, so the runs have a result even when “pays” takes no part in them.
test('a failed test that is skipped or gone isn’t mended', async () => {
  const root = testProduct(
    { ...VITEST, 'a.test.js': `${IMPORT}test('ships', () => {})`, 'b.test.js': '' },
    { tools: ['vitest'] },
  )
  // Rewrites b.test.js and runs the check as if `open` were the findings left from an earlier run.
  const check = async (test: string, open: NewFinding[] = []) => {
    writeFileSync(join(root, 'b.test.js'), IMPORT + test)
    return unitTests.run((await testContext(root, { openFindings: open })).context)
  }
  const FAILS = `test('pays', () => expect(1).toBe(2))`
  // The first run has no open findings. Its own become the open ones for the runs below, with
  // their snippets added.
  const open = await withSnippets(root, (await check(FAILS)).findings)
  // `replace` with a string changes only the first match, which turns `test('pays'` into
  // `test.skip('pays'`. The second variant has another test in its place. In both, the old finding
  // must come back unchanged, and the status may not be “passed”.
  for (const gone of [FAILS.replace('test', 'test.skip'), `test('sends', () => {})`]) {
    expect(await check(gone, open)).toMatchObject({
      hasLooked: true,
      status: 'needs_review',
      findings: open,
      summary: expect.stringMatching(/ · 1 failed test no longer runs$/),
    })
  }
  // Now `expect(1).toBe(1)` holds under the same name and in the same file, which is what clears
  // the finding.
  expect(await check(FAILS.replace('2', '1'), open)).toMatchObject({ status: 'passed', findings: [] })
})

// Starts with two findings: a failed test in a.test.js, and b.test.js, which can't run because
// `let = 1` is a syntax error in a module. The test then passes from a file with another name, and
// b.test.js returns as b.test.ts with a test that works.
test('a failed test that passes elsewhere, or by another script, is mended', async () => {
  const FAILS = `${IMPORT}test('pays', () => expect(1).toBe(2))`
  const root = testProduct({ ...VITEST, 'a.test.js': FAILS, 'b.test.js': 'let = 1' }, { tools: ['vitest'] })
  const check = async (open: NewFinding[]) =>
    unitTests.run((await testContext(root, { openFindings: open })).context)
  const open = await withSnippets(root, (await check([])).findings)
  expect(open.map(({ rule }) => rule).sort()).toEqual(['test.failed', 'test.suite'])
  rmSync(join(root, 'a.test.js'))
  rmSync(join(root, 'b.test.js'))
  writeFileSync(join(root, 'pay.test.js'), FAILS.replace('2', '1'))
  writeFileSync(join(root, 'b.test.ts'), `${IMPORT}test('sends', () => {})`)
  // The finding was for a.test.js, but “pays” has now passed in pay.test.js, so a move to another
  // file doesn't keep it open.
  expect(await check(open)).toMatchObject({ status: 'passed', findings: [] })
  // A report names the tests, what a runner prints need not.
  const scripts = { test: 'node says.js' }
  // From here on the script only prints “3 tests passed”, which tells how many passed but not
  // which.
  writeFileSync(join(root, 'package.json'), JSON.stringify({ ...VITEST['package.json'], scripts }))
  writeFileSync(join(root, 'says.js'), 'console.log("3 tests passed")')
  // The same findings, placed in a file that still exists.
  const there = open.map(each => ({ ...each, file: 'pay.test.js' }))
  expect(await check(there)).toMatchObject({ status: 'passed', findings: [] })
  // Without names, the file decides. The findings in pay.test.js count as mended, while a.test.js
  // and b.test.js are gone, so nothing shows that their tests passed. Those stay open and are also
  // listed in `lostTests`.
  expect(await check(open)).toMatchObject({ status: 'needs_review', findings: open, lostTests: open })
})

// The script's `--root` leads to a second product, where “pays” passes. The product itself has
// only an empty test file. A good result from the other folder must neither turn the check green
// nor count as having looked.
test('tests of another folder say nothing of the product', async () => {
  const other = testProduct({ 'a.test.js': `import { test } from 'vitest'\ntest('pays', () => {})` })
  installTools(other, ['vitest'])
  const scripts = { test: `vitest run --root "${other}"` }
  const root = testProduct(
    { 'package.json': { ...VITEST['package.json'], scripts }, 'a.test.js': '' },
    { tools: ['vitest'] },
  )
  expect(await outcomeOf(root)).toMatchObject({
    hasLooked: false,
    status: 'needs_review',
    summary: 'The tests that ran aren’t the product’s',
  })
})

/** The stand-in for Jest tells of a run that the real one has made. */
function jestProduct(recorded: string, code: number, script: string) {
  // `recorded` names a report in the folder “recorded”, and `code` is what the replaying script
  // ends with. It keeps the traits of Jest that matter here: it throws when the results processor
  // is given twice, never ends with `--watchAll`, and prints the message about coverage only with
  // `--coverage`. Recorded paths under /shop/ are moved to the current folder, so that findings
  // point into this product. `slice(23)` cuts off “--testResultsProcessor=”, which leaves the path
  // of the check's own reporter.
  const root = testProduct({
    'package.json': {
      name: 'shop',
      devDependencies: { jest: '30' },
      scripts: { test: script, unit: 'jest' },
    },
    'unit.sh': 'jest --coverage',
    'ship.js': 'process.exit(1)',
    'scripts/test.js': `const { spawnSync } = require('node:child_process')
process.exit(spawnSync('jest', process.argv.slice(2), { stdio: 'inherit' }).status)`,
    'test/pay.test.js': 'test()\n'.repeat(9),
    'node_modules/jest/package.json': { version: '30.5.0' },
    'node_modules/jest/bin/jest.js': `#!/usr/bin/env node
const { argv, cwd } = process
if (argv.join().split('--testResultsProcessor').length > 2) throw new TypeError('path.startsWith is not a function')
if (argv.includes('--watchAll')) setInterval(() => {}, 1000)
const text = require('node:fs').readFileSync(${JSON.stringify(join(import.meta.dirname, 'recorded', recorded))}, 'utf8')
const { testResults } = JSON.parse(text.replaceAll('/shop/', cwd() + '/'))
const tell = require(argv.find(arg => arg.startsWith('--testResultsProcessor=')).slice(23))
tell({ coverageMap: {}, testResults: testResults.map(({ name, message, assertionResults }) => (
  { testFilePath: name, failureMessage: message, testResults: assertionResults }
)) })
if (argv.includes('--coverage')) console.error('Jest: Coverage for lines (75%) does not meet "global" threshold (90%)')
process.exitCode = ${code}`,
  })
  // Scripts find the command `jest` through this folder, as in a real installation. The link leads
  // to the file, so it's the file that needs the right to execute.
  mkdirSync(join(root, 'node_modules/.bin'))
  symlinkSync('../jest/bin/jest.js', join(root, 'node_modules/.bin/jest'))
  chmodSync(join(root, 'node_modules/jest/bin/jest.js'), 0o755)
  return root
}

// The script sets all that could get in the way. `--watchAll` would keep the run from ending, and
// its own results processor beside the check's would make it throw. The expected findings can only
// come about when both are taken out of the command.
test('Jest’s report is read in the same way, also where a script has it watch', async () => {
  expect(
    await outcomeOf(
      jestProduct('jest-failing.json', 1, 'jest --watchAll --bail 1 --testResultsProcessor jest-junit'),
    ),
  ).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: '1 of 6 tests failed',
    tool: 'jest',
    findings: [
      { title: 'cart adds tax failed', file: 'test/pay.test.js', line: 4, rule: 'test.failed' },
      { title: 'test/torn.test.js couldn’t run', rule: 'test.suite' },
    ],
    config: { tool: 'Jest 30.5.0' },
  })
})

const STOPPED = 'A missed coverage threshold ended the test command'

// Each command runs Jest with exit code 1 although no test fails. That is forgiven only if the
// message about coverage explains it and nothing was left to run behind it. With `jest --coverage
// && jest ship`, the shell never starts the second part, so the result is incomplete. The plain
// `jest` prints no message, so its exit code remains unexplained.
test.each([
  ['jest --coverage', 'passed', '1 test passed in 1 file, 2 skipped'],
  ['echo first && jest --coverage', 'passed', '1 test passed in 1 file, 2 skipped'],
  ['node scripts/test.js --coverage', 'passed', '1 test passed in 1 file, 2 skipped'],
  // What stands behind the threshold hasn't run.
  ['jest --coverage && node ship.js', 'failed', STOPPED],
  ['jest --coverage && jest ship', 'failed', STOPPED],
  ['npm run unit -- --coverage && jest ship', 'failed', STOPPED],
  ['sh unit.sh && jest ship', 'failed', STOPPED],
  // It fails beside the tests, without a word.
  ['node ship.js | jest --coverage', 'failed', 'All tests passed, but the test command failed'],
  ['echo first && npm run unit -- --coverage', 'passed', '1 test passed in 1 file, 2 skipped'],
  ['jest', 'failed', 'All tests passed, but the test command failed'],
])('a missed coverage threshold is the only failure that passes: %s', async (script, status, summary) => {
  const outcome = await outcomeOf(jestProduct('jest-only.json', 1, script))
  expect(outcome).toMatchObject({ status, summary })
  const isNoted = outcome.output?.stats?.some(({ value }) => value === 'below its threshold')
  // A missed threshold that doesn't fail the check must still be told in the stats, and only then.
  expect(isNoted).toBe(status === 'passed')
})

// One script runs Playwright twice, with a configuration each, and the results are added up: one
// test passes in e2e and one fails in slow, which makes “1 of 2”. The steps below rewrite files of
// the same root, so each builds on the one before.
test('UI tests in the test command run as it says, and count', async () => {
  const opens = (price: number) =>
    `import { expect, test } from 'playwright/test'\ntest('costs 3', () => expect(${price}).toBe(3))`
  const root = testProduct(
    {
      'package.json': { scripts: { test: 'playwright test && playwright test --config slow.config.js' } },
      'playwright.config.js': `export default { testDir: 'e2e' }`,
      'slow.config.js': `export default { testDir: 'slow', retries: 1 }`,
      'e2e/shop.spec.js': opens(3),
      'slow/pay.spec.js': opens(4),
    },
    { tools: ['playwright'] },
  )
  expect(await outcomeOf(root)).toMatchObject({
    status: 'failed',
    summary: '1 of 2 tests failed',
    findings: [{ title: 'costs 3 failed', file: 'slow/pay.spec.js', line: 2, rule: 'test.failed' }],
  })
  writeFileSync(join(root, 'slow/pay.spec.js'), opens(3))
  // Every configuration that was used gets a setting of its own, in the order of the command.
  const uiTests = ['playwright.config.js', 'slow.config.js'].map(value => ({ label: 'UI tests', value }))
  expect(await outcomeOf(root)).toMatchObject({
    status: 'passed',
    summary: '2 tests passed in 2 files',
    config: { settings: [{ label: 'Script' }, ...uiTests] },
  })
  // `info.retry` is 0 at the first attempt and 1 at the second, so the value is 2, which fails,
  // and then 3, which passes. This configuration allows one retry.
  writeFileSync(
    join(root, 'slow/pay.spec.js'),
    opens(3).replace('() => expect(3)', '({}, info) => expect(info.retry + 2)'),
  )
  expect(await outcomeOf(root)).toMatchObject({
    status: 'needs_review',
    summary: '1 test passed only when repeated',
    findings: [{ severity: 'low', title: 'costs 3 passed on retry' }],
  })
  // Asking for `page` makes Playwright start a browser, which isn't installed here. That is a
  // matter of setup and not a failed test, so the check hasn't looked.
  writeFileSync(join(root, 'slow/pay.spec.js'), opens(3).replace('() =>', 'async ({ page }) =>'))
  expect(await outcomeOf(root)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    findings: [{ rule: 'plovin.setup.playwright.browser' }],
  })
  // Now the server that the first configuration waits for throws as it starts, so no test gets to
  // run. The finding has to lead to serve.js and show its error.
  writeFileSync(
    join(root, 'playwright.config.js'),
    `export default { testDir: 'e2e', webServer: { command: 'node serve.js', port: 1 } }`,
  )
  writeFileSync(join(root, 'serve.js'), `throw new Error('No shop')`)
  expect(await outcomeOf(root)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    findings: [{ rule: 'test.unhandled', file: 'serve.js', snippet: expect.stringContaining('No shop') }],
  })
})

// Both scripts watch and end with `|| true`, so neither the end of the command nor its exit code
// tells of a failure. It has to come from the report. Mocha is given the file's name, because by
// default it looks only in the folder “test”.
test.each([
  ['jest', `test.only('pays', () => {})\ntest('ships', () => { throw new Error('No') })`, ''],
  ['mocha', `it.only('pays', () => {})\nit('ships', () => { throw new Error('No') })`, ' pay.test.js'],
])('the real %s names what fails, and what a picked test hides', async (tool, picked, args) => {
  const scripts = { test: `${tool} --watch${args} || true` }
  const files = { 'package.json': { scripts }, 'pay.test.js': picked.replace('.only', '') }
  // Where the runner isn't installed on this computer, the case ends here and counts as passed
  // without having checked anything.
  if (!hasTool(tool)) return
  const root = testProduct(files, { tools: [tool] })
  expect(await outcomeOf(root)).toMatchObject({
    status: 'failed',
    summary: '1 of 2 tests failed',
    findings: [{ title: 'ships failed', file: 'pay.test.js', line: 2 }],
  })
  // With “.only” back, just “pays” runs, and it passes. The failure of “ships” is now hidden, so
  // the check may not pass.
  writeFileSync(join(root, 'pay.test.js'), picked)
  expect(await outcomeOf(root)).toMatchObject({ status: 'needs_review', findings: [{ rule: 'test.only' }] })
})

const nodeTest = (does = '', how = 'test') => `require('node:test').${how}('pays', () => {${does}})`
/**
 * The error has the words of a refused connection. In the table below, port 5432 leads to a
 * service that doesn't run, while 8080 remains an ordinary failed test.
 */
const refused = (port: number) => nodeTest(`throw new Error('connect ECONNREFUSED 127.0.0.1:${port}')`)

// Each row has a script, then the expected `hasLooked`, `status` and `summary`. Neither the report
// nor the exit code is enough alone: `node --test broken.js || true` ends with 0, yet its test has
// failed, and `node --test pay.test.js && exit 3` fails though its test has passed.
test.each([
  ['node --test pay.test.js', true, 'passed', '1 test passed in 1 file'],
  ['node --test --watch pay.test.js', true, 'passed', '1 test passed in 1 file'],
  ['node --test pay.test.js && node --test broken.js', true, 'failed', '1 of 2 tests failed'],
  ['node --test broken.js || true', true, 'failed', '1 of 1 test failed'],
  ['node --test pay.test.js && exit 3', false, 'failed', 'All tests passed, but the test command failed'],
  ['exit 3', false, 'failed', 'The test script failed'],
  ['node --test hook.js', true, 'failed', 'hook.js failed outside its tests'],
  ['node --test pay.test.js suite.js', true, 'failed', 'suite.js couldn’t run'],
  ['node --test pay.test.js exits.js', false, 'failed', '1 test didn’t finish'],
  ['node --test pay.test.js helps.js', true, 'passed', '1 test passed in 1 file'],
  ['node --test pay.test.js leaves.js', true, 'passed', '1 test passed in 1 file'],
  // Tests and other programs see this computer as they would without a check.
  ['NODE_OPTIONS=--test-reporter=dot node --test alone.js', true, 'passed', '1 test passed in 1 file'],
  ['node alone.js; node --test pay.test.js', true, 'passed', '1 test passed in 1 file'],
  ['rm -r .vask && node --test pay.test.js', true, 'passed', '1 test passed in 1 file'],
  // A server that the tests need may watch, too.
  [
    'node node_modules/nodemon/bin.js serve.js & node --test asks.js',
    true,
    'passed',
    '1 test passed in 1 file',
  ],
  [
    'node node_modules/nodemon/bin.js --test pay.test.js',
    false,
    'failed',
    'The test command goes on until it’s stopped: nodemon',
  ],
  [
    'node node_modules/nodemon/bin.js pay.test.js',
    false,
    'failed',
    'The test command goes on until it’s stopped: nodemon',
  ],
  [
    'node node_modules/nodemon/bin.js stuck.js',
    false,
    'failed',
    'The test command goes on until it’s stopped: nodemon',
  ],
  // It is killed before it knows of any test.
  ['node --test stops.js || true', false, 'failed', 'node couldn’t run'],
  ['node --test gone.js || true', false, 'failed', 'node couldn’t run'],
  ['node --test left.js', false, 'needs_review', 'No unit test ran'],
  ['node --test --test-only only.js', false, 'needs_review', '“.only” keeps other tests from running'],
  ['node --test data.js', false, 'failed', 'The tests need a service that doesn’t run: localhost:5432'],
  ['node --test server.js', true, 'failed', '1 of 1 test failed'],
  ['node karma.js', false, 'failed', 'The browser that the tests open isn’t installed'],
  // With a runner that nobody knows, the words count.
  ['node fails.js; node --test pay.test.js', true, 'passed', '1 test passed in 1 file'],
  ['node passes.js', true, 'passed', 'The test script passed'],
  ['node passes.js && node none.js', false, 'failed', 'A part of the test command finds no tests, and fails'],
  ['node fails.js', false, 'needs_review', '1 test failed, and the test command ends as if all had passed'],
  // What runs no test leaves them to their own runner.
  ['echo "3 tests passed"', true, 'passed', '1 test passed in 1 file'],
  ['echo "Error: no test specified" && exit 1', true, 'passed', '1 test passed in 1 file'],
])('the whole test command counts: %s', async (script, hasLooked, status, summary) => {
  // Every row gets all of these files and its script picks some. helps.js defines no test when
  // it's loaded, and leaves.js deletes itself, so neither adds to the count. stops.js kills its
  // parent, which is the test runner, and waits 2 seconds so as not to finish first. serve.js
  // listens on any free port and writes its number to a file, for which asks.js waits before it
  // calls the server.
  const root = testProduct({
    'package.json': {
      name: 'shop',
      scripts: { test: script },
    },
    'pay.test.js': nodeTest(),
    'hook.js': `const { after, describe, test } = require('node:test')
describe('shop', () => { after(() => { throw new Error('Left open') }); test('pays', () => {}) })`,
    'suite.js': nodeTest(`throw new Error('No money')`, 'describe'),
    'exits.js': `const { test } = require('node:test')
test('starts', () => process.exit(0))
test('ships', () => { throw new Error('No') })`,
    'helps.js': `const { test } = require('node:test')\nexports.pays = name => {\n  test(name, () => {})\n}`,
    'leaves.js': `require('node:fs').unlinkSync(__filename)`,
    'alone.js': nodeTest(
      `const { PATH } = process.env
require('node:child_process').execFileSync('node', ['--version'], { env: { PATH } })`,
    ),
    'serve.js': `process.on('SIGTERM', () => process.exit())
require('node:http').createServer((_, answer) => answer.end()).listen(0, function () {
  require('node:fs').writeFileSync('port', String(this.address().port))
})`,
    'asks.js': `const { existsSync, readFileSync } = require('node:fs')
require('node:test').test('answers', async () => {
  while (!existsSync('port')) await new Promise(done => setTimeout(done, 50))
  await fetch('http://localhost:' + readFileSync('port', 'utf8'))
})`,
    'stops.js': nodeTest('process.kill(process.ppid); return new Promise(done => setTimeout(done, 2000))'),
    // All that it notes has the same time.
    'stuck.js': 'Date.now = () => 0\nprocess.exitCode = 1',
    'karma.js': `console.log('ERROR [launcher]: Cannot start ChromeHeadless\\n\\tCan not find the binary /x')
process.exit(1)`,
    'passes.js': `console.log('3 tests passed')`,
    'fails.js': `console.log('3 passed, 1 failed')`,
    'none.js': `console.log('No tests found')\nprocess.exit(1)`,
    'broken.js': nodeTest(`throw new Error('No money')`),
    'left.js': nodeTest('', 'test.skip'),
    'only.js': nodeTest('', 'test.only'),
    'data.js': refused(5432),
    'server.js': refused(8080),
    // It waits for changes, also when the program has ended.
    'node_modules/nodemon/bin.js': `require('node:child_process').spawn('node', process.argv.slice(2), { stdio: 'inherit' })
setInterval(() => {}, 1000)`,
  })
  expect(await outcomeOf(root)).toMatchObject({ hasLooked, status, summary })
})

// With no test file anywhere, printed words such as “3 tests passed” prove nothing, unlike in the
// table above, where the product has tests that can be run without the script. In the first row
// npm skips the workspace, which has no test script, and still ends well.
test.each([
  ['npm test --workspaces --if-present', 'Nothing shows that a test ran'],
  ['echo "3 tests passed"', 'Nothing shows that a test ran'],
  ['echo "No tests found" && exit 1', 'No unit tests in the repository'],
  ['echo "Error: no test specified" && exit 1', 'Nothing at the root of the repository runs its unit tests'],
])('a product without tests isn’t green: %s', async (script, summary) => {
  const pack = { name: 'shop', workspaces: ['mail'], scripts: { test: script } }
  expect(await outcomeOf(testProduct({ 'package.json': pack, 'mail/package.json': {} }))).toMatchObject({
    hasLooked: false,
    status: 'needs_review',
    findings: [{ rule: 'plovin.missing.tests' }],
    summary,
  })
})

test.each([
  ['node --test\n', 'passed', '1 test passed in 1 file'],
  ['@node --test\n\tnode check.js\n', 'failed', 'All tests passed, but the test command failed'],
])('without a test script, “make test” is the product’s command: %j', async (recipe, status, summary) => {
  // `recipe` comes behind a tab and must end with a line break, or “build:” wouldn't start a rule
  // of its own. The target also has a prerequisite and a comment behind it, which mustn't keep it
  // from being recognised. In the second case check.js ends with 2 after the tests have passed, so
  // make fails.
  const root = testProduct({
    Makefile: `.PHONY: test\ntest: build ## Runs them\n\t${recipe}build:\n\techo Built\n`,
    'package.json': { name: 'shop' },
    'pay.test.js': nodeTest(),
    'check.js': 'process.exit(2)',
  })
  expect(await outcomeOf(root)).toMatchObject({ status, summary, config: { command: 'make test' } })
})

// The root's script reaches only apps/web. The tests of apps/mail have to be run by that package's
// own script, and apps/docs has a script that runs none.
test('each package’s tests run, by the root’s script or by their own', async () => {
  const own = { scripts: { test: 'node --test' } }
  const root = testProduct({
    'package.json': { name: 'shop', workspaces: ['apps/*'], scripts: { test: 'npm test -w apps/web' } },
    'apps/web/package.json': { name: 'web', version: '1.0.0', ...own },
    'apps/web/a.test.js': nodeTest(),
    'apps/mail/package.json': { name: 'mail', ...own },
    'apps/mail/src/a.test.js': nodeTest('throw new Error("No stamp")'),
    'apps/docs/package.json': { name: 'docs', scripts: { test: 'echo "No tests yet"' } },
  })
  // The root's own result stands first and without a folder, while that of apps/mail is named by
  // its folder. Paths in findings start at the repository's root, not at the package.
  expect(await outcomeOf(root)).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: '1 test passed in 1 file · apps/mail: 1 of 1 test failed',
    findings: [{ title: 'pays failed', file: 'apps/mail/src/a.test.js', line: 1 }],
    output: { stats: expect.arrayContaining([expect.objectContaining({ label: 'Passed', value: '1' })]) },
  })
  writeFileSync(join(root, 'apps/mail/src/a.test.js'), nodeTest())
  const { status, output } = await outcomeOf(root)
  // A package without tests doesn't keep the others from passing, but it's named in the last of
  // the stats.
  expect([status, output?.stats?.at(-1)]).toEqual([
    'passed',
    { label: 'Without tests', value: 'apps/docs', tone: null },
  ])
})

test('a package’s own command runs once, also where the root has run its tests', async () => {
  const scripts = { test: 'npm run unit && node ship.js', unit: 'node --test' }
  const goesIntoFolder = { test: 'cd src && node --test' }
  const root = testProduct({
    'mail/package.json': { name: '@shop/mail', version: '1.0.0', scripts },
    'mail/a.test.js': nodeTest(),
    'mail/ship.js': '',
    'till/package.json': { name: 'till', version: '1.0.0', scripts: goesIntoFolder },
    'till/src/a.test.js': nodeTest(),
  })
  // Replaces only the root's script, so the packages and their files stay as they are between the
  // two calls.
  const summaryWith = async (script: string) => {
    const pack = { name: 'shop', workspaces: ['mail', 'till'], scripts: { test: script } }
    writeFileSync(join(root, 'package.json'), JSON.stringify(pack))
    return (await outcomeOf(root)).summary
  }
  // This command runs both packages' own scripts. If the check ran them again, the summary would
  // have parts for mail and till.
  expect(await summaryWith('npm test --workspaces')).toBe('2 tests passed in 2 files')
  writeFileSync(join(root, 'mail/ship.js'), 'throw new Error("No stamp")')
  // From the root, `node --test` finds both files itself but calls no package's script. These
  // still have to run, which is how the failing ship.js behind mail's test comes to light. Their
  // tests run a second time, yet the total stays at 2.
  expect(await summaryWith('node --test')).toBe(
    '2 tests passed in 2 files · mail: All tests passed, but the test command failed · till: 1 test passed in 1 file',
  )
})

test('without a package at the root, each has its own runner', async () => {
  const root = testProduct({
    'frontend/package.json': { name: 'web', type: 'module', devDependencies: { vitest: '4' } },
    'frontend/src/pay.test.js': `${IMPORT}test('pays', () => { throw new Error('No') })`,
    'backend/package.json': { name: 'api', scripts: { test: 'node --test' } },
    'backend/a.test.js': nodeTest(),
  })
  // Installed in the package's own folder and not at the root, so the runner has to be looked for
  // there.
  installTools(join(root, 'frontend'), ['vitest'])
  expect(await outcomeOf(root)).toMatchObject({
    status: 'failed',
    summary: 'backend: 1 test passed in 1 file · frontend: 1 of 1 test failed',
    findings: [{ title: 'pays failed', file: 'frontend/src/pay.test.js', line: 2 }],
  })
})

// The test uses `test` and `expect` without an import and compares the time zone, so it passes
// only if `--globals` and `TZ=UTC` are kept from the script. The argument `src` has to be kept,
// too: it leaves out the file in e2e, which is for Playwright.
test('the product’s own command says which tests there are, and with what', async () => {
  const scripts = { 'test:unit': 'echo "first" && TZ=UTC vitest src --globals --bail 1' }
  const root = testProduct(
    {
      ...VITEST,
      'package.json': { ...VITEST['package.json'], scripts },
      'src/pay.test.js': `test('pays', () => expect(process.env.TZ).toBe('UTC'))`,
      // For another runner
      'e2e/pay.spec.js': `import { test } from 'playwright/test'\ntest('pays', async ({ page }) => {})`,
    },
    { tools: ['vitest', 'playwright'] },
  )
  // The context is made by hand, because the link below has to stand in its folder for reports
  // before the check runs.
  const { context } = await testContext(root)
  // A link in place of the report leads to nobody's file.
  writeFileSync(join(root, 'notes'), 'mine')
  symlinkSync(join(root, 'notes'), join(context.reports, 'vitest.json'))
  expect(await unitTests.run(context)).toMatchObject({
    hasLooked: true,
    status: 'passed',
    summary: '1 test passed in 1 file',
    config: { command: 'npm run test:unit' },
  })
  // Had the report been written through the link, it would have replaced this text.
  expect(readFileSync(join(root, 'notes'), 'utf8')).toBe('mine')
})

// The lock file makes pnpm the product's package manager, and the given PATH leads to no programs.
// Both checks must report the same matter of setup, instead of failed tests or lint errors.
test('a package manager that isn’t installed is no fault of the product', async () => {
  const root = testProduct({
    'package.json': { scripts: { test: 'node --test', lint: 'node --check a.js' } },
    'pnpm-lock.yaml': '',
  })
  const { context } = await testContext(root, { shellEnv: { PATH: '/no/programs' } })
  const missing = [{ rule: 'plovin.setup.pnpm', title: expect.stringMatching(/^pnpm isn’t installed on /) }]
  expect(await unitTests.run(context)).toMatchObject({ status: 'failed', findings: missing })
  expect(await lint.run(context)).toMatchObject({ status: 'failed', findings: missing })
})

// Only the empty repository is said to have no unit tests. A Cargo.toml, or workspaces in
// package.json, suggests that tests may be elsewhere, so the summary speaks of the root alone and
// the hint names the file that led to this.
test.each([
  [{}, 'No unit tests in the repository', /^The repository has no test runner/],
  [{ 'Cargo.toml': '' }, /^Nothing at the root/, /see Cargo\.toml/],
  [{ 'package.json': { workspaces: ['mail'] } }, /^Nothing at the root/, /see package\.json/],
])('tests that may be elsewhere aren’t called missing: %j', async (files, summary, fixHint) => {
  expect(await outcomeOf(testProduct(files))).toMatchObject({
    hasLooked: false,
    status: 'needs_review',
    summary: expect.stringMatching(summary),
    findings: [{ rule: 'plovin.missing.tests', fixHint: expect.stringMatching(fixHint) }],
  })
})

// The first frame is in data.test.js, whose name ends with “a.test.js”. Comparing only the ends of
// names would give 3 instead of 12. For a file that isn't in the stack the answer is `null`, not a
// line of some other file.
test('a failure’s line is the one in the test’s own file', () => {
  const stack = 'Error: x\n    at f (/shop/src/data.test.js:3:4)\n    at /shop/src/a.test.js:12:5'
  expect(stackLine([stack], '/shop/src/a.test.js')).toBe(12)
  expect(stackLine([stack], '/shop/src/b.test.js')).toBe(null)
})
