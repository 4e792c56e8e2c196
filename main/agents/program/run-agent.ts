// Runs the program of a coding agent for one turn and hands on the events that it prints. However the turn ends, no process that it
// has started goes on afterwards.

import { type Fields, objectIn } from '../../../common/json'
import type { Env } from '../../core/platform'
import { type ChildRunResult, type OutputStream, type RunOptions, redact, run } from '../../core/process'
import { MARKS_AGENT } from '../../git'

/** How long a program may take to end after the last event of its turn. */
export const LINGER_MS = 30_000

/** An event that Claude Code prints from time to time only to show that it is still there. */
const SIGN_OF_LIFE = 'keep_alive'

/** In characters. Parsing a longer line would hold up everything else, and no event is so long. */
const LONGEST_EVENT = 2 ** 25

const LINES_KEPT = 40
const LONGEST_LINE = 1000

/** Fields that the program decides by. Nothing in them is hidden, since they have to arrive unchanged. */
const IDENTIFYING_FIELDS = /^(?:type|subtype|name|role|status|cwd|\w*path|\w*id)$/i

/** People watch what agents do, so secrets are hidden in every other text. */
const withoutSecrets = (field: string, value: unknown) =>
  typeof value === 'string' && !IDENTIFYING_FIELDS.test(field) ? redact(value) : value

interface AgentProgram extends Pick<RunOptions, 'cwd' | 'input' | 'onStdin' | 'timeoutMs' | 'signal'> {
  env: Env
  /** After the last event of a turn call `finished`: a program that still doesn't end is ended, after the given time. */
  onEvent(event: Fields, finished: (afterMs?: number) => void): void
  onErrorLine?(line: string): void
}

export interface EndedAgent extends Omit<ChildRunResult, 'stdout' | 'stderr'> {
  /** The first lines of the output that are no events, with those of the error output in front. */
  otherOutput: string
}

/** Rejects only with what a listener has thrown, once the program has ended. */
export async function runAgent(
  file: string,
  args: readonly string[],
  { env, signal, onEvent, onErrorLine, ...options }: AgentProgram,
): Promise<EndedAgent> {
  const otherLines: Record<OutputStream, string[]> = { stderr: [], stdout: [] }
  const stop = new AbortController()
  let thrown: { error: unknown } | null = null
  let wasLingering = false
  let lingerTimer: NodeJS.Timeout | undefined

  const finished = (afterMs = LINGER_MS) => {
    clearTimeout(lingerTimer)
    lingerTimer = setTimeout(() => {
      wasLingering = true
      stop.abort()
    }, afterMs).unref()
  }

  const take = (stream: OutputStream, line: string) => {
    const event = stream === 'stdout' && line.length <= LONGEST_EVENT ? objectIn(line, withoutSecrets) : null
    if (event) {
      if (event.type === SIGN_OF_LIFE) return
      clearTimeout(lingerTimer)
      onEvent(event, finished)
      return
    }
    if (line.trim() && otherLines[stream].length < LINES_KEPT) {
      otherLines[stream].push(redact(line).slice(0, LONGEST_LINE))
    }
    if (stream === 'stderr') onErrorLine?.(redact(line))
  }

  const result = await run(file, args, {
    ...options,
    // Git notes by these who commits, so that the agent's commits can be told from those of people.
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
  clearTimeout(lingerTimer)

  // The functions above may have set `thrown` and `wasLingering`. The compiler doesn't see that, hence the casts.
  const failure = thrown as { error: unknown } | null
  if (failure) throw failure.error
  const { stdout, stderr, ...ended } = result
  return {
    ...ended,
    // Its turn was complete when it was ended, so it counts as a program that has ended well by itself.
    ...((wasLingering as boolean) && { code: 0, exitSignal: null }),
    aborted: ended.aborted && signal?.aborted === true,
    otherOutput: [...otherLines.stderr, ...otherLines.stdout].join('\n'),
  }
}
