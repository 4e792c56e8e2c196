// Starts one program and waits for its end, however that comes: within a few seconds once it is stopped.

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { type Env, OS } from '../platform'
import { batchCommand, isBatchFile } from './batch'
import { trackChild } from './children'
import { type SpawnedChild, spawnElsewhere } from './spawner'
import { tildify } from './text'

/** After SIGTERM a child has so long to end by itself, before SIGKILL ends it. */
const STOP_GRACE_MS = 2000

/** For so long, the output of a stopped child is still read. Programs that it has left behind may hold it open for ever. */
const DRAIN_MS = 500

/** A timer for longer than this would go off at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1

export interface ChildOptions {
  env?: Env
  cwd?: string
  /** Written to the child's standard input, which is then closed. */
  input?: string
  /** Gets what writes to the child's standard input, to answer its prompts or to feed a running agent. */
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

/** Get what the child prints, in pieces that are cut anywhere. */
export type Readers = Record<OutputStream, { take: (piece: string) => void }>

/** Never fails: whatever happens is an ending. */
export async function execute(
  file: string,
  args: readonly string[],
  options: ChildOptions,
  readers: Readers,
): Promise<Ending> {
  const explain = (error: unknown) => explainStartError(file, options, error)
  let child: Child
  try {
    child = start(file, args, options)
  } catch (error) {
    return { code: null, timedOut: false, aborted: false, spawnError: explain(error) }
  }

  const noteStart = () => {
    trackChild(child, file)
    if (child.pid) options.onStart?.(child.pid)
  }
  if (child.pid) noteStart()
  else child.once('spawn', noteStart)

  for (const stream of ['stdout', 'stderr'] as const) {
    child[stream]?.setEncoding('utf8').on('data', readers[stream].take)
  }
  const ending = untilEnd(child, options, explain)
  if (options.onExit) child.once('exit', () => options.onExit?.(child.pid ?? null))
  feed(child, options)
  return ending
}

/**
 * What a program of the system prints. Empty when it can't be asked, and also when it doesn't finish in time: the first half
 * of a list would be taken for the whole.
 */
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
  const isBatch = OS.family === 'windows' && isBatchFile(file)
  const spawnOptions: SpawnOptions = {
    env: mark ? { ...env, [mark]: '1' } : env,
    cwd,
    windowsHide,
    windowsVerbatimArguments: isBatch,
    // Ctrl+C in a terminal, and the terminal's end, are for the application, which asks before anything is stopped.
    detached: OS.family !== 'windows',
    stdio: [input !== undefined || onStdin ? 'pipe' : 'ignore', 'pipe', 'pipe'],
  }
  const elsewhere = isUnwatched && !onStdin && spawnElsewhere(file, args, spawnOptions, input)
  if (elsewhere) return elsewhere
  if (isBatch) return spawn(process.env.ComSpec || 'cmd.exe', batchCommand(file, args), spawnOptions)
  return spawn(file, [...args], spawnOptions)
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

/** Waits for the end of the child and of its output. Stops it when its time is over, or when the signal fires. */
function untilEnd(
  child: Child,
  { timeoutMs, signal }: ChildOptions,
  explain: (error: unknown) => string,
): Promise<Ending> {
  return new Promise(resolve => {
    const timers: NodeJS.Timeout[] = []
    const stopReason = { timedOut: false, aborted: false }

    const runAfter = (ms: number, step: () => void) => {
      const timer = setTimeout(step, ms)
      timers.push(timer)
      return timer
    }
    const finish = (ending: Pick<Ending, 'code' | 'exitSignal' | 'spawnError'>) => {
      timers.forEach(clearTimeout)
      signal?.removeEventListener('abort', abort)
      for (const stream of [child.stdin, child.stdout, child.stderr]) stream?.destroy()
      resolve({ ...stopReason, ...ending })
    }
    const finishWithoutOutput = () => finish({ code: child.exitCode, exitSignal: child.signalCode })

    const stop = (reason: keyof typeof stopReason) => {
      if (stopReason.timedOut || stopReason.aborted) return
      stopReason[reason] = true
      const hasExited = child.exitCode !== null || child.signalCode !== null
      if (hasExited) {
        runAfter(DRAIN_MS, finishWithoutOutput)
        return
      }
      child.once('exit', () => runAfter(DRAIN_MS, finishWithoutOutput))
      child.kill('SIGTERM')
      runAfter(STOP_GRACE_MS, () => {
        child.kill('SIGKILL')
        runAfter(DRAIN_MS, finishWithoutOutput)
      }).unref()
    }
    const abort = () => stop('aborted')

    if (timeoutMs) runAfter(Math.min(timeoutMs, LONGEST_TIMER_MS), () => stop('timedOut'))
    signal?.addEventListener('abort', abort)
    child.once('error', error => finish({ code: null, spawnError: explain(error) }))
    child.once('close', (code, exitSignal) => finish({ code, exitSignal }))
  })
}

/** Why the program couldn't be started. When its working folder is missing, the system says that the program is. */
function explainStartError(file: string, { cwd }: ChildOptions, error: unknown): string {
  const { code, syscall, message } = error as NodeJS.ErrnoException
  if (!syscall?.startsWith('spawn')) return message
  if (code === 'ENOENT' && cwd && !existsSync(cwd)) return `The folder ${tildify(cwd)} doesn’t exist.`
  return `spawn ${file} ${code}`
}
