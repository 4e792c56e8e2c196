import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import type { SshHost } from '../../../common/connections'
import { loadConfig, setConfig } from '../../core/config'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { shellQuoted } from '../../core/process'
import { setShell } from '../../core/shell'
import { takesPassphrase } from './client'
import { sshCommand } from './command'
import { pipeImage } from './pipe'
import { sshProblem } from './problem'
import { ssh, sshFailed } from './run'

const HOST: SshHost = {
  host: '203.0.113.10',
  port: 2222,
  user: 'deploy',
  auth: 'key',
  keyPath: '~/.ssh/id',
  passphrase: 'öpen sesame',
}

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ssh '))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  setShell(fakeShell(join(folder, 'user')))
})

/** Stands in for the system's ssh. */
function useProgram(script: string) {
  const sshCommand = join(folder, 'ssh')
  writeFileSync(sshCommand, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), sshCommand })
}

test('a passphrase opens the key, and is never sent to any server as a password', () => {
  const { args, env } = sshCommand(HOST, {
    SSH_ASKPASS: '/usr/bin/someone-elses',
    NODE_OPTIONS: '--require=/nowhere.js',
  })
  expect(args).toContain('PreferredAuthentications=publickey')
  expect(args.slice(-2)).toEqual(['--', HOST.host])
  expect(args.join(' ')).not.toContain('sesame')
  expect(readFileSync(env.SSH_ASKPASS!, 'utf8')).not.toContain('sesame')
  // The user's configuration may send all of it to the server.
  expect(Object.values(env).join()).not.toContain('sesame')
  const answer = (question: string) =>
    spawnSync(env.SSH_ASKPASS!, [question], { env, encoding: 'utf8' }).stdout
  expect(answer("Enter passphrase for key '/home/ana/.ssh/id': ")).toBe('öpen sesame\n')
  // Machines on the way there ask for more.
  expect(answer('ana@bastion’s password: ')).toBe('')
  expect(answer('Are you sure you want to continue connecting (yes/no/[fingerprint])? ')).toBe('')
  const byAgent = sshCommand({ ...HOST, auth: 'agent' }, { SSH_ASKPASS: '/usr/bin/someone-elses' })
  expect(byAgent.args).toContain('BatchMode=yes')
  expect(byAgent.env).toEqual({})
})

test.each([
  ['OpenSSH_for_Windows_8.1p1, LibreSSL', false],
  ['OpenSSH_for_Windows_9.5p1', true],
  ['', true],
])('%s takes a passphrase on Windows: %s', (version, takes) => {
  expect(takesPassphrase(version, 'windows')).toBe(takes)
  expect(takesPassphrase(version, 'linux')).toBe(true)
})

test('what is put into a command for another machine stays one word', () => {
  const word = `it's $(rm -rf ~); "x" \`y\``
  expect(execFileSync('sh', ['-c', `printf %s ${shellQuoted(word)}`], { encoding: 'utf8' })).toBe(word)
})

test.each([
  [
    'deploy@203.0.113.10: Permission denied (publickey).',
    'deploy@203.0.113.10: permission denied (publickey).',
  ],
  ['Permission denied (password)', 'deploy@203.0.113.10: permission denied (authentication).'],
  ['Host key verification failed.', 'The host key of 203.0.113.10 changed since Plovin last connected.'],
  [
    'connect to host x port 2222: Connection refused',
    'ssh: connect to 203.0.113.10:2222: connection refused.',
  ],
  ['connect to host x port 2222: No route to host', 'ssh: connect to 203.0.113.10:2222: no route to host.'],
  ['Could not resolve hostname x', 'ssh: can’t resolve 203.0.113.10.'],
  ['banner\nkex_exchange_identification: closed', 'kex_exchange_identification: closed'],
  ['', 'ssh exited with code 255.'],
])('ssh fails with “%s”', async (said, message) => {
  useProgram(`printf '%s' ${shellQuoted(said)} >&2; exit 255`)
  const result = await ssh(HOST, 'docker ps', process.env)
  expect(sshFailed(result)).toBe(true)
  expect(sshProblem(result, HOST).message).toBe(message)
})

test('what a command has printed before its connection was lost is no reason', async () => {
  useProgram('echo cd6ff07241cc; exit 255')
  const result = await ssh(HOST, 'docker run -d shop', process.env)
  expect(sshProblem(result, HOST).message).toBe('The connection broke off.')
})

test('a command’s own failure is no failure of ssh, and a missing program is one', async () => {
  useProgram('exit 3')
  expect(sshFailed(await ssh(HOST, 'false', process.env))).toBe(false)
  setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), sshCommand: join(folder, 'nowhere') })
  const missing = await ssh(HOST, 'true', process.env)
  expect([sshFailed(missing), sshProblem(missing, HOST).message]).toEqual([
    true,
    expect.stringMatching(/^Couldn’t start ssh: /),
  ])
})

test('an image arrives whole, and neither side is left waiting for the other', async () => {
  const docker = join(folder, 'docker')
  const arrived = join(folder, 'arrived')
  writeFileSync(docker, '#!/bin/sh\nhead -c 3000000 /dev/zero\n', { mode: 0o755 })
  // Ctrl+C goes to the whole group of a terminal.
  const isAlone = 'kill -0 -$$'
  useProgram(`gunzip > '${arrived}'; ${isAlone} && echo "Loaded image"`)
  const lines: string[] = []
  const onLine = (line: string) => void lines.push(line)
  expect(await pipeImage(HOST, docker, ['save', 'shop'], process.env, { onLine })).toMatchObject({ ok: true })
  expect([readFileSync(arrived).length, lines]).toEqual([3_000_000, ['Loaded image']])

  useProgram('echo "Permission denied" >&2; exit 255')
  const refused = await pipeImage(HOST, docker, ['save', 'shop'], process.env)
  expect(refused).toMatchObject({
    ok: false,
    sshFailed: true,
    stderr: expect.stringMatching('Permission denied'),
  })

  writeFileSync(docker, '#!/bin/sh\nexec sleep 60\n', { mode: 0o755 })
  // The user's configuration may lead through another program, which lives on for a while.
  useProgram('sleep 20 & exec cat > /dev/null')
  const stop = new AbortController()
  const stopped = pipeImage(HOST, docker, ['save', 'shop'], process.env, { signal: stop.signal })
  setTimeout(() => stop.abort(), 100)
  expect(await stopped).toMatchObject({ ok: false, aborted: true })
}, 15_000)
