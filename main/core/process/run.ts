// The one way to run an outside program and wait for it. It never fails: whatever happens comes back as a result,
// and within a few seconds once the run is stopped.

import { randomUUID } from 'node:crypto'
import { recordCli } from '../diagnostics/cli'
import { OS } from '../platform'
import { type ChildOptions, type Ending, execute, type OutputStream, type Readers } from './child'
import { endLeftovers, OWN_MARKS } from './leftovers'
import { readOutput } from './output'
import { windowsJob } from './windows-job'

export interface RunOptions extends ChildOptions {
  /** Lines as they were printed, for code that reads them. */
  onLine?: (stream: OutputStream, text: string) => void
  /** Lines without secrets, for people and logs. */
  onShown?: (stream: OutputStream, text: string) => void
  /** The unfinished last line, each time that it has grown. */
  onPartial?: (stream: OutputStream, text: string) => void
  /** False: the result has no output. For programs that print without end, whose lines are read as they come. */
  keepOutput?: boolean
  /** The diagnostics log gets nothing of the output: it may have secrets of a product, which aren't known as such here. */
  isPrivate?: boolean
  /** Whatever the program has started ends with it, however it ends: servers, watchers, helpers that left it. */
  endsAll?: boolean
}

export interface ChildRunResult extends Ending {
  /** Both as they were printed: whoever shows, logs or sends something of them redacts that. */
  stdout: string
  stderr: string
}

export async function run(
  file: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<ChildRunResult> {
  if (options.signal?.aborted) return { code: null, stdout: '', stderr: '', timedOut: false, aborted: true }
  const startedAt = performance.now()
  const { onLine, onShown, onPartial, keepOutput = true, endsAll } = options
  // A program that nobody follows may be started by another process, which is much quicker.
  const isUnwatched = !onLine && !onShown && !onPartial && !endsAll
  const readerOf = (stream: OutputStream) =>
    readOutput({
      line: onLine && (text => onLine(stream, text)),
      partial: onPartial && (text => onPartial(stream, text)),
      shown: onShown && (text => onShown(stream, text)),
      keep: keepOutput,
    })
  const readers = { stdout: readerOf('stdout'), stderr: readerOf('stderr') }
  const childOptions = { ...options, isUnwatched }
  const ending = endsAll
    ? await executeWithLeftovers(file, args, childOptions, readers)
    : await execute(file, args, childOptions, readers)
  const result = { ...ending, stdout: readers.stdout.end(), stderr: readers.stderr.end() }

  const ms = Math.round(performance.now() - startedAt)
  const outputForLog = options.isPrivate && { stdout: '', stderr: '' }
  recordCli({ file, args, ms, ...result, ...outputForLog })
  return result
}

/**
 * Runs the program, and ends all that it leaves behind. That begins as soon as the program itself has ended: what is left may
 * hold the output open, and the run with it.
 */
async function executeWithLeftovers(
  file: string,
  args: readonly string[],
  options: ChildOptions,
  readers: Readers,
): Promise<Ending> {
  // The mark is a variable in the environment of all that the program starts, and is found there afterwards. Each run has its own:
  // the program may be one that runs others in the same way.
  const mark = `${OWN_MARKS}${randomUUID().replaceAll('-', '')}`
  const startedAt = Date.now()
  let cleaningUp: Promise<void> | undefined
  let endJob: (() => Promise<unknown>) | undefined
  const onStart = (pid: number) => {
    if (OS.family === 'windows') endJob = windowsJob(pid)
  }
  const cleanUp = (pid: number | null) => {
    cleaningUp ??= Promise.resolve(endJob?.()).then(() => endLeftovers({ mark, pid, startedAt }))
    return cleaningUp
  }
  const onExit = (pid: number | null) => {
    void cleanUp(pid)
    options.onExit?.(pid)
  }

  const ending = await execute(file, args, { ...options, mark, onStart, onExit }, readers)
  await cleanUp(null)
  return ending
}
