// The product's own test command in the whole application, from its installation to its results on the stage's screen.

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApplication } from '../whole-applications'
import { builtShop } from './run/for-tests'

test('a test command that fails names its test, and passes once that is mended', async () => {
  const t = await builtShop({
    'package.json': JSON.stringify({ name: 'shop', type: 'module', scripts: { test: 'node --test' } }),
    'pay.test.js': `import { existsSync } from 'node:fs'
import { test } from 'node:test'
test('has a price', () => {})
test('pays', () => {
  if (!existsSync(process.env.HOME + '/mended')) throw new Error('No money')
})\n`,
  })
  const app = await startApplication(t)
  const unitTests = async () => {
    const { checks, error } = await app.idle('testing')
    expect(error).toBeNull()
    return checks.find(({ key }) => key === 'unit')
  }
  // Looking at the stage begins what waits there.
  await app.view('testing')
  expect(await unitTests()).toMatchObject({
    status: 'failed',
    summary: '1 of 2 tests failed',
    findings: [{ title: 'pays failed', file: 'pay.test.js', line: 4, resolution: 'open' }],
  })

  writeFileSync(join(t.home, 'mended'), '')
  await app.ask('testing.start', t.id)
  expect(await unitTests()).toMatchObject({ status: 'passed', summary: '2 tests passed in 1 file' })
})
