// For the tests of everything that works with GitHub: the double, and the application's settings pointing to it.

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { startGitHub } from '../../../test/doubles/github'
import { readCalls } from '../../../test/doubles/log'
import { loadConfig, setConfig } from '../../core/config'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { setShell } from '../../core/shell'
import { clear, setToken } from './token-store'

/** Ana is connected. Everything is gone when the test ends. */
export async function testGitHub() {
  const folder = mkdtempSync(join(tmpdir(), 'github été '))
  const userData = join(folder, 'user data')
  mkdirSync(userData)
  const shell = fakeShell(userData)
  setShell(shell)
  const log = join(folder, 'calls.jsonl')
  const github = await startGitHub({ folder: join(folder, 'github'), log })
  onTestFinished(async () => {
    await github.close()
    rmSync(folder, { recursive: true, force: true })
  })
  setConfig(loadConfig({ ...github.env, PLOVIN_SHELL_ENV: 'inherit' }))

  const connect = (expiresInSec?: number) => {
    const issued = github.issueToken()
    return setToken('github', {
      accessToken: issued.access_token,
      refreshToken: issued.refresh_token,
      expiresInSec: expiresInSec ?? issued.expires_in,
    })
  }
  await connect()
  return {
    ...github,
    folder,
    shell,
    connect,
    disconnect: () => clear('github'),
    /** "GET /user", in their order. */
    calls: () => readCalls(log).map(({ call }) => call),
    log: () => readCalls(log),
  }
}
