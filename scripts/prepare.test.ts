import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { engines } from '../package.json'
import { isIn } from './node-version.mjs'

test('says which Node.js to install where there is none of the database’s programs for this one', () => {
  const here = `for (const [name, value] of [['platform', 'win32'], ['arch', 'arm64']])
    Object.defineProperty(process, name, { value })`
  const start = spawnSync(
    process.execPath,
    ['--import', `data:text/javascript,${encodeURIComponent(here)}`, join(import.meta.dirname, 'start.mjs')],
    { encoding: 'utf8' },
  )
  expect([start.status, start.stderr]).toEqual([1, expect.stringContaining('Install Node.js for x64')])
})

test.each([
  ['18.20.4', false],
  ['20.18.3', false],
  ['20.19.0', true],
  ['21.7.3', false],
  ['22.11.0', false],
  ['22.12.0', true],
  // The tests' own packages can't be installed there.
  ['23.11.0', false],
  ['24.0.0', true],
  ['26.1.0', true],
])('Node.js %s: %s', (version, fits) => expect(isIn(version, engines.node)).toBe(fits))
