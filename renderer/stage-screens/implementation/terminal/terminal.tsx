/** The agent’s output on a task or a fix. The conversation about it follows, and below is the field to write to the agent. */
import { Maximize2, MessageSquare, Minimize2 } from 'lucide-react'
import { memo, type ReactNode, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { TrackerLine } from '../../../../main/stages/build/phases/records'
import {
  Button,
  Terminal as KitTerminal,
  TerminalCursor,
  TerminalLine,
  type TermTone,
  useStickToEnd,
} from '../../../ui/kit'
import { useFirstNumber, useStageAgent } from '../../common'
import { toneOf } from './lines'
import styles from './terminal.module.css'

interface TerminalProps {
  lines: readonly TrackerLine[]
  title: string
  meta: string | null
  live: boolean
  loading?: boolean
  /** Why the lines couldn’t be had. */
  error?: string | null
  /** Shown below the last line. */
  after?: ReactNode
  /** The form to write to the agent. While the agent works, it opens only on request. */
  footer?: ReactNode
  /** The footer holds words that aren’t sent yet. */
  unsent?: boolean
  /** Has to change whenever something other than a line is added at the end: then the end is scrolled to. */
  scrollKey?: string
  maximized?: boolean
  onToggleMaximize?: () => void
}

export function Terminal({
  lines,
  title,
  meta,
  live,
  loading = false,
  error = null,
  after,
  footer,
  unsent = false,
  scrollKey,
  maximized = false,
  onToggleMaximize,
}: TerminalProps) {
  const firstNumber = useFirstNumber(lines)
  const stickToEnd = useStickToEnd(`${firstNumber + lines.length}:${scrollKey}`)
  const [writing, setWriting] = useState({ live, open: unsent })
  // The form closes when the agent begins to work, but not over words that aren’t sent yet.
  if (writing.live !== live) setWriting({ live, open: live && unsent })

  const frame = useRef<HTMLElement>(null)
  function toggleWriting() {
    flushSync(() => setWriting({ live, open: !writing.open }))
    frame.current?.querySelector('textarea')?.focus()
  }

  const zoomLabel = maximized ? 'Restore the terminal' : 'Maximize the terminal'
  return (
    <KitTerminal
      ref={frame}
      flush
      dot
      title={title}
      meta={meta}
      live={live}
      actions={
        <>
          {live && footer && (
            <Button
              variant="ghost"
              size="sm"
              icon={MessageSquare}
              title="Write to the agent while it works"
              aria-pressed={writing.open}
              className={styles.action}
              onClick={toggleWriting}
            >
              Message the agent
            </Button>
          )}
          {onToggleMaximize && (!live || maximized) && (
            <Button
              variant="ghost"
              size="sm"
              icon={maximized ? Minimize2 : Maximize2}
              aria-label={zoomLabel}
              title={zoomLabel}
              aria-pressed={maximized}
              className={styles.action}
              onClick={onToggleMaximize}
            />
          )}
        </>
      }
      footer={(!live || writing.open) && footer}
      className={styles.terminal}
      bodyClassName={live ? undefined : styles.atEnd}
      {...stickToEnd}
    >
      {lines.length ? (
        <Lines lines={lines} firstNumber={firstNumber} live={live} />
      ) : (
        <NoLines live={live} loading={loading} error={error} />
      )}
      {after}
    </KitTerminal>
  )
}

interface LinesProps {
  lines: readonly TrackerLine[]
  /** How many lines were dropped before the first one, since only the latest are kept. */
  firstNumber: number
  live: boolean
}

const Lines = memo(function Lines({ lines, firstNumber, live }: LinesProps) {
  const runningIndex = live ? lines.findLastIndex(({ kind }) => kind === 'tool') : -1
  return lines.map((line, index) => (
    <Line
      // biome-ignore lint/suspicious/noArrayIndexKey: counted from the first line ever written, a line keeps its key
      key={firstNumber + index}
      text={line.text}
      tone={index === runningIndex ? 'info' : toneOf(line)}
      cursor={index === runningIndex && index === lines.length - 1}
    />
  ))
})

interface LineProps {
  text: string
  tone: TermTone
  cursor: boolean
}

const Line = memo(function Line({ text, tone, cursor }: LineProps) {
  return (
    <TerminalLine tone={tone}>
      {text}
      {cursor && (
        <>
          {' '}
          <TerminalCursor />
        </>
      )}
    </TerminalLine>
  )
})

function NoLines({ live, loading, error }: Pick<TerminalProps, 'live' | 'loading' | 'error'>) {
  const { product } = useStageAgent()

  function message() {
    if (loading) return 'Loading the output…'
    if (error !== null && error !== undefined) return error
    return live ? `Waiting for ${product}…` : 'No output for this task yet.'
  }

  return (
    <TerminalLine tone="muted" className={loading ? styles.pulse : undefined}>
      {message()}
    </TerminalLine>
  )
}
