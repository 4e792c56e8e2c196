import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testContext, testProduct } from '../testing'
import { lint } from './lint'

const PACKAGE = { name: 'shop', type: 'module' }
const CONFIG = `export default [{ files: ['**/*.js'], rules: { 'no-debugger': 'error', 'no-empty': 'warn' } }]\n`

test('ESLint’s messages are findings, and nothing else is', async () => {
  const root = testProduct(
    {
      'package.json': PACKAGE,
      'eslint.config.js': CONFIG,
      'src/pay.js': 'let a = 1\n  debugger\nif (a) {}\n',
    },
    { tools: ['eslint'] },
  )
  const { context } = await testContext(root)
  const outcome = await lint.run(context)
  expect(outcome).toMatchObject({
    ...{ looked: true, status: 'failed', summary: '1 error, 1 warning in 1 file', tool: 'ESLint' },
    findings: [
      { severity: 'medium', file: 'src/pay.js', line: 2, rule: 'no-debugger' },
      { severity: 'low', file: 'src/pay.js', line: 3, rule: 'no-empty' },
    ],
    config: { tool: expect.stringMatching(/^ESLint \d+\./), files: ['eslint.config.js'] },
  })

  // The report of the attempt before is still there.
  writeFileSync(join(root, 'eslint.config.js'), 'export default [')
  expect(await lint.run(context)).toMatchObject({
    looked: false,
    status: 'failed',
    summary: 'ESLint couldn’t run',
  })
  writeFileSync(join(root, 'eslint.config.js'), `export default [{ ignores: ['src'] }]\n`)
  expect(await lint.run(context)).toMatchObject({
    ...{ status: 'needs_review', findings: [{ rule: 'plovin.missing.linter' }] },
  })
})
