// One running application for each user-data folder: a later start hands its command line to the first and ends.

import { createHash } from 'node:crypto'
import { chmodSync, lstatSync, mkdirSync, openSync, realpathSync, rmdirSync, rmSync, statSync } from 'node:fs'
import { connect, createServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { jsonIn } from '../../common/json'

const ANSWER_MS = 5000
const LONGEST_MESSAGE = 100_000
/** The running instance's answer: it has the command line. */
const TAKEN = 'taken'
/** In bytes. The path of a socket may be this long on macOS; other systems allow more. */
const LONGEST_SOCKET = 103
/** The errors of disks on which no socket can be made. */
const NO_SOCKETS = ['EPERM', 'ENOSYS', 'ENOTSUP', 'EOPNOTSUPP', 'EINVAL']

/** Takes the command line of a later start; false while this instance is on its way out. */
type Welcome = (argv: string[]) => boolean

export interface InstanceLock {
  /** False: another instance runs, and has our command line. */
  take(welcome: Welcome, argv?: string[]): Promise<boolean>
  release(): void
}

export function createInstanceLock(userData: string): InstanceLock {
  let server: Server | null = null

  async function takeAt(address: string, welcome: Welcome, argv: string[]): Promise<boolean> {
    for (;;) {
      server = await listen(address, welcome)
      if (server) return true
      if ((await handOver(address, argv)) || (await clearStale(address, argv))) return false
    }
  }

  return {
    async take(welcome, argv = process.argv) {
      const sharedAddress = addressInShared(userData)
      const ownAddress = addressInData(userData)
      // The data folder can't be used where it gives no address, or where others could open it, too.
      if (!ownAddress || !closeToOthers(dirname(ownAddress))) return takeAt(sharedAddress, welcome, argv)

      try {
        return await takeAt(ownAddress, welcome, argv)
      } catch (error) {
        // Some disks, of other systems or of the network, hold no sockets.
        if (!NO_SOCKETS.includes((error as NodeJS.ErrnoException).code ?? '')) throw error
        return takeAt(sharedAddress, welcome, argv)
      }
    },
    release() {
      server?.close()
      server = null
    },
  }
}

/**
 * The address in the data folder itself. Every start on the same data finds it there: one from another session, as over
 * ssh or by `su`, has other folders for temporary files. Null where the path would be too long for a socket.
 */
function addressInData(userData: string): string | null {
  if (process.platform === 'win32') return null
  mkdirSync(userData, { recursive: true, mode: 0o700 })
  // On Linux the folder can go in as the number under which this process holds it open, so no path is too long.
  if (process.platform === 'linux') return `/proc/self/fd/${openSync(userData, 'r')}/instance/socket`
  const path = join(userData, 'instance', 'socket')
  return Buffer.byteLength(path) <= LONGEST_SOCKET ? path : null
}

/**
 * The address in a folder that belongs to no data folder, and so has a hash of the data folder's path in it.
 */
function addressInShared(userData: string): string {
  const name = createHash('sha256').update(userData).digest('hex').slice(0, 16)
  if (process.platform === 'win32') return `\\\\.\\pipe\\plovin-arbenza-${name}`
  return join(process.env.XDG_RUNTIME_DIR || tmpdir(), `plovin-arbenza-${process.getuid?.()}`, name)
}

/** Waits for later starts at this address. Null: somebody has it already. */
function listen(address: string, welcome: Welcome): Promise<Server | null> {
  if (process.platform !== 'win32') requireOwnFolder(dirname(address))
  return new Promise((resolve, reject) => {
    const server = createServer(socket => receive(socket, welcome))
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(null) : reject(error),
    )
    server.listen(address, () => resolve(server))
    server.unref()
  })
}

/**
 * Makes the folder one that only this user can open. False on disks of other systems, where every folder is open to
 * everybody, and may belong to nobody here.
 */
function closeToOthers(folder: string): boolean {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  try {
    // A copy of the data may have been made without its permissions.
    if (!isClosed(folder) && lstatSync(folder).isDirectory()) chmodSync(folder, 0o700)
  } catch {
    // The folder belongs to another user, who alone can change it.
  }
  return isClosed(folder)
}

const isClosed = (folder: string) => !(lstatSync(folder).mode & 0o077)

/** In a folder that others can write to, another user could wait for our command lines. */
function requireOwnFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  if (lstatSync(folder).uid !== process.getuid?.()) {
    throw new Error(
      `The folder ${realpathSync(folder)} belongs to another user of this computer. Start as that user.`,
    )
  }
  if (!isOurs(folder)) {
    throw new Error(`The folder ${realpathSync(folder)} is open to other users. Remove it and start again.`)
  }
}

function isOurs(folder: string): boolean {
  try {
    return lstatSync(folder).uid === process.getuid?.() && isClosed(folder)
  } catch {
    return false
  }
}

function receive(socket: Socket, welcome: Welcome): void {
  let text = ''
  socket.unref().on('error', () => {})
  socket.setEncoding('utf8').on('data', (part: string) => {
    text += part
    if (text.length > LONGEST_MESSAGE) socket.destroy()
    if (!text.endsWith('\n')) return
    const argv = parseArguments(text)
    // Without an answer the later start waits for this process to end, and then takes its place. Except on Windows, it
    // does so after twice `ANSWER_MS` at the latest.
    if (!argv) socket.destroy()
    else if (welcome(argv)) socket.end(TAKEN)
  })
}

function parseArguments(text: string): string[] | null {
  const argv = jsonIn(text)
  return Array.isArray(argv) && argv.every(argument => typeof argument === 'string') ? argv : null
}

/** True when a running instance has taken the command line. */
function handOver(address: string, argv: string[]): Promise<boolean> {
  return new Promise(resolve => {
    const socket = connect(address, () => socket.write(`${JSON.stringify(argv)}\n`))
    const finish = (isTaken: boolean) => {
      resolve(isTaken)
      socket.destroy()
    }
    socket.setTimeout(ANSWER_MS, () => finish(false))
    socket.setEncoding('utf8').once('data', answer => finish(String(answer) === TAKEN))
    socket.once('error', () => finish(false)).once('close', () => finish(false))
  })
}

/**
 * Removes a socket that nobody answers on. Of several starts at once only one may do so, or the next would remove the
 * socket of the one that was quicker. True when an instance has answered after all.
 */
async function clearStale(address: string, argv: string[]): Promise<boolean> {
  if (process.platform === 'win32') return false
  // Whoever could make this folder has the turn.
  const turnFolder = `${address}.clearing`
  try {
    mkdirSync(turnFolder)
  } catch {
    // Whoever had the turn may have been stopped in the middle.
    if (ageOf(turnFolder) > 2 * ANSWER_MS) rmSync(turnFolder, { recursive: true, force: true })
    await sleep(50)
    return false
  }
  try {
    if (await handOver(address, argv)) return true
    rmSync(address, { force: true })
    return false
  } finally {
    rmdirSync(turnFolder)
  }
}

/** In milliseconds; 0 when it is gone. */
function ageOf(path: string): number {
  try {
    return Date.now() - statSync(path).mtimeMs
  } catch {
    return 0
  }
}
