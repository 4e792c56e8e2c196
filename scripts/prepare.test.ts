import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'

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
