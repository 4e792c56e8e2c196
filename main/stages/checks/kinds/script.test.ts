/*
 * Runs real npm scripts in throwaway products and checks what scriptOutcome makes of their exit
 * code and output. Each test hands the text of a `lint.js` to `runs`, which builds the product
 * around it and judges the run with the shared `CHECK`. Together they cover a pass, a failure with
 * listed problems, failures that prove nothing, very long output, and a script that never ends.
 */
import { expect, test } from 'vitest'
import { remember } from '../../../core/process'
import { testContext, testProduct } from '../for-tests'
import { scriptOutcome } from './script'

/**
 * There is no `warned` text, so exit code 0 passes whatever the script prints. `problems` makes a
 * failed run search its output for files and lines.
 */
const CHECK = {
  tool: 'npm run lint',
  passed: 'The lint script passed',
  failed: 'The lint script failed',
  hint: 'The log has the linter’s output.',
  problems: true,
}

/** The script is what `lint.js` does. */
async function runs(script: string, more: Parameters<typeof testContext>[1] = {}) {
  // `src/pay.js` has to exist, because a problem counts only when its file is in the checkout. Its
  // content is never linted: the problems are just what `lint.js` prints.
  const root = testProduct({
    'package.json': { name: 'shop', scripts: { lint: 'node lint.js' } },
    'src/pay.js': 'let a = 1\nvar b = 2\n',
    'lint.js': script,
  })
  return scriptOutcome((await testContext(root, more)).context, 'lint', CHECK)
}

test('a script’s exit code counts, and its output names the problems', async () => {
  expect(await runs('console.log("ℹ tests 3\\nℹ pass 3\\nℹ fail 0")')).toMatchObject({
    hasLooked: true,
    status: 'passed',
    summary: 'The lint script passed',
    findings: [],
    output: {
      stats: [
        { label: 'Exit code', value: '0', tone: 'success' },
        { label: 'Tests', value: '3' },
        { label: 'Passed', value: '3' },
        { label: 'Failed', value: '0', tone: null },
        { label: 'Output', value: expect.stringMatching(/^\d+ lines$/) },
      ],
    },
    config: {
      command: 'npm run lint',
      files: ['package.json'],
      settings: [{ label: 'Script', value: 'node lint.js' }],
    },
  })
  // Three of the five lines count. The first loses its "./" and its "error:", the second its full
  // path, and the third has neither column nor rule, so it gets `script.lint` and the general
  // hint. The fourth names a file that doesn't exist, and the fifth leads out of the checkout.
  const problems = `
    console.log('./src/pay.js:2:1: error: Unexpected var (no-var)')
    console.log(__dirname + '/src/pay.js:2:5: E501 line too long')
    console.log('src/pay.js:1 warning - Never reassigned')
    console.log('src/gone.js:1:1: Unexpected var (no-var)')
    console.log('../../../../../../../etc/host.conf:1:1: Unexpected (no-var)')
    process.exit(1)`
  expect(await runs(problems)).toMatchObject({
    hasLooked: true,
    status: 'failed',
    summary: '3 problems in 1 file',
    findings: [
      {
        file: 'src/pay.js',
        line: 2,
        title: 'Unexpected var',
        rule: 'no-var',
        fixHint: 'npm run lint: no-var.',
      },
      { file: 'src/pay.js', line: 2, title: 'line too long', rule: 'E501' },
      { file: 'src/pay.js', line: 1, title: 'Never reassigned', rule: 'script.lint', fixHint: CHECK.hint },
    ],
  })
})

test('thousands of lines and blanks hold nothing up', async () => {
  // Setting `exitCode` lets Node write all of the output before it ends, whereas `process.exit`
  // could cut it off.
  const outcome = await runs(`
    console.log('x\\n\\n'.repeat(1e5) + 'src/pay.js:1:1: Un' + ' '.repeat(3e5) + 'expected (no-var)')
    process.exitCode = 1`)
  expect(outcome.findings).toMatchObject([{ title: 'Un expected', rule: 'no-var' }])
}, 60_000)

test.each([
  ['fails without a word about files', 'console.error("Oops"); process.exit(2)', 'Oops'],
  [
    'is killed while it prints',
    `console.log('src/pay.js:1:1: No (x)'); process.kill(process.pid, 9)`,
    'No (x)',
  ],
])('a script that %s has not looked', async (_, script, text) => {
  // The first script ends by itself but names no file. The second prints a line that would count
  // as a problem, but it was killed, so the line only shows up in the snippet.
  expect(await runs(script)).toMatchObject({
    hasLooked: false,
    status: 'failed',
    summary: 'The lint script failed',
    findings: [{ rule: 'script.lint', severity: 'high', snippet: expect.stringContaining(text) }],
  })
})

test('a script that hangs is ended, and no secret that it has printed is in its finding', async () => {
  // The value must be known before the script prints it, or it couldn't be taken out of the
  // output.
  remember('SHOP_TOKEN', 'tok-1234567890')
  const outcome = await runs(
    `console.log('x'.repeat(300) + ' tok-1234567890'); setInterval(() => {}, 1000)`,
    {
      timeoutMs: 3000,
    },
  )
  // The limit is 3 seconds, yet the wording doesn't go below a minute.
  expect(outcome).toMatchObject({ hasLooked: false, summary: 'npm run lint didn’t finish in 1 minute' })
  // Looks for the start of the token alone, so that a piece left over from shortening the text
  // would fail the test too.
  expect(JSON.stringify(outcome.findings)).not.toContain('tok-')
})
