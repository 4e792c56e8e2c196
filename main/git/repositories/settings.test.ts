import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { hasOpenSsh } from '../../../scripts/open-ssh.mjs'
import { ReposChannels } from '../../core/bridge/repos'
import { loadConfig, setConfig } from '../../core/config'
import { ensureCheckout } from '../checkout-types'
import { testGitHub } from '../github/for-tests'
import { githubRepo, hostOf, repoFolderName, sameRemote } from './addresses'
import { registerReposHandlers } from './handlers'
import { forgetNewRepository } from './new-repositories'

const withOpenSsh = test.runIf(hasOpenSsh())

/** `ask` calls an operation as the screens do. */
async function testSettings() {
  const github = await testGitHub()
  const mirror = { catchUp: vi.fn(), mirrorConnected: vi.fn(), mirrorDisconnected: vi.fn() }
  registerReposHandlers(mirror)
  const ask = (key: keyof typeof ReposChannels, ...args: unknown[]) =>
    github.shell.ask(ReposChannels[key], ...args)
  return { ...github, mirror, ask, userData: github.shell.app.path('userData') }
}

const refused = (message: string, code = 'validation_failed') => ({
  ok: false,
  error: { code, message: expect.stringContaining(message) },
})

test('a fresh installation has defaults, and saved ones replace them', async () => {
  const { ask, userData } = await testSettings()
  const file = join(userData, 'repositories.json')
  expect(await ask('status')).toMatchObject({
    ok: true,
    data: {
      github: { valid: true, login: 'ana' },
      ssh: { configured: false, user: 'git', publicKey: null },
      defaults: { cloneProtocol: 'https', draftPullRequests: true, deleteBranchAfterMerge: false },
      cloneFolder: { path: join(homedir(), 'Plovin'), display: '~/Plovin', freeBytes: expect.any(Number) },
    },
  })
  for (const branchPattern of ['a b', 'x..y', 'x~1', 'x@{y}', ' ', null]) {
    expect(await ask('saveDefaults', { branchPattern })).toMatchObject(
      refused('isn’t a valid git branch name'),
    )
  }

  expect(existsSync(file)).toBe(false)
  const saved = { branchPattern: 'f/{stage}-{slug}', draftPullRequests: false, provider: null, owner: 'acme' }
  expect(
    await ask('saveDefaults', { branchPattern: ' f/{stage}-{slug}', owner: 'acme', provider: 'x' }),
  ).toMatchObject({
    ok: true,
    data: saved,
  })
  expect(await ask('status')).toMatchObject({ data: { defaults: saved } })
  expect(statSync(file).mode & 0o777).toBe(0o600)

  writeFileSync(file, '{"defaults":')
  expect(await ask('status')).toMatchObject({ data: { defaults: { draftPullRequests: true } } })
})

test('clones go to a folder that can be written to', async () => {
  const { ask, folder } = await testSettings()
  for (const path of ['', 'relative/path', null]) {
    expect(await ask('setCloneRoot', path)).toMatchObject(refused('absolute'))
  }
  for (const path of ['/', '~', `${homedir()}/`]) {
    expect(await ask('setCloneRoot', path)).toMatchObject(refused('of its own'))
  }

  writeFileSync(join(folder, 'file'), '')
  expect(await ask('setCloneRoot', join(folder, 'file/below'))).toMatchObject(
    refused('Plovin can’t write to'),
  )

  const path = join(folder, 'a b/ç')
  expect(await ask('setCloneRoot', ` ${path}/ `)).toMatchObject({ ok: true, data: { path } })
  expect(await ask('status')).toMatchObject({ data: { cloneFolder: { path } } })
})

test('the integration record follows the connection', async () => {
  const { ask, mirror, userData, ...github } = await testSettings()
  expect(await ask('githubStartConnect')).toMatchObject({ ok: true, data: { reused: true } })
  expect(mirror.catchUp).toHaveBeenCalledOnce()
  expect(await ask('githubDisconnect')).toMatchObject({ ok: true, data: { github: { connected: false } } })
  expect(mirror.mirrorDisconnected).toHaveBeenCalledOnce()

  await ask('githubStartConnect')
  const finishing = ask('githubFinishConnect')
  await ask('githubCancelConnect')
  expect(await finishing).toMatchObject(refused('Autorização cancelada.', 'connect_failed'))
  expect(mirror.mirrorConnected).not.toHaveBeenCalled()

  await ask('githubStartConnect')
  expect(await ask('githubFinishConnect')).toMatchObject({ ok: true, data: { github: { login: 'ana' } } })
  expect(mirror.mirrorConnected).toHaveBeenCalledWith(expect.objectContaining({ valid: true }))

  expect(await ask('createRepository', { owner: ' ', name: 'x' })).toMatchObject(refused('Choose the owner'))
  expect(await ask('createRepository', { owner: 'acme', name: ' new ' })).toMatchObject({
    data: { private: true },
  })
  expect(await ask('createRepository', { owner: 'nobody', name: 'new' })).toMatchObject(
    refused(
      'GitHub doesn’t let ana create repositories for nobody. Check how the owner is spelled',
      'create_failed',
    ),
  )

  // The application may have ended before it had made the project. The next try takes the repository that is there.
  expect(await ask('checkName', 'acme', 'new')).toMatchObject({ ok: true, data: { available: true } })
  expect(await ask('createRepository', { owner: 'acme', name: 'New' })).toMatchObject({
    data: { fullName: 'acme/new' },
  })

  // So does a try days later, and after a moment without GitHub.
  const newRepositories = join(userData, 'new-repositories.json')
  writeFileSync(
    newRepositories,
    readFileSync(newRepositories, 'utf8').replace(/"\d{4}-[^"]+"/g, '"2026-01-01T12:00:00Z"'),
  )
  github.repository('acme/new').createdAt = '2026-01-01T12:00:01Z'
  github.plan('GET /repos/acme/new', 'break', 'break', 'break')
  expect(await ask('createRepository', { owner: 'acme', name: 'new' })).toMatchObject({ ok: false })
  await vi.waitFor(async () =>
    expect(await ask('createRepository', { owner: 'acme', name: 'new' })).toMatchObject({ ok: true }),
  )

  forgetNewRepository('acme/new')
  expect(await ask('checkName', 'acme', 'new')).toMatchObject({ ok: true, data: { available: false } })

  const older = await github.addRepository('acme/older')
  older.createdAt = '2020-01-01T00:00:00Z'
  for (const _ of [1, 2]) {
    expect(await ask('createRepository', { owner: 'acme', name: 'older' })).toMatchObject(
      refused('name already exists', 'create_failed'),
    )
  }
  expect(github.repository('acme/new').private).toBe(true)
})

/** Has the application use an ssh that notes its arguments and then runs the script. */
function installSsh(folder: string, script: string) {
  const file = join(folder, 'bin/ssh')
  const args = join(folder, 'ssh-args')
  mkdirSync(join(folder, 'bin'), { recursive: true })
  writeFileSync(file, `#!/bin/sh\nprintf '%s\\n' "$@" > '${args}'\n${script}\n`)
  chmodSync(file, 0o755)
  setConfig(loadConfig({ PLOVIN_SSH_COMMAND: file, PLOVIN_SHELL_ENV: 'inherit' }))
  return { bin: join(folder, 'bin'), args: () => readFileSync(args, 'utf8').trim().split('\n') }
}

test.skipIf(hasOpenSsh())('says what is missing for a key', async () => {
  const { ask } = await testSettings()
  expect(await ask('sshSetup', { host: 'git.example.com' })).toMatchObject(refused('Install OpenSSH'))
})

withOpenSsh('reaches the user’s own git server with a key that is offered to nobody else', async () => {
  const { ask, folder, userData } = await testSettings()
  expect(await ask('sshTest')).toMatchObject(refused('Set up the SSH server first.', 'test_failed'))
  for (const [input, message] of [
    [undefined, 'host name'],
    [{ host: '-oProxyCommand' }, 'host name'],
    [{ host: 'git', user: '-x' }, 'valid SSH user'],
    [{ host: 'git', port: 'x' }, 'between 1 and 65535'],
  ] as const) {
    expect(await ask('sshSetup', input)).toMatchObject(refused(message))
  }

  expect(await ask('sshSetup', { host: ' Git.Example.com ', port: '2222' })).toMatchObject({
    data: {
      ssh: {
        host: 'git.example.com',
        user: 'git',
        port: 2222,
        publicKey: expect.stringMatching(/^ssh-ed25519 .* plovin-arbenza@/),
        fingerprint: expect.stringMatching(/^SHA256:/),
      },
    },
  })

  const key = join(userData, 'ssh/plovin_ed25519')
  // A power cut can leave an empty file.
  writeFileSync(key, '')
  await ask('sshSetup', { host: 'git.example.com', port: '2222' })
  expect(readFileSync(key, 'utf8')).toContain('PRIVATE KEY')
  expect(statSync(key).mode & 0o777).toBe(0o600)

  installSsh(folder, 'echo "Warning: Permanently added x" >&2; echo "Hi git!"; exit 1')
  expect(await ask('sshTest')).toMatchObject({
    ok: true,
    data: { ssh: { lastTest: { ok: true, message: 'Hi git!' } } },
  })
  installSsh(folder, 'echo "You have authenticated. Interactive shells are not supported." >&2; exit 255')
  expect(await ask('sshTest')).toMatchObject({ data: { ssh: { lastTest: { ok: true } } } })

  installSsh(folder, 'echo "git@x: Permission denied (publickey)." >&2; exit 255')
  expect(await ask('sshTest')).toMatchObject({
    data: { ssh: { lastTest: { ok: false, message: expect.stringContaining('rejected the deploy key') } } },
  })

  for (const [output, message] of [
    [
      'kex_exchange_identification: Connection closed by remote host',
      /^kex_exchange.* closed by remote host$/,
    ],
    ['', 'git.example.com closed the connection.'],
    [
      'For authenticated users only.\nConnection closed by 203.0.113.7 port 22',
      'git.example.com closed the connection.',
    ],
    [
      'For authenticated users only.\nReceived disconnect from 203.0.113.7 port 22:2: Too many authentication failures',
      /rejected the deploy key/,
    ],
  ] as const) {
    installSsh(folder, `echo "${output}" >&2; exit 255`)
    const lastTest = { ok: false, message: expect.stringMatching(message) }
    expect(await ask('sshTest')).toMatchObject({ data: { ssh: { lastTest } } })
  }

  const remote = join(folder, 'remote.git')
  execFileSync('git', ['init', '--quiet', '--bare', remote])
  const ssh = installSsh(folder, `exec git upload-pack '${remote}'`)
  await ask('setCloneRoot', join(folder, 'clones'))
  const env = { ...process.env, PATH: `${ssh.bin}:${process.env.PATH}` }
  expect(await ensureCheckout('p1', 'git@git.example.com:shop.git', env)).toMatchObject({ ok: true })
  expect(ssh.args()).toEqual(
    expect.arrayContaining([key, `UserKnownHostsFile="${userData}/ssh/known_hosts"`, '2222']),
  )

  expect(await ensureCheckout('p2', 'git@git.example.com.other.org:shop.git', env)).toMatchObject({
    ok: true,
  })
  expect(ssh.args()).not.toContain(key)
  expect(ssh.args()).toContain('BatchMode=yes')
  expect(ssh.args().join()).not.toContain('StrictHostKeyChecking')

  expect(await ask('sshRemove')).toMatchObject({ data: { ssh: { configured: false, publicKey: null } } })
  expect(existsSync(key)).toBe(false)
})

test.each([
  ['owner/name', 'owner/name'],
  ['owner/name.git', 'owner/name'],
  ['git@github.com:Owner/name.git', 'Owner/name'],
  ['ssh://git@github.com/owner/na.me/', 'owner/na.me'],
  ['https://someone@GitHub.com/owner/name', 'owner/name'],
  ['https://github.com/owner/name/tree/main', null],
  ['https://github.com.example.org/owner/name', null],
  ['https://gitlab.com/owner/name', null],
  ['/srv/git/name.git', null],
])('%s on GitHub is %s', (address, name) => expect(githubRepo(address)).toBe(name))

test.each([
  ['git@github.com:Owner/Name.git', 'https://github.com/owner/name', true],
  ['https://example.com/a/b.git', 'https://example.com/a/b/', true],
  ['https://example.com/owner/name', 'owner/name', false],
])('%s and %s are the same: %s', (a, b, same) => expect(sameRemote(a, b)).toBe(same))

test.each([
  ['https://example.com/team/Meu%20Café.git/', 'Meu-Café'],
  ['git@example.com:shop.git', 'shop'],
  ['https://example.com/..', 'project'],
])('the clone of %s is called %s', (address, name) => expect(repoFolderName(address)).toBe(name))

test.each([
  ['ssh://git@Git.example.com:2222/a/b', 'git.example.com'],
  ['git.example.com:a/b', 'git.example.com'],
  ['/srv/git/a', null],
])('%s is on the host %s', (address, host) => expect(hostOf(address)).toBe(host))
