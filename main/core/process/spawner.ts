// Starts programs through a small process. To start one, Linux copies the map of the memory of whoever asks: in this
// application that takes many times as long as in a small process, and everything else stands still meanwhile.

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { OS } from '../platform'
import program from './spawner-program.js?raw'

/** So many programs are started without it: for fewer, the small process doesn't pay for itself. */
const WORTH_IT = 8

let spawnRequests = 0
/** The small process. */
let spawner: ChildProcess | null = null
let isReady = false
let lastId = 0
const childrenById = new Map<number, SpawnedChild>()

/** Null while there is no small process to start it. Then the caller starts the program itself, and never waits. */
export function spawnElsewhere(
  file: string,
  args: readonly string[],
  options: SpawnOptions,
  input?: string,
): SpawnedChild | null {
  if (OS.family !== 'linux' || ++spawnRequests <= WORTH_IT) return null
  if (!spawner) startSpawner()
  if (!spawner?.connected || !isReady) return null
  const id = ++lastId
  const child = new SpawnedChild(id)
  childrenById.set(id, child)
  keepApplicationRunning(true)
  tellSpawner('start', id, file, args, { ...options, env: { ...options.env } }, input)
  return child
}

/** What a run needs of a child process. */
export class SpawnedChild extends EventEmitter {
  pid: number | undefined
  exitCode: number | null = null
  signalCode: NodeJS.Signals | null = null
  readonly stdin = null
  readonly stdout = new Output(() => this.letGo())
  readonly stderr = new Output(() => this.letGo())

  private isLetGo = false

  constructor(private readonly id: number) {
    super()
  }

  kill(signal: NodeJS.Signals): boolean {
    tellSpawner('kill', this.id, signal)
    return true
  }

  /** Nobody reads the output any more. The program's end is still told, since it counts as alive until then. */
  private letGo(): void {
    if (childrenById.has(this.id) && !this.isLetGo) tellSpawner('letGo', this.id)
    this.isLetGo = true
  }
}

/** What a run needs of a child's output stream. The small process sends texts, so no encoding has to be set. */
class Output extends EventEmitter {
  constructor(readonly destroy: () => void) {
    super()
  }

  setEncoding(_: 'utf8'): this {
    return this
  }
}

/** An event of a child, as the small process tells it. */
type ChildEvent = [id: number, event: string, ...values: unknown[]]

const HANDLERS: Record<string, (child: SpawnedChild, ...values: never[]) => void> = {
  spawn(child, pid: number) {
    child.pid = pid
    child.emit('spawn')
  },
  stdout: (child, text: string) => void child.stdout.emit('data', text),
  stderr: (child, text: string) => void child.stderr.emit('data', text),
  error(child, message: string, facts: object) {
    // A second one, when the program can't be ended either, would have nobody who hears it.
    if (child.listenerCount('error')) child.emit('error', Object.assign(new Error(message), facts))
  },
  exit: noteExit,
  close: (child, code: number | null, signal: NodeJS.Signals | null) =>
    void child.emit('close', code, signal),
}

function startSpawner(): void {
  // The variables of Node.js, such as a debugger's port, are meant for this process, and would make the other's start longer.
  const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => !name.startsWith('NODE_')))
  const newSpawner = spawn(process.execPath, ['--single-threaded', '-'], {
    env,
    // Ctrl+C in a terminal is for the application.
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore', 'ipc'],
    serialization: 'advanced',
  })
  spawner = newSpawner

  newSpawner.on('message', events => {
    for (const [id, event, ...values] of events as ChildEvent[]) {
      if (event === 'ready') isReady = true
      const child = childrenById.get(id)
      if (event === 'close') forget(id)
      if (child) HANDLERS[event]?.(child, ...(values as never[]))
    }
  })

  const onEnd = () => {
    if (spawner !== newSpawner) return
    spawner = null
    // One that never got ready won't the next time either, so it isn't started again.
    if (!isReady) spawnRequests = Number.NEGATIVE_INFINITY
    isReady = false
    const orphans = [...childrenById.values()]
    childrenById.clear()
    orphans.forEach(endOrphan)
  }
  newSpawner.on('error', onEnd).on('exit', onEnd).on('disconnect', onEnd)

  newSpawner.stdin?.on('error', () => {}).end(program)
  keepApplicationRunning(false)
}

/** A program whose output is lost must not go on in secret: it counts as killed, and is. */
function endOrphan(child: SpawnedChild): void {
  if (child.exitCode === null && child.signalCode === null) {
    try {
      if (child.pid) process.kill(-child.pid, 'SIGTERM')
    } catch {
      // The program has ended.
    }
    noteExit(child, null, 'SIGTERM')
  }
  child.emit('close', child.exitCode, child.signalCode)
}

function noteExit(child: SpawnedChild, code: number | null, signal: NodeJS.Signals | null): void {
  child.exitCode = code
  child.signalCode = signal
  child.emit('exit', code, signal)
}

function forget(id: number): void {
  childrenById.delete(id)
  if (!childrenById.size) keepApplicationRunning(false)
}

/** For the application's own end: asks the programs to end whose process numbers aren't known here yet. */
export function signalStarting(): void {
  for (const child of childrenById.values()) {
    if (!child.pid) child.kill('SIGTERM')
  }
}

/**
 * Whether the small process keeps this one from ending. It does while a program runs, as a child of our own would, and not
 * otherwise.
 */
function keepApplicationRunning(isHeld: boolean): void {
  const method = isHeld ? 'ref' : 'unref'
  spawner?.[method]()
  spawner?.channel?.[method]()
}

function tellSpawner(...message: unknown[]): void {
  if (spawner?.connected) spawner.send(message, () => {})
}
