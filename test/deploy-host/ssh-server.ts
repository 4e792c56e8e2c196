// An ssh server of a test's own, on a port of this machine, that lets in one key.

import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { findDeployHost } from '../../scripts/deploy-host.mjs'

export interface TestSshServer {
  /** How the application logs in. */
  login: {
    host: string
    port: number
    user: string
    auth: 'key'
    keyPath: string
    passphrase: null
  }
  /** For PLOVIN_SSH_COMMAND: the real ssh, that leaves the user's known hosts alone. */
  sshCommand: string
  stop(): Promise<void>
}

/** How long the server may take to start. */
const STARTED_MS = 20_000

export async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as { port: number }
  server.close()
  await once(server, 'close')
  return port
}

/** Whether an ssh server listens there: it speaks first. */
const greets = (port: number) =>
  new Promise<boolean>(resolve => {
    const socket = connect(port, '127.0.0.1')
    socket.once('data', () => {
      resolve(true)
      socket.destroy()
    })
    socket.once('close', () => resolve(false))
    // `close` follows.
    socket.once('error', () => {})
  })

/** Runs the command that it is called with, and ends it as soon as its own input ends: that is also when the test was killed. */
const KEEPER = '"$@" & server=$!; cat >/dev/null; kill $server; wait'

/** `env` is what commands find on that machine; its home folder is one in `folder`. */
export async function startSshServer(
  folder: string,
  env: Readonly<Record<string, string>> = {},
): Promise<TestSshServer> {
  const programs = findDeployHost()
  if (!programs) throw new Error('It takes an ssh server, and root on Linux.')

  const path = (name: string) => join(folder, name)
  for (const name of ['host-key', 'login-key']) {
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', '', '-f', path(name)])
  }
  mkdirSync(path('home'))
  // The server needs this folder. Only the service that its package installs would make it.
  mkdirSync('/run/sshd', { recursive: true })

  const port = await freePort()
  const settings = {
    Port: port,
    ListenAddress: '127.0.0.1',
    HostKey: path('host-key'),
    AuthorizedKeysFile: path('login-key.pub'),
    PidFile: 'none',
    PermitRootLogin: 'prohibit-password',
    PasswordAuthentication: 'no',
    KbdInteractiveAuthentication: 'no',
    StrictModes: 'no',
    UsePAM: 'no',
    SetEnv: Object.entries({ ...env, HOME: path('home') })
      .map(([name, value]) => `${name}="${value}"`)
      .join(' '),
  }
  const config = Object.entries(settings).map(([name, value]) => `${name} ${value}\n`)
  writeFileSync(path('sshd_config'), config.join(''))

  const sshCommand = path('ssh')
  writeFileSync(
    sshCommand,
    `#!/bin/sh\nexec /usr/bin/ssh -F none -o UserKnownHostsFile='${path('known_hosts')}' "$@"\n`,
    { mode: 0o755 },
  )

  const command = [programs.sshd, '-D', '-f', path('sshd_config'), '-E', path('sshd.log')]
  const keeper = spawn('sh', ['-c', KEEPER, 'sh', ...command], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  const stop = async () => {
    if (keeper.exitCode !== null) return
    const ended = once(keeper, 'exit')
    keeper.stdin.end()
    await ended
  }

  const latest = Date.now() + STARTED_MS
  while (!(await greets(port))) {
    if (Date.now() > latest) {
      await stop()
      throw new Error(`The ssh server didn't start: ${readFileSync(path('sshd.log'), 'utf8')}`)
    }
    await wait(50)
  }

  const login = { host: '127.0.0.1', port, user: userInfo().username, auth: 'key', passphrase: null } as const
  return { login: { ...login, keyPath: path('login-key') }, sshCommand, stop }
}
