/** What the checks and the agent print, line by line, and as it was printed once they are done. */
import { ArrowDownToLine, Square } from 'lucide-react'
import { memo, type ReactNode } from 'react'
import type { CheckView, LineLevel, OutputLine } from '../../../../main/stages/checks/records'
import {
  Button,
  Loading,
  type LogLevel,
  LogLine,
  LogLines,
  Terminal,
  TerminalCursor,
  TerminalLine,
  type TermTone,
  useFollowing,
} from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { useFirstNumber, useStageAgent, useStoredLines } from '../../common'
import type { LoadedStage07 } from '../use-stage07'
import styles from './detail.module.css'

const LABEL: Record<LineLevel, LogLevel | undefined> = {
  info: 'INFO',
  warn: 'WARN',
  error: 'ERROR',
  ok: 'OK',
  cmd: undefined,
}
const TONE: Record<LineLevel, TermTone> = {
  info: 'text',
  warn: 'warn',
  error: 'error',
  ok: 'success',
  cmd: 'info',
}

interface LiveLogProps {
  lines: readonly OutputLine[]
  title: string
  live: boolean
  loading?: boolean
  /** Said without lines. */
  empty?: string
  action?: ReactNode
  /** Whether the lines say of what level they are. */
  labels?: boolean
  className?: string
}

function LiveLog({
  lines,
  title,
  live,
  loading = false,
  empty = 'No output yet.',
  action,
  labels = true,
  className,
}: LiveLogProps) {
  const first = useFirstNumber(lines)
  const { following, follow, end } = useFollowing(first + lines.length)
  return (
    <Terminal
      flush
      title={title}
      live={live}
      className={className}
      actions={
        <>
          {action}
          <Button
            variant="ghost"
            size="sm"
            icon={ArrowDownToLine}
            aria-pressed={following}
            title={following ? 'Stop following the output' : 'Follow the output'}
            className={styles.follow}
            onClick={() => follow(!following)}
          >
            auto-scroll {following ? 'on' : 'off'}
          </Button>
        </>
      }
      {...end}
    >
      {lines.length ? (
        <Lines lines={lines} first={first} live={live} labels={labels} />
      ) : (
        <TerminalLine tone="muted">{loading ? 'Loading the output…' : empty}</TerminalLine>
      )}
    </Terminal>
  )
}

interface LinesProps {
  lines: readonly OutputLine[]
  first: number
  live: boolean
  labels: boolean
}

const Lines = memo(function Lines({ lines, first, live, labels }: LinesProps) {
  return (
    <LogLines lines={lines} first={first}>
      {({ t, level, text }, index) => (
        <Line
          key={first + index}
          time={t}
          level={level}
          labels={labels}
          newest={live && index === lines.length - 1}
        >
          {text}
        </Line>
      )}
    </LogLines>
  )
})

interface LineProps {
  time: string
  level: LineLevel
  labels: boolean
  /** More is to come after it. */
  newest: boolean
  children: string
}

const Line = memo(function Line({ time, level, labels, newest, children }: LineProps) {
  return (
    <LogLine
      time={time}
      level={labels ? LABEL[level] : undefined}
      tone={newest && level === 'info' ? 'info' : TONE[level]}
    >
      {children}
      {newest && (
        <>
          {' '}
          <TerminalCursor />
        </>
      )}
    </LogLine>
  )
})

/** Whatever runs now, whichever check is on show. */
export function LiveFoot({ handle }: { handle: LoadedStage07 }) {
  const { live, working } = handle.state
  if (!live) return working && <Loading className={styles.activity}>{working.activity}</Loading>
  return (
    <LiveLog
      key={live.key}
      lines={live.lines}
      title={working ? live.title : live.title.replace(/ · live$/, '')}
      live={working !== null}
      labels={!live.key.startsWith('fix:') && live.key !== 'check:llm_review'}
      className={styles.liveFoot}
      action={
        working?.fix && (
          <StageActionsGuard>
            <Button variant="ghost" size="sm" icon={Square} onClick={handle.stopFix}>
              stop
            </Button>
          </StageActionsGuard>
        )
      }
    />
  )
}

/** “Claude Code” → “claude-code” */
const asProgram = (product: string) => product.toLowerCase().replaceAll(/\s+/g, '-')

export function CheckLog({ handle, check }: { handle: LoadedStage07; check: CheckView }) {
  const { key, name, status, durationMs } = check
  const { product } = useStageAgent()
  const { live } = handle.state
  const here = live?.key === `check:${key}` ? live : null
  const stored = useStoredLines(here ? null : [key, status, durationMs].join(':'), () => handle.checkLog(key))
  const isReview = key === 'llm_review'
  const title = isReview ? asProgram(product) : key
  return (
    <LiveLog
      lines={here?.lines ?? stored.lines}
      title={here ? `${title} · live` : title}
      live={here !== null}
      labels={!isReview}
      loading={stored.loading}
      empty={stored.error ?? (status === 'queued' ? `${name} hasn’t run yet.` : 'No output was recorded.')}
      className={styles.log}
    />
  )
}
