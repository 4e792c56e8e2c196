import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { configureProxy } from '../publish/configure-proxy'
import { published, version } from '../publish/for-tests'
import { smokeTest } from './smoke-test'

// Each state is a restart count and whether the container runs; a stopped one counts as one end
// more. "0 false" and "1 true" both make 1, so coming back is no new crash.
test.each([
  ['goes on', ['0 true', '0 true'], null],
  ['has had its restarts before', ['2 true', '2 true'], null],
  ['starts again once', ['0 true', '1 true', '1 true', '1 true'], null],
  ['is down, and comes back', ['0 true', '0 false', '0 false', '1 true'], null],
  ['crashes after each page', ['0 true', '1 true', '2 true', '3 false'], 'answered, and crashed right after'],
])('a version that answers and %s', async (_, states, problem) => {
  const folder = mkdtempSync(join(tmpdir(), 'ssh-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const sshCommand = join(folder, 'ssh')
  // A missing line would read as "nobody can tell", which passes for running.
  writeFileSync(join(folder, 'states'), states.map(state => `${state}\n`).join(''))
  // What Docker says of its container, one after the other.
  const script = `#!/bin/sh\ncd ${folder}\ncase "$*" in *RestartCount*) head -n 1 states; sed 1d states >rest; mv rest states;; esac\n`
  writeFileSync(sshCommand, script, { mode: 0o755 })
  await published({ sshCommand })
  const step = await version('hello', { env: process.env })
  await configureProxy(step)
  const tested = smokeTest(step, { secondMs: 1 })
  if (problem) await expect(tested).rejects.toThrow(problem)
  else expect(await tested).toMatchObject({ detail: 'GET / → 200' })
})
