/** What a step has printed: its end, which comes with the stage’s view, or all of it once somebody asks. */
import { memo, type ReactNode, useState } from 'react'
import type { Result } from '../../../../main/core/result'
import type { StepLine } from '../../../../main/deploy/records'
import { useApi } from '../../../ui/data'
import {
  Button,
  Loading,
  LogLines,
  Terminal,
  TerminalLine,
  type TermTone,
  useStickToEnd,
} from '../../../ui/kit'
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
  /** The step's name. */
  label: string
  /** The end of the log, as far as the view brings it. */
  lines?: readonly StepLine[]
  /** Reads the whole log. */
  load: () => Promise<Result<readonly StepLine[]>>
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
  load,
  stamp,
  children,
}: StepLogProps) {
  const [asked, setAsked] = useState(false)
  const isWanted = whole || asked
  const {
    data: lines,
    loading,
    error,
    reload,
  } = useApi('stage.stepLog', isWanted && load, [label], {
    asOf: stamp,
    everyMs: known => (live && known ? AGAIN_MS : null),
    keep: false,
  })
  const shown = lines ?? end
  return (
    <>
      {shown.length > 0 ? (
        <LogBox lines={shown} label={`${label} log`} scrolls={lines !== null} />
      ) : (
        <div className={styles.empty}>
          {loading ? (
            <Loading>Loading the log…</Loading>
          ) : error ? (
            'Couldn’t load the log.'
          ) : live ? (
            'Starting…'
          ) : (
            none
          )}
        </div>
      )}
      <div className={styles.links}>
        {!lines && (shown.length > 0 || error) && (
          <Button variant="link" disabled={loading} onClick={isWanted ? reload : () => setAsked(true)}>
            {loading ? 'Loading…' : error ? 'Try again' : 'Show the whole log'}
          </Button>
        )}
        {children}
      </div>
    </>
  )
}

interface LogBoxProps {
  lines: readonly StepLine[]
  label: string
  /** The log may be long, and has a height of its own. */
  scrolls: boolean
}

const LogBox = memo(function LogBox({ lines, label, scrolls }: LogBoxProps) {
  return (
    <Terminal label={label} className={scrolls ? styles.long : undefined} {...useStickToEnd(lines.length)}>
      <LogLines lines={lines}>
        {({ level, text }, index) => (
          <TerminalLine key={index} tone={TONE[level]}>
            {text || ' '}
          </TerminalLine>
        )}
      </LogLines>
    </Terminal>
  )
})
