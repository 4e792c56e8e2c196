import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { findDeployHost } from '../../../scripts/deploy-host.mjs'
import { freePort, startSshServer } from '../../../test/deploy-host'
import { loadConfig, setConfig } from '../../core/config'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { setShell } from '../../core/shell'
import { sshConnector } from './connector'
import { ssh } from './run'

const signal = new AbortController().signal
const configure = async (input: unknown) => {
  const result = await sshConnector.configure!(input, signal)
  return result.ok ? result.data.ssh!.servers : result.error.message
}
const save = (server: object) => configure({ save: server })

let folder: string
let key: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ssh-servers-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  onTestFinished(() => void vi.unstubAllEnvs())
  setShell(fakeShell(join(folder, 'user')))
  vi.stubEnv('HOME', folder)
  vi.stubEnv('SSH_AUTH_SOCK', undefined)
  mkdirSync(join(folder, '.ssh'))
  key = join(folder, '.ssh', 'id')
  writeFileSync(key, '-----BEGIN OPENSSH PRIVATE KEY-----\n')
  writeFileSync(`${key}.pub`, 'ssh-ed25519 AAAA')
  writeFileSync(join(folder, '.ssh', 'notes'), 'nothing')
  writeFileSync(join(folder, 'windows.ppk'), 'PuTTY-User-Key-File-3: ssh-ed25519')
  useProgram('echo Linux 6.1 x86_64')
  return () => sshConnector.forget!()
})

const useSsh = (sshCommand: string) =>
  setConfig({ ...loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SHELL_ENV: 'inherit' }), sshCommand })

/** Stands in for the system's ssh. */
function useProgram(script: string) {
  const path = join(folder, 'ssh')
  const version = 'if [ "$1" = -V ]; then echo "OpenSSH_9.2p1 Debian, OpenSSL 3" >&2; exit; fi'
  writeFileSync(path, `#!/bin/sh\n${version}\n${script}\n`, { mode: 0o755 })
  useSsh(path)
}

const STAGING = {
  name: 'staging',
  host: '203.0.113.10',
  port: '',
  user: 'deploy',
  auth: 'key',
  keyPath: '~/.ssh/id',
}

test.each([
  [{ host: ' ' }, 'Enter the server’s host name or IP.'],
  [{ host: 'ana@example.com' }, 'Enter the SSH user in its own field.'],
  [{ host: 'ssh://example.com' }, 'Enter just the host name or IP, without ssh:// or a path.'],
  [{ host: '-oProxyCommand=x' }, 'That isn’t a valid host name or IP.'],
  [{ host: 'example.com.' }, 'That isn’t a valid host name or IP.'],
  [{ port: '65536' }, 'The SSH port must be a number from 1 to 65535.'],
  [{ port: '0' }, 'The SSH port must be a number from 1 to 65535.'],
  [{ user: '-lroot' }, 'Enter a valid SSH user name.'],
  [{ auth: 'agent' }, 'No SSH agent is running on this computer. Choose a key file instead.'],
  [{ keyPath: '' }, 'Enter the path of the private key.'],
  [{ keyPath: 'id' }, 'Enter the full path of the private key (e.g. ~/.ssh/id_ed25519).'],
  [{ keyPath: '~/nowhere' }, 'Plovin can’t read ~/nowhere.'],
  [{ keyPath: '~/.ssh' }, 'Plovin can’t read ~/.ssh.'],
  [{ keyPath: '~/.ssh/id.pub' }, 'That is a public key (.pub). Choose the private key next to it.'],
  [{ keyPath: '~/.ssh/notes' }, '~/.ssh/notes isn’t a private key.'],
  [{ keyPath: '~/windows.ppk' }, expect.stringMatching(/^That is a PuTTY key/)],
  [{ name: ' ' }, 'Give the server a name (e.g. staging).'],
  [{ name: 'x'.repeat(41) }, 'Keep the name under 40 characters.'],
  [{ id: 'gone' }, 'That server isn’t saved anymore.'],
])('%o is refused', async (wrong, message) => {
  expect(await save({ ...STAGING, ...wrong })).toEqual(message)
})

test('servers are kept, renamed and removed, each once', async () => {
  const [staging] = (await save({ ...STAGING, passphrase: 'open sesame' })) as { id: string }[]
  expect(staging).toMatchObject({
    name: 'staging',
    port: 22,
    keyPath: '~/.ssh/id',
    passphrase: true,
    reachable: true,
    system: 'Linux 6.1 x86_64',
  })
  expect(await save({ ...STAGING, host: '[::1]', name: 'STAGING' })).toBe(
    'There is already a server named staging.',
  )
  expect(await save({ ...STAGING, name: 'other' })).toBe('staging already logs in as deploy@203.0.113.10.')
  expect(await save({ ...STAGING, host: '[::1]', name: 'local' })).toMatchObject([{}, { host: '::1' }])

  // The passphrase belongs to this login, and not to another one under the same name.
  const { id } = staging!
  expect(await save({ ...STAGING, id, name: 'Staging' })).toMatchObject([
    { name: 'Staging', passphrase: true },
    {},
  ])
  expect(await save({ ...STAGING, id, user: 'root' })).toMatchObject([
    { user: 'root', passphrase: false },
    {},
  ])

  expect(await configure({ remove: id })).toMatchObject([{ name: 'local' }])
  expect(await configure({ remove: id })).toBe('That server isn’t saved anymore.')
  expect(await configure(null)).toBe('Nothing to save.')
})

test('no server is lost to a key store that was locked for a moment', async () => {
  const user = fakeShell(join(folder, 'user'))
  setShell(user)
  await save(STAGING)
  const { available } = user.keyStore
  user.keyStore.available = async () => {
    user.keyStore.available = available
    return false
  }
  expect(await save({ ...STAGING, host: 'db.example.com', name: 'database' })).toMatch(
    /^Encrypted storage .* is locked\.$/,
  )
  expect((await sshConnector.status()).ssh!.servers).toMatchObject([{ name: 'staging' }])
})

test('a server that no longer answers is named with its reasons, and only to whoever asks', async () => {
  expect(await sshConnector.test()).toMatchObject({
    ok: false,
    onlyHere: true,
    message: 'Add a server first: Plovin checks each one by logging in with ssh.',
  })
  await save(STAGING)
  await save({ ...STAGING, host: 'db.example.com', name: 'database' })
  expect((await sshConnector.test()).message).toMatch(
    /^OpenSSH_9\.2p1 · 2 of 2 servers answered \(staging \d\.\d s, database \d\.\d s\)$/,
  )
  useProgram('case "$*" in *db.example.com*) echo "Connection refused" >&2; exit 255; esac')
  const tested = await sshConnector.test()
  expect(tested).toMatchObject({
    ok: false,
    onlyHere: true,
    message:
      'OpenSSH_9.2p1 · 1 of 2 servers answered · database: ssh: connect to db.example.com:22: connection refused.',
    status: { authorized: false, error: 'database didn’t answer.' },
  })
  useSsh(join(folder, 'nowhere'))
  expect((await sshConnector.test()).message).toBe('Plovin runs ~/nowhere, which isn’t on this computer.')
})

test('a server that never stops answering isn’t listened to for long', async () => {
  useProgram('exec yes')
  expect(await save(STAGING)).toMatch(/^203\.0\.113\.10 doesn’t stop answering\./)
})

test('a server that takes long holds nobody up who looks', async () => {
  await save(STAGING)
  useProgram(`while [ ! -e '${folder}/awake' ]; do sleep 0.1; done; echo Awake`)
  const look = async () => (await sshConnector.status()).ssh!.servers[0]
  await expect.poll(look).toMatchObject({ checking: true, reachable: true, system: 'Linux 6.1 x86_64' })
  writeFileSync(join(folder, 'awake'), '')
  await expect.poll(look).toMatchObject({ checking: false, system: 'Awake' })
})

test('a server that takes long doesn’t have the others logged in to again and again', async () => {
  await save(STAGING)
  await save({ ...STAGING, host: 'db.example.com', name: 'database' })
  const log = join(folder, 'log')
  useProgram(
    `case "$*" in *db.example.com*) while [ ! -e '${folder}/awake' ]; do sleep 0.1; done;; *) echo in >> '${log}';; esac`,
  )
  const look = async () => (await sshConnector.status()).ssh!.servers.map(({ checking }) => checking)
  await expect.poll(look).toEqual([false, true])
  await look()
  await look()
  writeFileSync(join(folder, 'awake'), '')
  while ((await look()).includes(true));
  expect(readFileSync(log, 'utf8')).toBe('in\n')
})

test.runIf(findDeployHost())('what is set up for the user’s own sessions changes no answer', async () => {
  const real = join(folder, 'server')
  mkdirSync(real)
  const { login, stop } = await startSshServer(real)
  onTestFinished(stop)
  const port = await freePort()
  const settings = [
    'ControlMaster auto',
    `ControlPath ${folder}/shared`,
    'ControlPersist 60',
    `LocalForward ${port} localhost:1`,
    'ExitOnForwardFailure yes',
    'RemoteCommand tmux attach',
    `UserKnownHostsFile ${folder}/known`,
  ]
  writeFileSync(join(folder, 'config'), settings.join('\n'))
  writeFileSync(join(folder, 'ssh'), `#!/bin/sh\nexec /usr/bin/ssh -F '${folder}/config' "$@"\n`)
  // A shell that greets everybody.
  writeFileSync(join(real, 'home', '.bashrc'), 'echo Welcome\n')
  const answer = { reachable: true, system: expect.stringMatching(/^Linux /) }
  expect(await save({ ...login, name: 'real' })).toMatchObject([answer])
  expect(existsSync(join(folder, 'shared'))).toBe(false)
  // Two at once, each of which would take the port.
  const both = await Promise.all([1, 2].map(() => ssh(login, 'sleep 0.5', process.env)))
  expect(both.map(({ code }) => code)).toEqual([0, 0])
})

test.runIf(findDeployHost())('a real server lets the key in, with its passphrase alone', async () => {
  const real = join(folder, 'server')
  mkdirSync(real)
  const { login, sshCommand, stop } = await startSshServer(real)
  onTestFinished(stop)
  useSsh(sshCommand)
  const server = { ...login, name: 'real' }
  expect(await save(server)).toMatchObject([{ reachable: true, system: expect.stringMatching(/^Linux /) }])

  execFileSync('ssh-keygen', ['-q', '-p', '-P', '', '-N', 'open sesame', '-f', login.keyPath])
  const { ssh } = (await sshConnector.test()).status
  const { id, causes } = ssh!.servers[0]!
  expect(causes.at(-1)).toBe('The key has a passphrase: edit the server and enter it.')
  const refused = await save({ ...server, id, passphrase: 'open barley' })
  expect(refused).toMatch(
    'The saved passphrase no longer matches the key: edit the server and enter it again.',
  )
  expect(await save({ ...server, id, passphrase: 'open sesame' })).toMatchObject([{ reachable: true }])
})
