// What a container on a real host tells of its variables.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { describeOnHost } from '../../../../../test/deploy-host'
import { loadConfig, setConfig } from '../../../../core/config'
import { initDiagnostics } from '../../../../core/diagnostics'
import { memory, release, testProduction } from '../../for-tests'
import { asTestedChecks, readGiven } from '../../preflight/as-tested'
import { changesForLive } from '../../setup/changes'
import { readRunning } from './running'

await describeOnHost('a released container', ({ engine, login, sshCommand }) => {
  const folder = mkdtempSync(join(tmpdir(), 'running '))
  beforeAll(() => {
    setConfig({
      ...loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SHELL_ENV: 'inherit' }),
      sshCommand,
      inheritShellEnv: true,
    })
  })
  afterAll(() => rmSync(folder, { recursive: true }))

  test('tells which variables the next release would change, and keeps their values', async () => {
    // KEY has a line break, quotes and a letter beyond ASCII: docker prints each variable as hex
    // digits, so even such a value stays on one line of the list. NODE_VERSION overrides a
    // variable that the node image sets itself, so its digest differs from the image's and
    // `ofImage` leaves it out.
    const env = { KEY: 'two\nlines = "ü"', TOKEN: 'hunter2-old', GONE: '1', NODE_VERSION: 'mine' }
    const variables = Object.entries(env).flatMap(([name, value]) => ['-e', `${name}=${value}`])
    engine.docker('run', '-dit', '--name', 'shop-v1', ...variables, 'node:22-slim', 'node')
    const live = { version: 'v1', container: 'shop-v1' }
    const record = memory({ deployments: [release('v1')], live, host: login })
    // Has to start before `readRunning`, so that what is logged while the host is asked can be
    // read back at the end.
    const log = initDiagnostics(folder, { hookProcess: false })
    record.runningVariables = await readRunning(record)

    record.setup = testProduction({ env })
    // The container also has variables from its image, such as PATH, which `env` doesn't name.
    // Their digests equal the image's, which puts them in `ofImage`, and none may show up here as
    // removed.
    expect(changesForLive(record)).toEqual([])
    record.setup = testProduction({
      env: { KEY: env.KEY, TOKEN: 'hunter2-new', NODE_VERSION: 'mine', NEW: '' },
    })
    expect(changesForLive(record)).toEqual(['NEW added', 'GONE removed', 'TOKEN changed'])

    // No log tells with what this one was tested.
    const labels = ['project=p', 'environment=test', 'version=v9'].flatMap(label => [
      '--label',
      `plovin.${label}`,
    ])
    const settings = ['-e', 'DATABASE_URL=hunter2', '--user', '1000', '--add-host', 'bank:10.0.0.5']
    // Created but not started: docker can tell the settings of such a container, too.
    engine.docker('create', '--name', 'tested', ...labels, ...settings, 'node:22-slim', 'node')
    await readGiven(record)
    const { as_tested } = asTestedChecks(record)
    expect(as_tested?.detail).toMatch(
      /^v9 was tested with DATABASE_URL, the host bank, its command, its user, and/,
    )

    const told = JSON.stringify([record.runningVariables, record.image, as_tested, log.read({ kind: 'cli' })])
    // `hunter2` covers TOKEN and DATABASE_URL, `two` is from KEY, `mine` from NODE_VERSION. Salt
    // and digests are hex digits, so they can't match by chance.
    expect(told).not.toMatch(/hunter2|two|mine/)
    // One whose image can't be asked any more, or that is gone, tells nothing.
    expect(await readRunning({ ...record, live: { ...live, container: 'shop-v0' } })).toBeNull()
  })
})
