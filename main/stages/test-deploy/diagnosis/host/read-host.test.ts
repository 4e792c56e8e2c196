// What the application reads on a real host after a failure.

import { expect, onTestFinished, test } from 'vitest'
import { describeOnHost, freePort } from '../../../../../test/deploy-host'
import { loadConfig, setConfig } from '../../../../core/config'
import { containerVariables } from '../../../../deploy/host/running-variables'
import type { DeployStepKey } from '../../../../deploy/records'
import { deployment, planFor } from '../../for-tests'
import type { FailedDeployment } from '../failure'
import { readHost } from './read-host'

/**
 * Node is the container's first process, for which SIGTERM has no default effect, so the handler
 * is what lets it end on that signal. Only '/' answers 200, which gives the test both a good and a
 * bad path.
 */
const SERVER = `process.on('SIGTERM', () => process.exit())
console.log('ready for visitors')
require('http').createServer(({ url }, answer) => answer.writeHead(url === '/' ? 200 : 404).end()).listen(3000)`

await describeOnHost('a failure on a host', ({ engine, login, sshCommand }) => {
  test('its container, its logs and its answers are read', async () => {
    setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), sshCommand })
    const hostPort = await freePort()
    const name = 'shop-1'
    engine.docker('run', '-d', '--name', name, '-p', `${hostPort}:3000`, 'node:22-slim', 'node', '-e', SERVER)
    onTestFinished(() => void engine.docker('rm', '-f', name))
    // Builds just the fields that readHost uses, hence the cast below. Another container name can
    // be given to see what a missing one yields.
    const read = (key: DeployStepKey, container = name) => {
      const plan = planFor(deployment(), { container, hostPort, image: 'node:22-slim' })
      // The second path has a character outside ASCII, which must get through the quoting and the
      // remote shell unchanged.
      const smokePaths: readonly string[] = ['/', '/it’s']
      const failure = { route: 'docker', plan, step: { key }, setup: { smokePaths } }
      const reading = { host: login, env: process.env, signal: new AbortController().signal, say() {} }
      return readHost(failure as FailedDeployment, reading)
    }
    // `docker run -d` returns before the server listens, so this asks again until it answers. The
    // single read after it can then count on a ready container.
    await expect.poll(() => read('smoke_test')).toContain('GET / → 200')
    const started = await read('start_container')
    // One pattern for each section of a start_container reading, in the order they are read. The m
    // flag makes ^ and $ match at single lines within the whole text.
    for (const part of [
      /^Docker \d+\.\S+ · linux\/\S+ · \d+ CPUs · \d+ bytes memory\n.*%.*\nnode:22-slim \w+ \S+ created /m,
      /"Status":"running"/,
      /^cmd=\["node","-e"[^\n]*\nworkdir=.*\nuser=.*\nexposed=.*\nhealthcheck=null\nports=.*3000\/tcp.*\nrestarts=0$/m,
      /^\d{4}-\S+Z ready for visitors$/m,
      /^GET \/ → 200\nGET \/it’s → 404$/m,
      new RegExp(`LISTEN.*:${hostPort} `),
    ]) {
      expect(started).toMatch(part)
    }
    const look = { host: login, env: process.env, signal: new AbortController().signal, add() {} }
    expect(await containerVariables(look, name)).toHaveProperty('PATH')
    expect(await containerVariables(look, 'gone')).toEqual({})
    // A command that fails on the host is part of the text, with its error output and exit code,
    // and doesn't make the reading throw.
    expect(await read('smoke_test', 'gone')).toMatch(/No such (?:object|container): gone\n\(exit 1\)/i)
    // This step is in neither list of steps with something to read, so no command runs.
    expect(await read('create_dns')).toMatch(/^Plovin reads nothing on the test host for this step/)
  })
})
