// Runs the program of a coding agent for one turn: hands on the events that it prints, and sees to it that nothing of it
// goes on afterwards, however it ended.

import { type Fields, objectIn } from '../../../common/json'
import type { Env } from '../../core/platform'
import { type ChildRunResult, type OutputStream, type RunOptions, redact, run } from '../../core/process'
import { MARKS_AGENT } from '../../git'

/** From the last event to the end of the program. */
export const LINGER_MS = 30_000

/** With this Claude Code says from time to time that it is still there. Nothing happens then. */
const SIGN_OF_LIFE = 'keep_alive'

/** A longer line is no event but a flood, and reading it would hold up everything else. */
const LONGEST_EVENT = 2 ** 25

const LINES_KEPT = 40
const LONGEST_LINE = 1000

/** Fields by which code tells events apart and finds things again. */
const NAMES = /^(?:type|subtype|name|role|status|cwd|\w*path|\w*id)$/i

/** People follow what agents do. */
const withoutSecrets = (field: string, value: unknown) =>
  typeof value === 'string' && !NAMES.test(field) ? redact(value) : value

interface AgentProgram extends Pick<RunOptions, 'cwd' | 'input' | 'onStdin' | 'timeoutMs' | 'signal'> {
  env: Env
  /** After the last event of a turn call `finished`: a program that still doesn't end is ended, after the given time. */
  onEvent(event: Fields, finished: (afterMs?: number) => void): void
  onErrorLine?(line: string): void
}

export interface EndedAgent extends Omit<ChildRunResult, 'stdout' | 'stderr'> {
  /** How the output begins that isn't events, errors first. */
  said: string
}

/** Rejects only with what a listener has thrown, once the program has ended. */
export async function runAgent(
  file: string,
  args: readonly string[],
  { env, signal, onEvent, onErrorLine, ...options }: AgentProgram,
): Promise<EndedAgent> {
  const said: Record<OutputStream, string[]> = { stderr: [], stdout: [] }
  const stop = new AbortController()
  let thrown: { error: unknown } | null = null
  let lingers = false
  let lingering: NodeJS.Timeout | undefined
  const finished = (afterMs = LINGER_MS) => {
    clearTimeout(lingering)
    lingering = setTimeout(() => {
      lingers = true
      stop.abort()
    }, afterMs).unref()
  }

  const take = (stream: OutputStream, line: string) => {
    const event = stream === 'stdout' && line.length <= LONGEST_EVENT ? objectIn(line, withoutSecrets) : null
    if (event) {
      if (event.type === SIGN_OF_LIFE) return
      clearTimeout(lingering)
      onEvent(event, finished)
      return
    }
    if (line.trim() && said[stream].length < LINES_KEPT) {
      said[stream].push(redact(line).slice(0, LONGEST_LINE))
    }
    if (stream === 'stderr') onErrorLine?.(redact(line))
  }

  const result = await run(file, args, {
    ...options,
    env: { ...env, ...MARKS_AGENT },
    endsAll: true,
    signal: signal ? AbortSignal.any([signal, stop.signal]) : stop.signal,
    keepOutput: false,
    windowsHide: true,
    onLine(stream, line) {
      if (thrown) return
      try {
        take(stream, line)
      } catch (error) {
        thrown = { error }
        stop.abort()
      }
    },
  })
  clearTimeout(lingering)
  const failure = thrown as { error: unknown } | null
  if (failure) throw failure.error
  const { stdout, stderr, ...ended } = result
  return {
    ...ended,
    ...((lingers as boolean) && { code: 0, exitSignal: null }),
    aborted: ended.aborted && signal?.aborted === true,
    said: [...said.stderr, ...said.stdout].join('\n'),
  }
}
