/** The output of the checks and of the agent that fixes their findings, while it is printed and afterwards. */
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

/**
 * Being a Record, it has to name every level, so a new one doesn’t compile until it is given a
 * label here. A command has none on purpose: undefined leaves the label out.
 */
const LABEL: Record<LineLevel, LogLevel | undefined> = {
  info: 'INFO',
  warn: 'WARN',
  error: 'ERROR',
  ok: 'OK',
  cmd: undefined,
}
/**
 * The tone by level alone. Line overrides it in one case, for the newest line of a live output.
 */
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
  /**
   * More lines may follow: the last one then carries the cursor.
   */
  live: boolean
  /**
   * Matters only as long as there are no lines; it replaces the empty text.
   */
  loading?: boolean
  /** What it says without any lines. */
  empty?: string
  action?: ReactNode
  /** Each line begins with its level, as "WARN". */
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
  const firstNumber = useFirstNumber(lines)
  // The number that the next line would get, for example 151 when the first is 101 and there are
  // 50 lines. Unlike the bare length, it still grows when old lines are dropped from the front
  // while new ones arrive, provided the first number moves up with them.
  const { following, follow, end } = useFollowing(firstNumber + lines.length)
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
        <Lines lines={lines} firstNumber={firstNumber} live={live} labels={labels} />
      ) : (
        <TerminalLine tone="muted">{loading ? 'Loading the output…' : empty}</TerminalLine>
      )}
    </Terminal>
  )
}

interface LinesProps {
  lines: readonly OutputLine[]
  firstNumber: number
  live: boolean
  labels: boolean
}

/**
 * memo keeps a click on auto-scroll, which redraws LiveLog, from walking through all lines again.
 * In return, new output has to come as a new array.
 */
const Lines = memo(function Lines({ lines, firstNumber, live, labels }: LinesProps) {
  // Keys are made from the line number, not the index: with a first number of 101 the lines get
  // 101, 102 and so on. A line thus keeps its key when others disappear above it and the first
  // number rises.
  return (
    <LogLines lines={lines} first={firstNumber}>
      {({ t, level, text }, index) => (
        <Line
          key={firstNumber + index}
          time={t}
          level={level}
          labels={labels}
          isNewest={live && index === lines.length - 1}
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
  /** The last line of an output that goes on: it has the cursor. */
  isNewest: boolean
  children: string
}

/**
 * All props are plain values, so when a line is added only two are drawn: the new one, and the one
 * before it, which loses the cursor.
 */
const Line = memo(function Line({ time, level, labels, isNewest, children }: LineProps) {
  // An ordinary info line stands out while it is the newest; warnings, errors and the rest keep
  // their own tone.
  return (
    <LogLine
      time={time}
      level={labels ? LABEL[level] : undefined}
      tone={isNewest && level === 'info' ? 'info' : TONE[level]}
    >
      {children}
      {isNewest && (
        <>
          {' '}
          <TerminalCursor />
        </>
      )}
    </LogLine>
  )
})

/** The output of whatever runs now, below the findings, also when it belongs to another check. */
export function LiveFoot({ handle }: { handle: LoadedStage07 }) {
  const { live, working } = handle.state
  // Work that has no output yet shows just its activity. With neither output nor work, this gives
  // null and nothing is drawn.
  if (!live) return working && <Loading className={styles.activity}>{working.activity}</Loading>
  // The output stays after the work has ended, so its title loses the suffix then: “Lint · live”
  // becomes “Lint”. The key makes React build a new log when another output takes over, so that
  // the auto-scroll setting of the last one isn’t carried along.
  return (
    <LiveLog
      key={live.key}
      lines={live.lines}
      title={working ? live.title : live.title.replace(/ · live$/, '')}
      live={working !== null}
      // The output of agents is shown without levels: that of a fix, and that of the LLM review.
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
const programName = (product: string) => product.toLowerCase().replaceAll(/\s+/g, '-')

/** The “Log” tab: what the selected check has printed. */
export function CheckLog({ handle, check }: { handle: LoadedStage07; check: CheckView }) {
  const { key, name, status, durationMs } = check
  const { product } = useStageAgent()
  const { live } = handle.state
  // The live output may belong to another check or to a fix. Only the exact key counts, such as
  // “check:llm_review” for the review; one that starts with “fix:” never matches.
  const liveOutput = live?.key === `check:${key}` ? live : null
  // Null while live output is shown, as the stored lines aren’t used then. Otherwise the status
  // and duration are part of the key, as in “lint:passed:1200”, so that it changes when a run ends
  // and the lines of the earlier run aren’t kept.
  const stored = useStoredLines(liveOutput ? null : [key, status, durationMs].join(':'), () =>
    handle.checkLog(key),
  )
  // The review is printed by an agent: its log is titled after the program and goes without
  // levels, as in LiveFoot.
  const isReview = key === 'llm_review'
  const title = isReview ? programName(product) : key
  // Live output wins even when it has no lines yet, because only null falls back to the stored
  // ones. For an empty log, an error in loading is told before anything else.
  return (
    <LiveLog
      lines={liveOutput?.lines ?? stored.lines}
      title={liveOutput ? `${title} · live` : title}
      live={liveOutput !== null}
      labels={!isReview}
      loading={stored.loading}
      empty={stored.error ?? (status === 'queued' ? `${name} hasn’t run yet.` : 'No output was recorded.')}
      className={styles.log}
    />
  )
}
