// Starts one program and waits for its end, however that comes: within a few seconds once it is stopped.

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { type Env, OS } from '../platform'
import { batchCommand, isBatchFile } from './batch'
import { trackChild } from './children'
import { type SpawnedChild, spawnElsewhere } from './spawner'
import { tildify } from './text'

/** From SIGTERM to SIGKILL. */
const STOP_GRACE_MS = 2000

/** How long a stopped child's output may stay open, which programs that it left behind hold on to. */
const DRAIN_MS = 500

const LONGEST_TIMER_MS = 2 ** 31 - 1

export interface ChildOptions {
  env?: Env
  cwd?: string
  /** Written to the child's standard input, which is then closed. */
  input?: string
  /** Answers prompts and feeds a running agent. */
  onStdin?: (write: (text: string) => void, close: () => void) => void
  timeoutMs?: number
  signal?: AbortSignal
  onStart?: (pid: number) => void
  /** The child itself has ended. Programs that it left behind may still hold its output open, and the run with it. */
  onExit?: (pid: number | null) => void
  /** The name of a variable by which everything is found that the program starts. */
  mark?: string
  /** No console window on Windows. */
  windowsHide?: boolean
  /** Nobody follows it while it runs: it may be started by another process, which is much quicker. */
  isUnwatched?: boolean
}

type Child = ChildProcess | SpawnedChild

export interface Ending {
  /** Null when a signal ended the child and when it never ran. */
  code: number | null
  exitSignal?: NodeJS.Signals | null
  timedOut: boolean
  aborted: boolean
  /** Why the child could not be started, or failed outright. */
  spawnError?: string
}

export type OutputStream = 'stdout' | 'stderr'

/** Never fails: whatever happens is an ending. */
export async function execute(
  file: string,
  args: readonly string[],
  options: ChildOptions,
  readers: Record<OutputStream, { take: (piece: string) => void }>,
): Promise<Ending> {
  const explain = (error: unknown) => startError(file, options, error)
  let child: Child
  try {
    child = start(file, args, options)
  } catch (error) {
    return { code: null, timedOut: false, aborted: false, spawnError: explain(error) }
  }
  const started = () => {
    trackChild(child, file)
    if (child.pid) options.onStart?.(child.pid)
  }
  if (child.pid) started()
  else child.once('spawn', started)
  for (const stream of ['stdout', 'stderr'] as const) {
    child[stream]?.setEncoding('utf8').on('data', readers[stream].take)
  }
  const ending = untilEnd(child, options, explain)
  if (options.onExit) child.once('exit', () => options.onExit?.(child.pid ?? null))
  feed(child, options)
  return ending
}

/** What a program of the system answers; empty when it can't, or not in time: a part of a list passes for the whole. */
export async function answerOf(
  file: string,
  args: readonly string[],
  options: ChildOptions,
): Promise<string> {
  let answer = ''
  const take = (piece: string) => {
    answer += piece
  }
  const { timedOut } = await execute(file, args, options, { stdout: { take }, stderr: { take: () => {} } })
  return timedOut ? '' : answer
}

function start(file: string, args: readonly string[], options: ChildOptions): Child {
  const { env = process.env, mark, cwd, windowsHide, input, onStdin, isUnwatched } = options
  const batch = OS.family === 'windows' && isBatchFile(file)
  const how: SpawnOptions = {
    env: mark ? { ...env, [mark]: '1' } : env,
    cwd,
    windowsHide,
    windowsVerbatimArguments: batch,
    // Ctrl+C in a terminal, and the terminal's end, are for the application, which asks before anything is stopped.
    detached: OS.family !== 'windows',
    stdio: [input !== undefined || onStdin ? 'pipe' : 'ignore', 'pipe', 'pipe'],
  }
  const elsewhere = isUnwatched && !onStdin && spawnElsewhere(file, args, how, input)
  if (elsewhere) return elsewhere
  return spawn(
    batch ? process.env.ComSpec || 'cmd.exe' : file,
    batch ? batchCommand(file, args) : [...args],
    how,
  )
}

function feed({ stdin }: Child, { input, onStdin }: ChildOptions): void {
  if (!stdin) return
  // A child may end without reading what it is given.
  stdin.on('error', () => {})
  const write = (text: string) => {
    if (stdin.writable) stdin.write(text)
  }
  const close = () => void stdin.end()
  if (input !== undefined) {
    write(input)
    close()
  }
  onStdin?.(write, close)
}

function untilEnd(
  child: Child,
  { timeoutMs, signal }: ChildOptions,
  explain: (error: unknown) => string,
): Promise<Ending> {
  return new Promise(resolve => {
    const timers: NodeJS.Timeout[] = []
    const stopped = { timedOut: false, aborted: false }
    const after = (ms: number, step: () => void) => {
      const timer = setTimeout(step, ms)
      timers.push(timer)
      return timer
    }
    const end = (ending: Pick<Ending, 'code' | 'exitSignal' | 'spawnError'>) => {
      timers.forEach(clearTimeout)
      signal?.removeEventListener('abort', abort)
      for (const stream of [child.stdin, child.stdout, child.stderr]) stream?.destroy()
      resolve({ ...stopped, ...ending })
    }
    const letGo = () => end({ code: child.exitCode, exitSignal: child.signalCode })
    const stop = (reason: keyof typeof stopped) => {
      if (stopped.timedOut || stopped.aborted) return
      stopped[reason] = true
      if (child.exitCode !== null || child.signalCode !== null) {
        after(DRAIN_MS, letGo)
        return
      }
      child.once('exit', () => after(DRAIN_MS, letGo))
      child.kill('SIGTERM')
      after(STOP_GRACE_MS, () => {
        child.kill('SIGKILL')
        after(DRAIN_MS, letGo)
      }).unref()
    }
    const abort = () => stop('aborted')

    if (timeoutMs) after(Math.min(timeoutMs, LONGEST_TIMER_MS), () => stop('timedOut'))
    signal?.addEventListener('abort', abort)
    child.once('error', error => end({ code: null, spawnError: explain(error) }))
    child.once('close', (code, exitSignal) => end({ code, exitSignal }))
  })
}

/** The platform blames the program when it is the working folder that is missing. */
function startError(file: string, { cwd }: ChildOptions, error: unknown): string {
  const { code, syscall, message } = error as NodeJS.ErrnoException
  if (!syscall?.startsWith('spawn')) return message
  if (code === 'ENOENT' && cwd && !existsSync(cwd)) return `The folder ${tildify(cwd)} doesn’t exist.`
  return `spawn ${file} ${code}`
}
