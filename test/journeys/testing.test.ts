// A product is tested, as its user sees it. She has one problem mended, and takes responsibility for the other.

import { join } from 'node:path'
import { expect, test } from 'vitest'
import { SPEC } from '../doubles/agents/sample-product.mjs'
import { openBegunProject } from './begun-project'

/** The checks' tools come from here, so that the product is installed without a registry. */
const MODULES = join(import.meta.dirname, '..', '..', 'node_modules')
const PRODUCT = '# PRODUCT.md — Guest book\n\n## Features\n\n#### Sign the book\n'

/** The linter finds one problem, one test fails, and the test run leaves a file that must not be committed. */
const FILES = {
  '.vask/specs/SPEC.md': SPEC,
  '.vask/specs/PRODUCT.md': PRODUCT,
  '.gitignore': 'node_modules\n',
  '.npmrc': 'package-lock=false\n',
  'package.json': JSON.stringify({
    name: 'guest-book',
    type: 'module',
    devDependencies: Object.fromEntries(
      ['eslint', 'vitest'].map(name => [name, `file:${join(MODULES, name)}`]),
    ),
  }),
  'eslint.config.js': `export default [{ rules: { 'no-debugger': 'error' } }]\n`,
  'book.js': `export function greet(guest) {\n  debugger\n  return 'Hello, ' + guest\n}\n`,
  'book.test.js': `import { mkdirSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { greet } from './book.js'

mkdirSync('coverage', { recursive: true })
writeFileSync('coverage/lcov.info', 'TN:')

test('greets a guest', () => expect(greet('Ana')).toBe('Hello, Ana'))
test('greets guests in their own language', () => expect(greet('João')).toBe('Olá, João'))
`,
}

test('what the checks find is mended or taken on, and only the product reaches the base branch', async () => {
  const { repository, programs, application } = await openBegunProject({
    approved: {
      premise: ['SPEC.md', SPEC],
      features: ['PRODUCT.md', PRODUCT],
      implementation: ['Changelog.md', '# Changes\n'],
    },
    next: ['testing'],
    files: FILES,
  })

  const { page } = application
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const check = (name: string, status: string) => page.locator(`[data-status="${status}"]`, { hasText: name })

  const dismiss = async (name: string, reason: string, statusAfterwards: string) => {
    await check(name, name === 'Unit tests' ? 'failed' : 'needs review').click()
    await button('Dismiss with reason').click()
    await page.getByRole('textbox', { name: 'Reason' }).fill(reason)
    await page.getByRole('dialog').getByRole('button', { name: 'Dismiss', exact: true }).click()
    await check(name, statusAfterwards).waitFor()
  }

  programs.planTurn(/Unexpected 'debugger'/, [
    { write: 'book.js', content: `export const greet = guest => 'Hello, ' + guest\n` },
    { say: 'COMMIT: fix(book): greet without a stop' },
  ])

  // The build was approved elsewhere: whoever opens the stage has its checks run.
  await check('LLM review', 'passed').waitFor()
  await button('Fix with Claude Code').click()
  await check('Lint', 'passed').waitFor()
  await button('Re-run all').waitFor()

  await dismiss('Unit tests', 'Greetings are English for now.', 'resolved')
  // There was nothing to build, so nothing was looked at.
  await dismiss('Build & run', 'It needs no container.', 'not checked')

  const approve = button('Approve Build-result.md').and(page.locator(':enabled'))
  await approve.waitFor()
  await button('Re-run all').click()
  await page.getByText('Run #2').waitFor()
  await approve.click()

  await page.getByLabel('Note (optional)').fill('Good enough for the first guests.')
  await page.getByRole('dialog').getByRole('button', { name: 'Approve', exact: true }).click()
  await page.getByText('Merged into main').waitFor()
  expect(await application.quit()).toBe(0)

  expect(await repository.git('log', '--format=%s', 'main')).toContain('fix(book): greet without a stop')
  // The pipeline file follows a merge a moment later.
  const files = (await repository.git('ls-tree', '-r', '--name-only', 'main')).split('\n')
  expect(files.filter(file => file !== '.vask/pipeline.yaml')).toEqual(
    [...Object.keys(FILES), '.vask/testing/Build-result.md'].sort(),
  )

  const result = await repository.git('show', 'main:.vask/testing/Build-result.md')
  expect(result).toContain('Dismissed — Greetings are English for now. (dismissed in run #1)')
  expect(result).toContain('Good enough for the first guests.')
})
