// One connection for work that sends many commands to one machine: a login takes half a second each time, and whoever waits for a
// way back waits for all of them. It is there only as long as the work is.

import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SshHost } from '../../../common/connections'
import { type Env, OS } from '../../core/platform'
import { trackChild } from '../../core/process'
import { expectedSsh, findSsh } from './client'
import { sshCommand } from './command'

interface Shared {
  socket: string
  end(): void
  /** How much work goes on with it, and how many commands: some are of other work on the same machine. */
  users: number
}

const shared = new Map<string, Shared>()

/** Another login is another connection. */
const keyOf = ({ host, port, user, auth, keyPath }: SshHost): string =>
  JSON.stringify([host, port, user, auth, keyPath])

function use(connection: Shared): () => void {
  connection.users++
  let isOver = false
  return () => {
    if (isOver) return
    isOver = true
    connection.users--
    if (connection.users === 0) connection.end()
  }
}

/** For a command to that machine, which is over with `leave`. Without the connection, ssh logs in by itself. */
export function throughShared(host: SshHost): { args: string[]; leave: () => void } {
  const known = shared.get(keyOf(host))
  if (!known) return { args: [], leave: () => {} }
  return { args: ['-o', 'ControlMaster=no', '-o', `ControlPath=${known.socket}`], leave: use(known) }
}

/** Until the answer is called. Never throws: whatever keeps it from opening, commands tell by themselves. */
export async function keepConnected(host: SshHost, env: Env): Promise<() => void> {
  // Windows’s own ssh can’t share one.
  if (OS.family === 'windows') return () => {}
  const key = keyOf(host)
  const program = (await findSsh(env)) ?? expectedSsh(env)
  return use(shared.get(key) ?? open(host, env, program, key))
}

function open(host: SshHost, env: Env, program: string, key: string): Shared {
  const folder = mkdtempSync(join(tmpdir(), 'plovin-'))
  const socket = join(folder, 's')
  const call = sshCommand(host, env)
  const options = [
    'ControlMaster=yes',
    `ControlPath=${socket}`,
    // All wait for it when it was lost, with a sleep of the computer, say.
    'ServerAliveInterval=5',
    'ServerAliveCountMax=6',
  ].flatMap(option => ['-o', option])
  // The connection ends with its input, and so with this process, however that ends.
  const child = trackChild(
    spawn(program, [...options, ...call.args, 'cat'], {
      env: call.env,
      stdio: ['pipe', 'ignore', 'ignore'],
      windowsHide: true,
      detached: true,
    }),
    program,
  )
  const own: Shared = { socket, users: 0, end }
  function end(): void {
    if (shared.get(key) === own) shared.delete(key)
    child.stdin?.end()
    child.kill('SIGTERM')
    rmSync(folder, { recursive: true, force: true })
  }
  // Without the shared connection, each command logs in by itself again.
  child.once('error', end)
  child.once('exit', end)
  child.stdin?.on('error', () => {})
  shared.set(key, own)
  return own
}
