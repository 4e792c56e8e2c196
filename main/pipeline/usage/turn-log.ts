import { formatPartCost, plural } from '../../../common/amounts'
import { pad2 } from '../../../common/texts'
import { shortened } from '../../core/process'

// Tells on the console how a turn of an agent goes, also when nothing is heard of it for long.

/** The share of its time limit after which a turn is said to be near it. */
const NEAR = 0.8
const LONGEST_TEXT = 220

interface TurnLogOptions {
  purpose: string
  runId?: string | null
  /** As people are shown it. */
  agent: string
  timeoutMs?: number | null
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
  /** Something that the turn shows. */
  block(block: ShownBlock): void
  /** A sign of life. */
  event(): void
  end(end: TurnEnd): void
}

/** How long a turn may be silent before the log says so. */
const QUIET_MS = 60_000

const SILENT: TurnLog = { block() {}, event() {}, end() {} }

export function turnLog({ purpose, runId, agent, timeoutMs, out }: TurnLogOptions): TurnLog {
  if (!out && process.env.PLOVIN_AGENT_LOG === '0') return SILENT
  const write = (...parts: string[]) => {
    const head = `[plovin] agent ${purpose}${runId ? ` ${runId}` : ''}`
    ;(out ?? console.log)([head, ...parts].join(' · '))
  }
  const started = Date.now()
  let heard = started
  let tools = 0
  let replies = 0
  let ended = false
  let warned = false
  const passed = () => `+${clock(Date.now() - started)}`
  const counts = () => `${plural(tools, 'tool call')}, ${plural(replies, 'reply', 'replies')}`

  const beat = setInterval(() => {
    const running = Date.now() - started
    if (!warned && timeoutMs && running >= timeoutMs * NEAR) {
      warned = true
      const left = clock(Math.max(0, timeoutMs - running))
      write(passed(), `near the timeout: ${left} left (${counts()})`)
    }
    const quiet = Date.now() - heard
    if (quiet >= QUIET_MS) write(passed(), `waiting on the model, quiet for ${clock(quiet)} (${counts()})`)
  }, QUIET_MS).unref()

  write(agent, `started${timeoutMs ? ` (times out at ${clock(timeoutMs)})` : ''}`)
  return {
    block(block) {
      heard = Date.now()
      if (block.kind === 'tool') {
        write(passed(), `#${++tools} ${oneLine(block.summary)}`)
      } else if (block.text.trim()) {
        replies++
        write(passed(), `says: ${oneLine(block.text)}`)
      }
    },
    event() {
      heard = Date.now()
    },
    end({ ok, error, costUsd, model, aborted }) {
      if (ended) return
      ended = true
      clearInterval(beat)
      const how = aborted ? 'canceled' : ok ? 'ok' : `failed: ${oneLine(error || 'it stopped')}`
      const cost = formatPartCost(costUsd)
      write(
        `done in ${clock(Date.now() - started)}`,
        how,
        counts(),
        ...(cost ? [cost] : []),
        ...(model ? [model] : []),
      )
    },
  }
}

function oneLine(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return shortened(line, LONGEST_TEXT)
}

/** "1h02m05s", or "2m05s" under an hour. */
function clock(ms: number): string {
  const seconds = Math.round(ms / 1000)
  const h = Math.floor(seconds / 3600)
  const m = Math.floor(seconds / 60) % 60
  const s = seconds % 60
  return h ? `${h}h${pad2(m)}m${pad2(s)}s` : `${m}m${pad2(s)}s`
}
