// Writes on the console how an agent's turn goes: each tool that it uses, how long it has been silent, and how it has ended.

import { formatPartCost, plural } from '../../../common/amounts'
import { pad2 } from '../../../common/texts'
import { shortened } from '../../core/process'

/** The share of its time limit after which the log warns that the turn is about to time out. */
const NEAR_TIMEOUT = 0.8
/** In characters. */
const LONGEST_TEXT = 220

interface TurnLogOptions {
  purpose: string
  runId?: string | null
  /** The agent's name for people. */
  agent: string
  timeoutMs?: number | null
  /** Takes the lines in place of the console. */
  out?: (line: string) => void
}

type ShownBlock = { kind: 'text'; text: string } | { kind: 'tool'; summary: string }

interface TurnEnd {
  ok: boolean
  error: string | null
  costUsd: number
  model: string | null
  aborted: boolean
}

export interface TurnLog {
  /** The agent says something, or uses a tool. */
  block(block: ShownBlock): void
  /** The agent gives any other sign of life. */
  event(): void
  end(end: TurnEnd): void
}

/** How long a turn may be silent before the log says so, and how often that is looked at. */
const QUIET_MS = 60_000

const SILENT: TurnLog = { block() {}, event() {}, end() {} }

export function turnLog({ purpose, runId, agent, timeoutMs, out }: TurnLogOptions): TurnLog {
  if (!out && process.env.PLOVIN_AGENT_LOG === '0') return SILENT
  const head = ['[plovin] agent', purpose, ...(runId ? [runId] : [])].join(' ')
  const write = (...parts: string[]) => {
    const text = [head, ...parts].join(' · ')
    if (out) out(text)
    else console.log(text)
  }

  const startedAt = Date.now()
  let lastSignAt = startedAt
  let toolCount = 0
  let replyCount = 0
  let hasEnded = false
  let hasWarned = false
  const passed = () => `+${clock(Date.now() - startedAt)}`
  const counts = () => `${plural(toolCount, 'tool call')}, ${plural(replyCount, 'reply', 'replies')}`

  const timer = setInterval(() => {
    const runningMs = Date.now() - startedAt
    if (!hasWarned && timeoutMs && runningMs >= timeoutMs * NEAR_TIMEOUT) {
      hasWarned = true
      const remaining = clock(Math.max(0, timeoutMs - runningMs))
      write(passed(), `near the timeout: ${remaining} left (${counts()})`)
    }
    const quietMs = Date.now() - lastSignAt
    if (quietMs >= QUIET_MS) {
      write(passed(), `waiting on the model, quiet for ${clock(quietMs)} (${counts()})`)
    }
  }, QUIET_MS).unref()

  const limit = timeoutMs ? ` (times out at ${clock(timeoutMs)})` : ''
  write(agent, `started${limit}`)
  return {
    block(block) {
      lastSignAt = Date.now()
      if (block.kind === 'tool') {
        toolCount++
        write(passed(), `#${toolCount} ${oneLine(block.summary)}`)
      } else if (block.text.trim()) {
        replyCount++
        write(passed(), `says: ${oneLine(block.text)}`)
      }
    },
    event() {
      lastSignAt = Date.now()
    },
    end(end) {
      if (hasEnded) return
      hasEnded = true
      clearInterval(timer)
      const { costUsd, model } = end
      const cost = formatPartCost(costUsd)
      write(
        `done in ${clock(Date.now() - startedAt)}`,
        outcomeOf(end),
        counts(),
        ...(cost ? [cost] : []),
        ...(model ? [model] : []),
      )
    },
  }
}

function outcomeOf({ ok, error, aborted }: TurnEnd): string {
  if (aborted) return 'canceled'
  return ok ? 'ok' : `failed: ${oneLine(error || 'it stopped')}`
}

function oneLine(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return shortened(line, LONGEST_TEXT)
}

/** "1h02m05s", or "2m05s" under an hour. */
function clock(ms: number): string {
  const totalSeconds = Math.round(ms / 1000)
  const hours = Math.floor(totalSeconds / 3600)
  const minutes = Math.floor(totalSeconds / 60) % 60
  const seconds = pad2(totalSeconds % 60)
  return hours ? `${hours}h${pad2(minutes)}m${seconds}s` : `${minutes}m${seconds}s`
}
