// One connection for work that sends many commands to one machine: a login takes half a second each time, and whoever waits for a
// way back waits for all of them. It is there only as long as the work is.

import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Env, OS } from '../../core/platform'
import { trackChild } from '../../core/process'
import { expectedSsh, findSsh } from './client'
import { sshCommand } from './command'
import type { SshHost } from './host'

interface Shared {
  socket: string
  end(): void
  /** How much work goes on with it. */
  users: number
}

const shared = new Map<string, Shared>()

/** Another login is another connection. */
const keyOf = ({ host, port, user, auth, keyPath }: SshHost): string =>
  JSON.stringify([host, port, user, auth, keyPath])

/** For a command to that machine. Without the connection, ssh logs in by itself. */
export function throughShared(host: SshHost): string[] {
  const known = shared.get(keyOf(host))
  return known ? ['-o', 'ControlMaster=no', '-o', `ControlPath=${known.socket}`] : []
}

/** Until the answer is called. Never throws: whatever keeps it from opening, commands tell by themselves. */
export async function keepConnected(host: SshHost, env: Env): Promise<() => void> {
  // Windows’s own ssh can’t share one.
  if (OS.family === 'windows') return () => {}
  const key = keyOf(host)
  const program = (await findSsh(env)) ?? expectedSsh(env)
  const known = shared.get(key) ?? open(host, env, program, key)
  known.users++
  let isOver = false
  return () => {
    if (isOver) return
    isOver = true
    known.users--
    if (known.users === 0) known.end()
  }
}

function open(host: SshHost, env: Env, program: string, key: string): Shared {
  const folder = mkdtempSync(join(tmpdir(), 'plovin-'))
  const socket = join(folder, 's')
  const call = sshCommand(host, env)
  const options = [
    ...['ControlMaster=yes', `ControlPath=${socket}`],
    // All wait for it when it was lost, with a sleep of the computer, say.
    ...['ServerAliveInterval=5', 'ServerAliveCountMax=6'],
  ].flatMap(option => ['-o', option])
  // It ends with its input, and so with this process, however that ends.
  const child = trackChild(
    spawn(program, [...options, ...call.args, 'cat'], {
      ...{ env: call.env, stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true },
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
  // Whoever works on logs in for each command again.
  child.once('error', end)
  child.once('exit', end)
  child.stdin?.on('error', () => {})
  shared.set(key, own)
  return own
}
