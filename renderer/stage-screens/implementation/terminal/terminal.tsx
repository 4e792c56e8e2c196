/** The agent’s output on the work on show, what was said about it, and under it the way to write to the agent. */
import { Maximize2, MessageSquare, Minimize2 } from 'lucide-react'
import { memo, type ReactNode, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { TrackerLine } from '../../../../main/stages/build/phases/records'
import {
  Button,
  Terminal as Kit,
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
  /** Follows the lines. */
  after?: ReactNode
  /** While the agent works it is there only for whoever wants to write. */
  footer?: ReactNode
  /** The footer holds something that isn’t sent yet. */
  unsent?: boolean
  /** A change has brought something new to the end. */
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
  const first = useFirstNumber(lines)
  const end = useStickToEnd(`${first + lines.length}:${scrollKey}`)
  const [writing, setWriting] = useState({ live, open: unsent })
  // Nobody’s words go out of sight because the agent begins to work.
  if (writing.live !== live) setWriting({ live, open: live && unsent })

  const frame = useRef<HTMLElement>(null)
  function toggleWriting() {
    flushSync(() => setWriting({ live, open: !writing.open }))
    frame.current?.querySelector('textarea')?.focus()
  }

  const zoom = maximized ? 'Restore the terminal' : 'Maximize the terminal'
  return (
    <Kit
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
              aria-label={zoom}
              title={zoom}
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
      {...end}
    >
      {lines.length ? (
        <Lines lines={lines} first={first} live={live} />
      ) : (
        <Nothing live={live} loading={loading} error={error} />
      )}
      {after}
    </Kit>
  )
}

interface LinesProps {
  lines: readonly TrackerLine[]
  first: number
  live: boolean
}

const Lines = memo(function Lines({ lines, first, live }: LinesProps) {
  const atWork = live ? lines.findLastIndex(({ kind }) => kind === 'tool') : -1
  return lines.map((line, index) => (
    <Line
      // biome-ignore lint/suspicious/noArrayIndexKey: with the first one’s number, a line keeps its own
      key={first + index}
      text={line.text}
      tone={index === atWork ? 'info' : toneOf(line)}
      cursor={index === atWork && index === lines.length - 1}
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

function Nothing({ live, loading, error }: Pick<TerminalProps, 'live' | 'loading' | 'error'>) {
  const { product } = useStageAgent()
  return (
    <TerminalLine tone="muted" className={loading ? styles.pulse : undefined}>
      {loading
        ? 'Loading the output…'
        : (error ?? (live ? `Waiting for ${product}…` : 'No output for this task yet.'))}
    </TerminalLine>
  )
}
