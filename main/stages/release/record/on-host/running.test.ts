// What a container on a real host tells of its variables.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { describeOnHost } from '../../../../../test/deploy-host'
import { loadConfig, setConfig } from '../../../../core/config'
import { initDiagnostics } from '../../../../core/diagnostics'
import { memory, release, testProduction } from '../../for-tests'
import { changesForLive } from '../../setup/changes'
import { readRunning } from './running'

await describeOnHost('a released container', ({ engine, login, sshCommand }) => {
  const folder = mkdtempSync(join(tmpdir(), 'running '))
  beforeAll(() => {
    setConfig({
      ...loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SHELL_ENV: 'inherit' }),
      ...{ sshCommand, inheritShellEnv: true },
    })
  })
  afterAll(() => rmSync(folder, { recursive: true }))

  test('tells which variables the next release would change, and keeps their values', async () => {
    const env = { KEY: 'two\nlines = "ü"', TOKEN: 'hunter2-old', GONE: '1', NODE_VERSION: 'mine' }
    const variables = Object.entries(env).flatMap(([name, value]) => ['-e', `${name}=${value}`])
    engine.docker('run', '-dit', '--name', 'shop-v1', ...variables, 'node:22-slim', 'node')
    const live = { version: 'v1', container: 'shop-v1' }
    const r = memory({ deployments: [release('v1')], live, host: login })
    const log = initDiagnostics(folder, { hookProcess: false })
    r.running = await readRunning(r)

    r.setup = testProduction({ env })
    expect(changesForLive(r)).toEqual([])
    r.setup = testProduction({ env: { KEY: env.KEY, TOKEN: 'hunter2-new', NODE_VERSION: 'mine', NEW: '' } })
    expect(changesForLive(r)).toEqual(['NEW added', 'GONE removed', 'TOKEN changed'])
    const told = JSON.stringify([r.running, log.read({ kind: 'cli' })])
    expect(told).not.toMatch(/hunter2|two|mine/)
    // One whose image can't be asked any more, or that is gone, tells nothing.
    expect(await readRunning({ ...r, live: { ...live, container: 'shop-v0' } })).toBeNull()
  })
})
