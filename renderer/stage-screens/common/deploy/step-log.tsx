/** What a step has printed: its end, which comes with the stage’s view, or all of it once somebody asks. */
import { memo, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import type { StepLine } from '../../../../main/stages/test-deploy/records'
import { usePolling } from '../../../ui/data'
import { Button, Loading, Terminal, TerminalLine, type TermTone, useStickToEnd } from '../../../ui/kit'
import styles from './steps.module.css'

const TONE: Record<StepLine['level'], TermTone> = {
  info: 'text',
  cmd: 'text',
  ok: 'success',
  warn: 'warn',
  retry: 'warn',
  error: 'error',
  dim: 'muted',
}
/** A long log is costly to send: while it grows, this often will do. */
const AGAIN_MS = 3000

export interface StepLogProps {
  /** Of the step. */
  label: string
  /** Its end, as far as the view brings it. */
  lines?: readonly StepLine[]
  /** All of it; null when it can’t be had. */
  load: () => Promise<readonly StepLine[] | null>
  /** Another one means that there is more to read. */
  stamp: string
  /** All of it from the start: the view brings no lines of this step. */
  whole: boolean
  /** More is to come. */
  live: boolean
  /** Said of a step that has printed nothing. */
  none?: string
  /** Links beside the one to the whole log. */
  children?: ReactNode
}

export function StepLog({
  label,
  lines: end = [],
  whole,
  live,
  none = 'No output was recorded for this step.',
  children,
  ...log
}: StepLogProps) {
  const { lines, state, read } = useWholeLog({ ...log, whole, live })
  const shown = lines ?? end
  return (
    <>
      {shown.length > 0 ? (
        <LogBox lines={shown} label={`${label} log`} scrolls={lines !== null} />
      ) : (
        <div className={styles.empty}>
          {state === 'loading' ? (
            <Loading>Loading the log…</Loading>
          ) : (
            emptyText(state, live ? 'Starting…' : none)
          )}
        </div>
      )}
      <div className={styles.links}>
        {!lines && (shown.length > 0 || state === 'failed') && (
          <Button variant="link" disabled={state === 'loading'} onClick={read}>
            {state === 'loading' ? 'Loading…' : state === 'failed' ? 'Try again' : 'Show the whole log'}
          </Button>
        )}
        {children}
      </div>
    </>
  )
}

const emptyText = (state: WholeLog['state'], none: string): string =>
  state === 'failed' ? 'Couldn’t load the log.' : none

interface WholeLog {
  /** Null until it has been read. */
  lines: readonly StepLine[] | null
  state: 'idle' | 'loading' | 'failed'
  read: () => void
}

function useWholeLog({
  load,
  stamp,
  whole,
  live,
}: Pick<StepLogProps, 'load' | 'stamp' | 'whole' | 'live'>): WholeLog {
  const [lines, setLines] = useState<readonly StepLine[] | null>(null)
  const [state, setState] = useState<WholeLog['state']>(whole ? 'loading' : 'idle')
  const current = useRef(0)
  const read = async () => {
    const own = ++current.current
    setState('loading')
    const loaded = await load()
    if (own !== current.current) return
    setState(loaded ? 'idle' : 'failed')
    if (loaded) setLines(loaded)
  }
  const readAnew = useEffectEvent(() => {
    if (whole || lines) void read()
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt, or its end, has printed more
  useEffect(() => readAnew(), [stamp])
  usePolling(read, live && lines !== null, AGAIN_MS)
  return { lines, state, read }
}

interface LogBoxProps {
  lines: readonly StepLine[]
  label: string
  /** It may be long, and has a height of its own. */
  scrolls: boolean
}

const LogBox = memo(function LogBox({ lines, label, scrolls }: LogBoxProps) {
  return (
    <Terminal label={label} className={scrolls ? styles.long : undefined} {...useStickToEnd(lines.length)}>
      {lines.map(({ level, text }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place
        <TerminalLine key={index} tone={TONE[level]}>
          {text || ' '}
        </TerminalLine>
      ))}
    </Terminal>
  )
})
