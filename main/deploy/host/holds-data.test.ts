/*
 * Checks how `holderIn` reads the output of the look script, and what `holdsData` makes of a
 * Docker that restarts a container, is away or breaks off. The cases for `holderIn` are plain
 * texts put together by `seen`. For `holdsData`, a shell script takes the place of ssh: its path
 * is set in the config before the first call, and its content decides what the host seems to say.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { loadConfig, setConfig } from '../../core/config'
import { holderIn, holdsData } from './holds-data'

/**
 * The lock lines name devices in hexadecimal, this table in decimal: fe:00 is 254:0, where /data
 * lies, and 00:32 is 0:50, which is /tmp.
 */
const mounted = `620 610 0:45 / / rw - overlay overlay rw
631 620 254:0 /docker/volumes/shop/_data /data rw,relatime - ext4 /dev/vda rw
640 620 0:50 / /tmp rw - tmpfs tmpfs rw`

/** `name`: of the program; `later`: the locks of the last look, where they are others. */
const seen = (name: string, locks: string, later = locks) =>
  `${[`    PID COMMAND\n   7506 ${name}\n   7507 sh`, mounted, locks, locks, later].join('\n#\n')}\n#\n`

/**
 * Process 9 isn't among the container's, so its lock never counts. That is why replacing just the
 * first WRITE is enough for the case of the readers.
 */
const held = '1: POSIX  ADVISORY  WRITE 7506 fe:00:2261169 0 EOF\n2: FLOCK  ADVISORY  WRITE 9 fe:00:1 0 EOF'

// In the third case the first look finds "7506 2261169" and the last one "7506 5": no lock is in
// all samples, so nothing is held.
test.each([
  ['a database that says nothing to a second one', seen('postgres', ''), 'postgres'],
  ['a file that stays locked', seen('java', held), 'a lock on it'],
  [
    'a file that is locked while something is written',
    seen('node', held, '1: POSIX  ADVISORY  WRITE 7506 fe:00:5 0 EOF'),
    null,
  ],
  ['readers', seen('node', held.replace('WRITE', 'READ ')), null],
  ['a lock of its own, beside the stored data', seen('node', held.replace('fe:00', '00:32')), null],
  ['another container’s lock', seen('node', held.replace('7506', '8000')), null],
  ['a host that tells nothing', '', null],
])('%s', (_, told, holder) => expect(holderIn(told, ['/data'])).toBe(holder))

const context = {
  host: { host: 'testhost', port: 22, user: 'ana', auth: 'agent', keyPath: null, passphrase: null },
  env: process.env,
  signal: new AbortController().signal,
  add: () => {},
} as const

test('a version that keeps restarting isn’t taken for one without a database', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'holds-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const sshCommand = join(folder, 'ssh')
  setConfig(loadConfig({ PLOVIN_SSH_COMMAND: sshCommand }))
  // The loop leaves the last argument in `$last`, which is the command for the host.
  const hostSays = (restarting: boolean, mount: string) =>
    writeFileSync(
      sshCommand,
      `#!/bin/sh
for last; do :; done
case "$last" in
  *'docker top'*) echo 'Container 1 is restarting, wait until the container is running' >&2; exit 1 ;;
esac
echo ${restarting}
echo ${mount}
`,
      { mode: 0o755 },
    )
  hostSays(true, '/data')
  expect(await holdsData(context, 'shop')).toContain('keeps restarting')
  hostSays(true, '')
  expect(await holdsData(context, 'shop')).toBeNull()
  // Not restarting when inspected, but "docker top" fails: nobody can tell, so the answer is null.
  hostSays(false, '/data')
  expect(await holdsData(context, 'shop')).toBeNull()
  const away = 'echo "Cannot connect to the Docker daemon at unix:///var/run/docker.sock." >&2; exit 1'
  writeFileSync(sshCommand, `#!/bin/sh\n${away}\n`)
  await expect(holdsData(context, 'shop')).rejects.toThrow('Cannot connect to the Docker daemon')
  const newer = away.replace('Cannot connect to the Docker daemon', 'failed to connect to the docker API')
  writeFileSync(sshCommand, `#!/bin/sh\n${newer}\n`)
  await expect(holdsData(context, 'shop')).rejects.toThrow('failed to connect to the docker API')
  // Here the mounts are still told and the look at the processes fails. Null would pass for "no
  // database", so this has to throw too.
  const inspected = `case "$*" in *'docker top'*|*'docker ps'*) ${away};; esac; echo false; echo /data`
  writeFileSync(sshCommand, `#!/bin/sh\n${inspected}\n`)
  await expect(holdsData(context, 'shop')).rejects.toThrow('Cannot connect to the Docker daemon')
})

test('a Docker that is cut off in the middle of its answer is asked once more', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'holds-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const sshCommand = join(folder, 'ssh')
  setConfig(loadConfig({ PLOVIN_SSH_COMMAND: sshCommand }))
  // Each question fails once and leaves a marker file, so both have to be repeated. The look
  // script contains "docker inspect" as well, so the branch for "docker top" must come first.
  const script = `#!/bin/sh
for last; do :; done
once() { [ -e "${folder}/$1" ] || { touch "${folder}/$1"; echo 'error during connect: Get "http://docker/json": EOF' >&2; exit 1; }; }
case "$last" in
  *'docker top'*) once top; printf '7506 postgres\\n#\\n#\\n' ;;
  *'docker inspect'*) once inspect; printf 'false\\n/data\\n' ;;
esac
`
  writeFileSync(sshCommand, script, { mode: 0o755 })
  expect(await holdsData(context, 'shop')).toBe('postgres')
})
