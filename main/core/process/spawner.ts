// Starts programs through a small process. To start one, Linux copies the map of the memory of whoever asks: in this
// application that takes many times as long as in a small process, and everything else stands still meanwhile.

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { OS } from '../platform'
import program from './spawner-program.js?raw'

/** With fewer programs to start, the small process doesn't pay for itself. */
const WORTH_IT = 8

let spawnRequests = 0
let spawner: ChildProcess | null = null
let isReady = false
let lastId = 0
const running = new Map<number, SpawnedChild>()

/** Null while there is no small process to do it: whoever asks does it themselves, and nobody ever waits for it. */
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
  running.set(id, child)
  holdOpen(true)
  tell('start', id, file, args, { ...options, env: { ...options.env } }, input)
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
    tell('kill', this.id, signal)
    return true
  }

  /** The program's end is still of interest: until then it counts as alive. */
  private letGo(): void {
    if (running.has(this.id) && !this.isLetGo) tell('letGo', this.id)
    this.isLetGo = true
  }
}

/** Texts as they come. */
class Output extends EventEmitter {
  constructor(readonly destroy: () => void) {
    super()
  }

  setEncoding(_: 'utf8'): this {
    return this
  }
}

type News = [id: number, event: string, ...values: unknown[]]

const HEAR: Record<string, (child: SpawnedChild, ...values: never[]) => void> = {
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
  exit(child, code: number | null, signal: NodeJS.Signals | null) {
    child.exitCode = code
    child.signalCode = signal
    child.emit('exit', code, signal)
  },
  close: (child, code: number | null, signal: NodeJS.Signals | null) =>
    void child.emit('close', code, signal),
}

function startSpawner(): void {
  // What is set there for this process, such as a debugger's port, isn't for another, and makes its start longer.
  const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => !name.startsWith('NODE_')))
  const started = spawn(process.execPath, ['--single-threaded', '-'], {
    env,
    // Ctrl+C in a terminal is for the application.
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore', 'ipc'],
    serialization: 'advanced',
  })
  spawner = started
  started.on('message', news => {
    for (const [id, event, ...values] of news as News[]) {
      if (event === 'ready') isReady = true
      const child = running.get(id)
      if (event === 'close') forget(id)
      if (child) HEAR[event]?.(child, ...(values as never[]))
    }
  })
  const over = () => {
    if (spawner !== started) return
    spawner = null
    // What never came up won't the next time either.
    if (!isReady) spawnRequests = Number.NEGATIVE_INFINITY
    isReady = false
    const orphans = [...running.values()]
    running.clear()
    orphans.forEach(endOrphan)
  }
  started.on('error', over).on('exit', over).on('disconnect', over)
  started.stdin?.on('error', () => {}).end(program)
  holdOpen(false)
}

/** A program whose output is lost must not go on in secret: it counts as killed, and is. */
function endOrphan(child: SpawnedChild): void {
  if (child.exitCode === null && child.signalCode === null) {
    try {
      if (child.pid) process.kill(-child.pid, 'SIGTERM')
    } catch {
      // The program has ended.
    }
    HEAR.exit?.(child, ...([null, 'SIGTERM'] as never[]))
  }
  child.emit('close', child.exitCode, child.signalCode)
}

function forget(id: number): void {
  running.delete(id)
  if (!running.size) holdOpen(false)
}

/** For the application's own end: those whose numbers aren't known here yet. */
export function signalStarting(): void {
  for (const child of running.values()) {
    if (!child.pid) child.kill('SIGTERM')
  }
}

/** As with a child of its own, this process doesn't end while something runs, and nothing else holds it. */
function holdOpen(held: boolean): void {
  const change = held ? 'ref' : 'unref'
  spawner?.[change]()
  spawner?.channel?.[change]()
}

const tell = (...message: unknown[]) => {
  if (spawner?.connected) spawner.send(message, () => {})
}
