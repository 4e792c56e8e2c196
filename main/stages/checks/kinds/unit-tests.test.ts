import { chmodSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { withSnippets } from '../findings/source'
import { installTools, testContext, testProduct } from '../for-tests'
import type { NewFinding } from '../records'
import { stackLine } from './test-report'
import { unitTests } from './unit-tests'

const outcomeOf = async (root: string) => unitTests.run((await testContext(root)).context)

const VITEST = { 'package.json': { name: 'shop', type: 'module', devDependencies: { vitest: '4' } } }
const IMPORT = `import { expect, test } from 'vitest'\n`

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
      'src/words.test.js': `${IMPORT}test('says so', () => { throw new Error('No tests found') })\n`,
    },
    { tools: ['vitest'] },
  )
  expect(await outcomeOf(root)).toMatchObject({
    ...{ looked: true, status: 'failed', summary: '2 of 4 tests failed', sub: '3 findings', tool: 'vitest' },
    findings: expect.arrayContaining([
      expect.objectContaining({
        ...{ severity: 'high', title: 'adds tax failed', file: 'src/pay.test.js', line: 5 },
        fixHint: expect.stringMatching(/^AssertionError: expected 1 to be 2/),
      }),
      expect.objectContaining({
        ...{ title: 'src/torn.test.js couldn’t run', rule: 'test.suite' },
        snippet: 'Cannot find module ‘./gone’ imported from src/torn.test.js'.replace(/[‘’]/g, "'"),
      }),
      expect.objectContaining({ title: 'says so failed' }),
    ]),
    config: { tool: expect.stringMatching(/^Vitest \d/), files: ['vitest.config.js'] },
  })

  for (const name of ['torn', 'words']) rmSync(join(root, `src/${name}.test.js`))
  writeFileSync(
    join(root, 'src/pay.test.js'),
    `${IMPORT}
test('sends a receipt', () => { setTimeout(() => { throw new Error('too late') }, 20) })
test('waits', () => new Promise(done => setTimeout(done, 200)))\n`,
  )
  expect(await outcomeOf(root)).toMatchObject({
    ...{ looked: true, status: 'failed', summary: '1 error outside the tests' },
    findings: [{ rule: 'test.unhandled', snippet: expect.stringMatching(/^Error: too late/) }],
  })
})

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
    ...{ looked: false, status: 'failed', findings: [{ rule: 'test.unhandled' }] },
  })
})

test('a framework that sets Vitest up itself runs the tests', async () => {
  const pack = { devDependencies: { vitest: '4' }, scripts: { test: 'ng test' } }
  const files = { 'package.json': pack, 'node_modules/.bin/ng': '#!/bin/sh\necho "  Tests  2 passed (2)"\n' }
  const root = testProduct(files, { tools: ['vitest'] })
  chmodSync(join(root, 'node_modules/.bin/ng'), 0o755)
  expect(await outcomeOf(root)).toMatchObject({ status: 'passed', summary: 'The test script passed' })
})

test('tests pass only when some ran and all were read', async () => {
  const root = testProduct(VITEST, { tools: ['vitest'] })
  const outcomes = []
  for (const content of [
    null,
    `test.skip('later', () => {})`,
    `test.skip('later', () => {})\ntest('now', () => {})`,
  ]) {
    if (content) writeFileSync(join(root, 'pay.test.js'), IMPORT + content)
    const { looked, status, summary, findings } = await outcomeOf(root)
    outcomes.push([looked, status, summary, ...findings.map(({ rule }) => rule)])
  }
  // The report of the attempt before is still there.
  writeFileSync(join(root, 'vitest.config.js'), 'export default {')
  const { looked, status, summary } = await outcomeOf(root)
  expect([...outcomes, [looked, status, summary]]).toEqual([
    [false, 'needs_review', 'No unit tests in the repository', 'plovin.missing.tests'],
    [false, 'needs_review', 'No unit test ran', 'plovin.missing.tests'],
    [true, 'passed', '1 test passed in 1 file, 1 skipped'],
    [false, 'failed', 'vitest couldn’t run'],
  ])
})

test('a failed test that is skipped or gone isn’t mended', async () => {
  const root = testProduct(
    { ...VITEST, 'a.test.js': `${IMPORT}test('ships', () => {})`, 'b.test.js': '' },
    { tools: ['vitest'] },
  )
  const check = async (test: string, open: NewFinding[] = []) => {
    writeFileSync(join(root, 'b.test.js'), IMPORT + test)
    return unitTests.run((await testContext(root, { open })).context)
  }
  const FAILS = `test('pays', () => expect(1).toBe(2))`
  const open = await withSnippets(root, (await check(FAILS)).findings)
  for (const gone of [FAILS.replace('test', 'test.skip'), `test('sends', () => {})`])
    expect(await check(gone, open)).toMatchObject({
      ...{ looked: true, status: 'needs_review', findings: open },
      summary: expect.stringMatching(/ · 1 failed test no longer runs$/),
    })
  expect(await check(FAILS.replace('2', '1'), open)).toMatchObject({ status: 'passed', findings: [] })
})

test('a failed test that passes elsewhere, or by another script, is mended', async () => {
  const FAILS = `${IMPORT}test('pays', () => expect(1).toBe(2))`
  const root = testProduct({ ...VITEST, 'a.test.js': FAILS, 'b.test.js': 'let = 1' }, { tools: ['vitest'] })
  const check = async (open: NewFinding[]) => unitTests.run((await testContext(root, { open })).context)
  const open = await withSnippets(root, (await check([])).findings)
  expect(open.map(({ rule }) => rule).sort()).toEqual(['test.failed', 'test.suite'])
  rmSync(join(root, 'a.test.js'))
  rmSync(join(root, 'b.test.js'))
  writeFileSync(join(root, 'pay.test.js'), FAILS.replace('2', '1'))
  writeFileSync(join(root, 'b.test.ts'), `${IMPORT}test('sends', () => {})`)
  expect(await check(open)).toMatchObject({ status: 'passed', findings: [] })
  // Its report names the tests, what a script prints need not.
  const scripts = { test: 'vitest run && node more.js' }
  writeFileSync(join(root, 'package.json'), JSON.stringify({ ...VITEST['package.json'], scripts }))
  writeFileSync(join(root, 'more.js'), '')
  const there = open.map(each => ({ ...each, file: 'pay.test.js' }))
  expect(await check(there)).toMatchObject({ status: 'passed', findings: [] })
  expect(await check(open)).toMatchObject({ status: 'needs_review', findings: open, lost: open })
})

test('tests of another folder say nothing of the product', async () => {
  const other = testProduct({ 'a.test.js': `import { test } from 'vitest'\ntest('pays', () => {})` })
  installTools(other, ['vitest'])
  const scripts = { test: `vitest run --root "${other}"` }
  const root = testProduct(
    { 'package.json': { ...VITEST['package.json'], scripts }, 'a.test.js': '' },
    { tools: ['vitest'] },
  )
  expect(await outcomeOf(root)).toMatchObject({
    ...{ looked: false, status: 'needs_review', summary: 'The tests that ran aren’t the product’s' },
  })
})

/** It writes a report that the real one has written. */
function jestProduct(recorded: string, then = '', scripts = {}) {
  const root = testProduct({
    'package.json': { name: 'shop', devDependencies: { jest: '30' }, scripts },
    'test/pay.test.js': 'test()\n'.repeat(9),
    'node_modules/.bin/jest': `#!/usr/bin/env node
const file = process.argv.find(arg => arg.startsWith('--outputFile='))
if (!file) return console.log('30.5.0')
const report = require('node:fs').readFileSync(${JSON.stringify(join(import.meta.dirname, 'recorded', recorded))}, 'utf8')
require('node:fs').writeFileSync(file.slice(13), report.replaceAll('/shop/', process.cwd() + '/'))
${then}`,
  })
  chmodSync(join(root, 'node_modules/.bin/jest'), 0o755)
  return root
}

test('Jest’s report is read in the same way', async () => {
  expect(await outcomeOf(jestProduct('jest-failing.json', 'process.exitCode = 1'))).toMatchObject({
    ...{ looked: true, status: 'failed', summary: '1 of 6 tests failed', tool: 'jest' },
    findings: [
      { title: 'test/torn.test.js couldn’t run', rule: 'test.suite' },
      { title: 'cart adds tax failed', file: 'test/pay.test.js', line: 4, rule: 'test.failed' },
    ],
    config: { tool: 'Jest 30.5.0' },
  })
  // A coverage threshold, for one: no test has failed.
  expect(await outcomeOf(jestProduct('jest-only.json', 'process.exitCode = 1'))).toMatchObject({
    ...{ looked: true, status: 'passed', summary: '1 test passed in 1 file, 2 skipped' },
  })
})

test('a test script that watches never ends: Jest runs by itself', async () => {
  const { context, lines } = await testContext(jestProduct('jest-only.json', '', { test: 'jest --watchAll' }))
  expect(await unitTests.run(context)).toMatchObject({ looked: true, status: 'passed', tool: 'jest' })
  expect(lines.map(({ text }) => text)).not.toContain('$ npm run test')
})

test('a server that a test has left open doesn’t keep Jest until the time limit', async () => {
  const open = `console.error('Jest did not exit one second after the test run has completed.')
setInterval(() => {}, 1000)`
  const { context, lines } = await testContext(jestProduct('jest-only.json', open), { timeoutMs: 600_000 })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const outcome = unitTests.run(context)
  await vi.waitFor(() => expect(lines.some(({ text }) => text.startsWith('Jest did not exit'))).toBe(true))
  vi.advanceTimersByTime(10_000)
  expect(await outcome).toMatchObject({ looked: true, status: 'passed' })
})

test.each([
  ['node --test', true, 'passed', 'The test script passed'],
  ['node --test nothing.js', false, 'failed', 'The test script failed'],
  [`echo '# tests 2' && echo '# pass 0' && echo '# skipped 2'`, false, 'needs_review', 'No unit test ran'],
  ['echo "No test files found, exiting with code 0"', false, 'needs_review', 'No unit test ran'],
  ['echo "  0 passing (1ms)"', false, 'needs_review', 'No unit test ran'],
  ['echo "3 tests passed"', false, 'needs_review', 'Nothing shows that a test ran'],
  ['node says.js', false, 'needs_review', 'Nothing shows that a test ran'],
  ['echo "No tests yet"', false, 'needs_review', 'Nothing shows that a test ran'],
  ['npm test --workspaces --if-present', false, 'needs_review', 'Nothing shows that a test ran'],
  ['node --test broken.js || true', true, 'failed', '1 test failed'],
  [
    'n=3; echo "No tests found" && echo "Tests: 2 skipped, $n passed, 5 total"',
    true,
    'passed',
    'The test script passed',
  ],
  ['echo "Error: no test specified" && exit 1', false, 'needs_review', 'No unit tests in the repository'],
])('without a known runner, the test script counts: %s', async (script, looked, status, summary) => {
  const root = testProduct({
    'package.json': {
      ...{ name: 'shop', scripts: { test: script } },
      ...(script.includes('--workspaces') && { workspaces: ['mail'] }),
    },
    ...{ 'pay.test.js': `require('node:test').test('pays', () => {})`, 'mail/package.json': {} },
    'says.js': `console.log('# tests 3\\n# pass 3')`,
    'broken.js': `require('node:test').test('pays', () => { throw new Error('No money') })`,
  })
  expect(await outcomeOf(root)).toMatchObject({ looked, status, summary })
})

const NODE_TEST = (does = '') => `require('node:test').test('pays', () => {${does}})`

test('each package’s tests run, by the root’s script or by their own', async () => {
  const own = { scripts: { test: 'node --test' } }
  const root = testProduct({
    'package.json': { name: 'shop', workspaces: ['apps/*'], scripts: { test: 'npm test -w apps/web' } },
    'apps/web/package.json': { name: 'web', version: '1.0.0', ...own },
    'apps/web/a.test.js': NODE_TEST(),
    'apps/mail/package.json': { name: 'mail', ...own },
    'apps/mail/src/a.test.js': NODE_TEST('throw new Error("No stamp")'),
    'apps/docs/package.json': { name: 'docs', scripts: { test: 'echo "No tests yet"' } },
  })
  expect(await outcomeOf(root)).toMatchObject({
    ...{ looked: false, status: 'failed', sub: '1 finding' },
    summary: 'The test script passed · apps/mail: The test script failed',
    findings: [
      {
        title: 'apps/mail: The test script failed',
        snippet: expect.stringMatching(/# fail 1\n(?!.*npm error)/s),
      },
    ],
    output: { stats: expect.arrayContaining([expect.objectContaining({ label: 'Passed', value: '1' })]) },
  })
  writeFileSync(join(root, 'apps/mail/src/a.test.js'), NODE_TEST())
  const { status, output } = await outcomeOf(root)
  expect([status, output.stats.at(-1)]).toEqual([
    'passed',
    { label: 'Without tests', value: 'apps/docs', tone: null },
  ])
})

test('without a package at the root, each has its own runner', async () => {
  const root = testProduct({
    'frontend/package.json': { name: 'web', type: 'module', devDependencies: { vitest: '4' } },
    'frontend/src/pay.test.js': `${IMPORT}test('pays', () => { throw new Error('No') })`,
    'backend/package.json': { name: 'api', scripts: { test: 'node --test' } },
    'backend/a.test.js': NODE_TEST(),
  })
  installTools(join(root, 'frontend'), ['vitest'])
  expect(await outcomeOf(root)).toMatchObject({
    ...{ status: 'failed', summary: 'backend: The test script passed · frontend: 1 of 1 test failed' },
    findings: [{ title: 'pays failed', file: 'frontend/src/pay.test.js', line: 2 }],
  })
})

test('the product’s own command says which tests there are, and with what', async () => {
  const root = testProduct(
    {
      ...VITEST,
      'package.json': {
        ...VITEST['package.json'],
        scripts: {
          test: 'npm run test:unit',
          'test:unit': 'echo "first" && TZ=UTC vitest run src --globals --bail 1',
          // As a threshold that isn't reached.
          'posttest:unit': 'exit 3',
        },
      },
      'src/pay.test.js': `test('pays', () => expect(process.env.TZ).toBe('UTC'))`,
      // For another runner
      'e2e/pay.spec.js': `import { test } from 'playwright/test'\ntest('pays', async ({ page }) => {})`,
    },
    { tools: ['vitest', 'playwright'] },
  )
  expect(await outcomeOf(root)).toMatchObject({
    ...{ looked: true, status: 'passed', summary: '1 test passed in 1 file' },
    config: { command: expect.stringMatching(/^npm run test:unit -- --reporter/) },
    output: { stats: expect.arrayContaining([{ label: 'Exit code', value: '3', tone: 'danger' }]) },
  })
})

test.each([
  [{}, 'No unit tests in the repository', /^The repository has no test runner/],
  [{ 'Cargo.toml': '' }, /^Nothing at the root/, /see Cargo\.toml/],
  [{ 'package.json': { workspaces: ['mail'] } }, /^Nothing at the root/, /see package\.json/],
])('tests that may be elsewhere aren’t called missing: %j', async (files, summary, fixHint) => {
  expect(await outcomeOf(testProduct(files))).toMatchObject({
    ...{ looked: false, status: 'needs_review', summary: expect.stringMatching(summary) },
    findings: [{ rule: 'plovin.missing.tests', fixHint: expect.stringMatching(fixHint) }],
  })
})

test('a failure’s line is the one in the test’s own file', () => {
  const stack = 'Error: x\n    at f (/shop/src/data.test.js:3:4)\n    at /shop/src/a.test.js:12:5'
  expect(stackLine([stack], '/shop/src/a.test.js')).toBe(12)
  expect(stackLine([stack], '/shop/src/b.test.js')).toBe(null)
})
