// Keeps one ssh connection open for work that sends many commands to one machine. Otherwise each command would log in anew, which
// takes half a second. The connection ends with the work.

import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { SshHost } from '../../../common/connections'
import { type Env, OS } from '../../core/platform'
import { trackChild } from '../../core/process'
import { expectedSsh, findSsh } from './client'
import { sshCommand } from './command'

/** Quoted, since the path may have blanks, and with a "%" for each that ssh would take for one of its variables. */
const controlPath = (socket: string): string => `ControlPath="${socket.replaceAll('%', '%%')}"`

/** In bytes. The path of a socket has about a hundred at most, and ssh needs some for itself: beyond that, no command would run. */
const LONGEST_TEMPORARY = 70

function makeFolder(): string {
  const isShort = Buffer.byteLength(tmpdir()) <= LONGEST_TEMPORARY
  return mkdtempSync(join(isShort ? tmpdir() : '/tmp', 'plovin-'))
}

interface SharedConnection {
  /** The path of the socket through which other ssh processes use the connection. */
  socket: string
  end(): void
  /** How many pieces of work and commands use it. It ends with the last of them. */
  users: number
}

const connections = new Map<string, SharedConnection>()

/** Each login has a connection of its own. */
const keyOf = ({ host, port, user, auth, keyPath }: SshHost): string =>
  JSON.stringify([host, port, user, auth, keyPath])

/** Counts one more user of the connection. Call the answer when that one no longer needs it. */
function joinConnection(connection: SharedConnection): () => void {
  connection.users++
  let hasLeft = false
  return () => {
    if (hasLeft) return
    hasLeft = true
    connection.users--
    if (connection.users === 0) connection.end()
  }
}

/**
 * The options for a command to that machine. Call `leave` at the command's end. When there is no open connection, there are no
 * options, and ssh logs in by itself.
 */
export function throughShared(host: SshHost): { args: string[]; leave: () => void } {
  const connection = connections.get(keyOf(host))
  if (!connection) return { args: [], leave: () => {} }
  const options = ['ControlMaster=no', controlPath(connection.socket)]
  return { args: options.flatMap(option => ['-o', option]), leave: joinConnection(connection) }
}

/**
 * Opens a connection for all commands to that machine, until the answer is called. Never throws: when the connection can't be
 * opened, the commands fail by themselves, and say why.
 */
export async function keepConnected(host: SshHost, env: Env): Promise<() => void> {
  // Windows’s own ssh can’t share a connection.
  if (OS.family === 'windows') return () => {}
  const key = keyOf(host)
  const program = (await findSsh(env)) ?? expectedSsh(env)
  return joinConnection(connections.get(key) ?? openConnection(host, env, program, key))
}

function openConnection(host: SshHost, env: Env, program: string, key: string): SharedConnection {
  const folder = makeFolder()
  const socket = join(folder, 's')
  const call = sshCommand(host, env)
  const options = [
    'ControlMaster=yes',
    controlPath(socket),
    // A lost connection has to be noticed soon, since all commands wait for it. It gets lost when the computer sleeps, for
    // instance.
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

  const connection: SharedConnection = { socket, users: 0, end }
  function end(): void {
    if (connections.get(key) === connection) connections.delete(key)
    child.stdin?.end()
    child.kill('SIGTERM')
    rmSync(folder, { recursive: true, force: true })
  }
  // When it ends by itself, each command logs in by itself again.
  child.once('error', end)
  child.once('exit', end)
  child.stdin?.on('error', () => {})
  connections.set(key, connection)
  return connection
}
