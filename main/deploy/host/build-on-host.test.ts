/*
 * Runs `buildOnHost` against a shell script in place of ssh, to check how a failure is judged:
 * whether this computer should build instead, and which reason the user hears. `given` writes that
 * script and puts its path into the configuration, so it has to run before the build. The context
 * and build that it returns are what the test passes on.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loadConfig, setConfig } from '../../core/config'
import { StepError } from '../steps/errors'
import type { StepContext } from '../steps/records'
import { buildHereInstead } from './build-image'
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
  // The commit is sent through the same script. That command contains `tar -x`, so the script
  // takes in the archive and succeeds, and only the build fails.
  const { context, build } = given(`case $command in *"tar -x"*) cat >/dev/null; exit;; esac
cat <<'END'\n${said}\nEND\nexit 1`)
  expect(await buildOnHost(context, build)).toMatchObject({ ok: false, fallback })
})

test('of a host without disk space, the user hears that, and not that this computer has no Docker', async () => {
  // Sending fails already here. The line about disk space isn't the last one, so `reasonIn` has to
  // prefer it to tar's closing line.
  const { context, build } = given(`cat >/dev/null
echo 'tar: ./server.js: Cannot write: No space left on device' >&2
echo 'tar: Exiting with failure status due to previous errors' >&2
exit 2`)
  const built = await buildOnHost(context, build)
  const here = () => Promise.reject(new StepError('Docker isn’t running here.', [], { toolId: 'docker' }))
  await expect(buildHereInstead(context, built.ok ? '' : built.error, here)).rejects.toThrow(
    'testhost ran out of disk space.',
  )
})

/** `answer`: what the host does with a command. */
function given(answer: string) {
  const folder = mkdtempSync(join(tmpdir(), 'build-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const sshCommand = join(folder, 'ssh')
  setConfig(loadConfig({ PLOVIN_SSH_COMMAND: sshCommand }))
  // The empty loop leaves the last argument in `$command`, which is where the host's command
  // comes, after ssh's own options.
  writeFileSync(sshCommand, `#!/bin/sh\nfor command; do :; done\n${answer}\n`, { mode: 0o755 })
  const context = {
    host: { host: 'testhost', port: 22, user: 'ana', auth: 'agent', keyPath: null, passphrase: null },
    env: process.env,
    signal: new AbortController().signal,
    add: () => {},
    activity: () => {},
    plan: { deploymentId: 'dep_1', host: 'testhost' },
  } as unknown as StepContext
  return { context, build: { folder, command: 'docker build .', images: ['shop:v1'] } }
}
