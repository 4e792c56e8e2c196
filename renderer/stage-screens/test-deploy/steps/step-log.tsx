/** What a step has printed: its end, which comes with the stage’s view, or all of it once somebody asks. */
import { memo, type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import type { DeployStepView, StepLine } from '../../../../main/stages/test-deploy/records'
import { usePolling } from '../../../ui/data'
import { Button, Loading, Terminal, TerminalLine, type TermTone, useStickToEnd } from '../../../ui/kit'
import type { LoadedStage08 } from '../use-stage08'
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
  s: LoadedStage08
  step: DeployStepView
  /** All of it from the start: the view brings no lines of this step. */
  whole: boolean
  /** More is to come. */
  live: boolean
  /** Links beside the one to the whole log. */
  children?: ReactNode
}

export function StepLog({ s, step, whole, live, children }: StepLogProps) {
  const [wanted, setWanted] = useState(whole)
  const { lines, loading } = useWholeLog(s, step, wanted, live)
  const shown = lines ?? step.lines
  return (
    <>
      {shown.length > 0 ? (
        <LogBox lines={shown} label={`${step.label} log`} scrolls={lines !== null} />
      ) : (
        <div className={styles.empty}>
          {loading ? (
            <Loading>Loading the log…</Loading>
          ) : live ? (
            'Starting…'
          ) : (
            'No output was recorded for this step.'
          )}
        </div>
      )}
      <div className={styles.links}>
        {!lines && shown.length > 0 && (
          <Button variant="link" disabled={loading} onClick={() => setWanted(true)}>
            {loading ? 'Loading…' : 'Show the whole log'}
          </Button>
        )}
        {children}
      </div>
    </>
  )
}

function useWholeLog(
  s: LoadedStage08,
  { key, status, startedAt }: DeployStepView,
  wanted: boolean,
  live: boolean,
) {
  const [lines, setLines] = useState<readonly StepLine[] | null>(null)
  const [loading, setLoading] = useState(wanted)
  const load = useEffectEvent(async (isCurrent: () => boolean = () => true) => {
    if (!wanted) return
    setLoading(true)
    const loaded = await s.stepLog(key)
    if (!isCurrent()) return
    setLoading(false)
    if (loaded) setLines(loaded)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt, or its end, has printed more
  useEffect(() => {
    let current = true
    void load(() => current)
    return () => {
      current = false
    }
  }, [wanted, status, startedAt])
  usePolling(() => load(), wanted && live, AGAIN_MS)
  return { lines, loading: loading && wanted }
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
