/** What a step has printed. The end of it comes with the stage’s view, and the whole log is loaded once somebody asks for it. */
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
/** How often a growing log is loaded again: sending a long one takes the computer some work. */
const RELOAD_MS = 3000

export interface StepLogProps {
  /** The step's name. */
  label: string
  /** The end of the log, as the stage's view has it. */
  lines?: readonly StepLine[]
  /** Reads the whole log. */
  load: () => Promise<Result<readonly StepLine[]>>
  /** Changes whenever there may be more to read: then the whole log is loaded again. */
  stamp: string
  /** Loads the whole log without being asked, for a step of which the view has no lines. */
  whole: boolean
  /** The step still runs. */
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
  const [hasAskedForAll, setAskedForAll] = useState(false)
  const isWanted = whole || hasAskedForAll
  const {
    data: lines,
    loading,
    error,
    reload,
  } = useApi('stage.stepLog', isWanted && load, [label], {
    asOf: stamp,
    everyMs: loadedLines => (live && loadedLines ? RELOAD_MS : null),
    keep: false,
  })
  const shownLines = lines ?? end

  function emptyText(): ReactNode {
    if (loading) return <Loading>Loading the log…</Loading>
    if (error) return 'Couldn’t load the log.'
    return live ? 'Starting…' : none
  }
  function wholeLogLabel() {
    if (loading) return 'Loading…'
    return error ? 'Try again' : 'Show the whole log'
  }

  return (
    <>
      {shownLines.length > 0 ? (
        <LogBox lines={shownLines} label={`${label} log`} scrolls={lines !== null} />
      ) : (
        <div className={styles.empty}>{emptyText()}</div>
      )}
      <div className={styles.links}>
        {!lines && (shownLines.length > 0 || error) && (
          <Button variant="link" disabled={loading} onClick={isWanted ? reload : () => setAskedForAll(true)}>
            {wholeLogLabel()}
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
  /** The log may be long: it gets a fixed height and scrolls within it. */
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
