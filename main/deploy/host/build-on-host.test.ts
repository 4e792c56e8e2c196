import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loadConfig, setConfig } from '../../core/config'
import type { StepContext } from '../steps/records'
import { buildOnHost } from './build-on-host'

test.each([
  [
    'a step of the build that misses something of its own',
    `#7 1.204 Error during connect: 127.0.0.1:5432
#7 ERROR: process "/bin/sh -c npm test" did not complete successfully: exit code: 1
------
 > [3/4] RUN npm test:
1.204 Error during connect: 127.0.0.1:5432
------`,
    false,
  ],
  ['a Docker that is cut off', 'error during connect: EOF', true],
])('another computer builds instead of the host only where that helps: %s', async (_, said, fallback) => {
  const folder = mkdtempSync(join(tmpdir(), 'build-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const sshCommand = join(folder, 'ssh')
  setConfig(loadConfig({ PLOVIN_SSH_COMMAND: sshCommand }))
  writeFileSync(
    sshCommand,
    `#!/bin/sh\nfor command; do :; done\ncase $command in *"tar -x"*) cat >/dev/null; exit;; esac\ncat <<'END'\n${said}\nEND\nexit 1\n`,
    { mode: 0o755 },
  )
  const context = {
    host: { host: 'testhost', port: 22, user: 'ana', auth: 'agent', keyPath: null, passphrase: null },
    ...{ env: process.env, signal: new AbortController().signal, add: () => {}, activity: () => {} },
    plan: { deploymentId: 'dep_1' },
  } as unknown as StepContext
  const build = { folder, command: 'docker build .', images: ['shop:v1'] }
  expect(await buildOnHost(context, build)).toMatchObject({ ok: false, fallback })
})
