// Windows, as far as it can be played here: its PowerShell is a script that holds the job.

import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { isAlive } from './processes'
import { run } from './run'

vi.mock('../platform', async original => {
  const platform = await original<typeof import('../platform')>()
  return { ...platform, OS: platform.platformCopy('win32') }
})

test('a server whose starter is gone ends with the program that all began with', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'job-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const server = join(folder, 'server')
  const job = join(folder, 'job')
  writeFileSync(
    join(folder, 'powershell.exe'),
    `#!/bin/sh\n[ "$PLOVIN_PROGRAM" ] || exit\necho "$PLOVIN_PROGRAM" > "${job}"\ncat\nkill "$(cat "${server}")"\n`,
    { mode: 0o755 },
  )
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const script = `sh -c 'setsid sleep 600 > /dev/null 2>&1 & echo $! > "${server}"'; while [ ! -s "${job}" ]; do sleep 0.05; done; echo $$`
  const { code, stdout } = await run('/bin/sh', ['-c', script], { endsAll: true })
  expect([code, existsSync(job) && readFileSync(job, 'utf8')]).toEqual([0, stdout])
  await vi.waitFor(() => expect(isAlive(Number(readFileSync(server, 'utf8')))).toBe(false))
})
