import { spawnSync } from 'node:child_process'
import { chownSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'

/** The user id of “nobody” on Linux. */
const NOBODY = 65_534

// Only root can make a folder that belongs to somebody else.
test.runIf(process.getuid?.() === 0)('agents that another user has put there are not run', () => {
  const folder = mkdtempSync(join(tmpdir(), 'agents-'))
  const planted = join(folder, 'plovin-agents')
  mkdirSync(planted)
  chownSync(planted, NOBODY, NOBODY)
  const script = join(import.meta.dirname, 'test-agents.mjs')
  // With this PATH there is no npm: should the folder be trusted after all, nothing is installed.
  const { status, stderr } = spawnSync(process.execPath, [script], {
    env: { TMPDIR: folder, PATH: folder },
    encoding: 'utf8',
  })
  rmSync(folder, { recursive: true })
  expect([status, stderr]).toEqual([1, expect.stringContaining('belongs to another user')])
})
