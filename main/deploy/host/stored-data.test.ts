/*
 * Checks which volumes a new version is given, and whether a container already has them, without a
 * real host. Each test points the configured `sshCommand` at a small shell script in a temporary
 * folder, so the code under test runs its usual path and only the answer is invented. Two tests
 * replay fixed text; the last runs the sent command against a fake `docker`, to cover failures
 * midway. The configuration is shared state, so the script must be set before `storedData` is
 * called.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { config, setConfig } from '../../core/config'
import { version } from '../publish/for-tests'
import { hasStoredData, storedData } from './stored-data'

/** On a host that has these containers: what the image declares, and a line for each. */
function hostWith(...answer: string[]): void {
  const folder = mkdtempSync(join(tmpdir(), 'stored-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'answer'), answer.join('\n'))
  const sshCommand = join(folder, 'ssh')
  // The script ignores its arguments: every command gets the same answer. The text lies in a file
  // of its own, so the quotes in its JSON need no shell escaping.
  writeFileSync(sshCommand, `#!/bin/sh\ncat ${folder}/answer\n`, { mode: 0o755 })
  setConfig({ ...config(), sshCommand })
}

const container = (
  environment: string,
  version: string,
  created: string,
  volumes: Record<string, string>,
) => {
  const mounts = Object.entries(volumes).map(([Destination, Name]) => ({
    Type: 'volume',
    Name,
    Source: '',
    Destination,
    RW: true,
  }))
  // For example `production|v1|shop-v1|2026-01-01|[…]`. The third field is the container's name,
  // which `plan.previous` has to match.
  return `${environment}|${version}|shop-${version}|${created}|${JSON.stringify(mounts)}`
}

test('migrations find the data of the live version, as the new one does, and not that of one that has failed since', async () => {
  const step = await version('v3', { environment: 'production', liveVersion: 'v1' })
  const one = container('production', 'v1', '2026-01-01', { '/data': 'orders' })
  // Lines before `#` are the paths that the image declares. v2 is newer, but v1 is live, so
  // `orders` must win over `empty`.
  hostWith('/data', '#', one, container('production', 'v2', '2026-01-02', { '/data': 'empty' }))
  expect((await storedData(step)).args).toEqual(["-v 'orders:/data'"])
  step.plan.previous = { container: 'shop-v1', version: 'v1', port: 24_000 }
  expect((await storedData(step)).args).toEqual(["-v 'orders:/data'"])
})

test('production keeps its data when the test environment has given up the compose file that kept it', async () => {
  const step = await version('v2', { environment: 'production', liveVersion: 'v1' })
  const live = container('production', 'v1', '2026-01-01', { '/uploads': 'pictures' })
  hostWith('#', live, container('test', step.plan.version, '2026-01-02', {}))
  expect((await storedData(step)).args).toEqual(["-v 'pictures:/uploads'"])
})

test('a Docker that can’t tell what production has stored starts no version without it', async () => {
  const step = await version('v2', { environment: 'production', liveVersion: 'v1' })
  const folder = mkdtempSync(join(tmpdir(), 'stored-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const answersWith = (docker: string) =>
    writeFileSync(join(folder, 'docker'), `#!/bin/sh\n${docker}\n`, { mode: 0o755 })
  const sshCommand = join(folder, 'ssh')
  // The loop leaves the last argument in `command`, which is the remote script. With the folder
  // first in PATH, its `docker` is the fake one.
  const onIt = `#!/bin/sh\nfor command; do :; done\nPATH=${folder}:$PATH exec sh -c "$command"\n`
  writeFileSync(sshCommand, onIt, { mode: 0o755 })
  setConfig({ ...config(), sshCommand })

  const away = 'echo "Cannot connect to the Docker daemon" >&2; exit 1'
  answersWith(away)
  await expect(storedData(step)).rejects.toThrow('Cannot connect to the Docker daemon')
  // Listing works here and only the later call fails, which must not pass for a host without
  // containers.
  answersWith(`case "$1" in ps) echo 1a2b;; *) ${away};; esac`)
  await expect(storedData(step)).rejects.toThrow('Cannot connect to the Docker daemon')
  const gone = 'echo "Error: No such object: 3c4d" >&2; exit 1'
  // One that was removed in between is no reason to stop.
  const live = container('production', 'v1', '2026-01-01', { '/uploads': 'pictures' })
  answersWith(`case "$1" in ps) echo 1a2b 3c4d;; inspect) echo '${live}'; ${gone};; *) exit 1;; esac`)
  expect((await storedData(step)).args).toEqual(["-v 'pictures:/uploads'"])
  // Success with no output: an empty host gives no options and no error.
  answersWith('[ "$1" = ps ]')
  expect((await storedData(step)).args).toEqual([])

  // One of two answers is no answer: the other may be the live one's.
  const cut = 'echo "error during connect: EOF" >&2; exit 1'
  const test = container('test', 'v2', '2026-01-02', {})
  answersWith(`case "$1" in ps) echo 1a2b 3c4d;; inspect) echo '${test}'; ${cut};; *) exit 1;; esac`)
  await expect(storedData(step)).rejects.toThrow('error during connect')
  // Nor is a container without production's data to be started because Docker was cut off.
  const once = `[ -e ${folder}/cut ] || { touch ${folder}/cut; ${cut}; }`
  // The first matching pattern wins, so the one for mounts must stand before `inspect*`.
  answersWith(`case "$1 $3" in
  "inspect {{json .Mounts}}") ${once}; echo '[]';;
  ps*) echo 1a2b;;
  inspect*) echo '${live}';;
  diff*) echo 'A /uploads/own';;
  *) exit 1;;
esac`)
  expect(await hasStoredData(step, 'shop-v0')).toBe(false)
})
