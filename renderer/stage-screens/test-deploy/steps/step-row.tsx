/** One step: what it does, how it stands, and under it what it printed. What runs or has failed is open by itself. */
import { useState } from 'react'
import type { DeployStepView } from '../../../../main/stages/test-deploy/records'
import { duration } from '../../../ui/format'
import { Button, ListRow, Sign, type SignState, ToolChip } from '../../../ui/kit'
import { Elapsed } from '../../common'
import { Diagnosis, LikelyCauses } from '../diagnosis/diagnosis'
import type { LoadedStage08 } from '../use-stage08'
import { StepLog } from './step-log'
import styles from './steps.module.css'

const SIGN: Record<DeployStepView['status'], SignState> = {
  pending: 'queued',
  running: 'running',
  succeeded: 'done',
  skipped: 'skipped',
  failed: 'failed',
}
const CHIP = {
  pending: 'off',
  running: 'connected',
  succeeded: 'connected',
  skipped: 'off',
  failed: 'error',
} as const

export interface StepRowProps {
  s: LoadedStage08
  step: DeployStepView
  /** From 1. */
  number: number
}

export function StepRow({ s, step, number }: StepRowProps) {
  const { label, tool, status } = step
  const [opened, setOpened] = useState(false)
  const halted = status === 'running' && s.state.phase === 'interrupted'
  const failed = status === 'failed'
  const running = status === 'running' && !halted
  const off = status === 'pending' || status === 'skipped'
  const toggles = !off && !failed && !running
  const open = failed || running || (opened && toggles)
  return (
    <ListRow
      sign={<Sign state={halted ? 'paused' : SIGN[status]} />}
      number={number}
      name={label}
      detail={<Detail step={step} halted={halted} />}
      detailTone={failed ? 'danger' : halted ? 'warning' : undefined}
      tool={<ToolChip label={tool} status={CHIP[status]} className={styles.tool} />}
      time={timeOf(step, running)}
      tone={failed ? 'danger' : running ? 'accent' : undefined}
      muted={off}
      expanded={toggles ? open : undefined}
      onClick={toggles ? () => setOpened(!opened) : undefined}
    >
      {open && (
        <div className={styles.opened}>
          {failed ? (
            <Failure s={s} step={step} />
          ) : (
            <StepLog s={s} step={step} whole={toggles} live={running} />
          )}
        </div>
      )}
    </ListRow>
  )
}

const LONGEST_IN_LINE = 90

/** The line shows only how it begins, and the end of the log doesn’t tell it. */
const isCut = ({ error, lines }: DeployStepView) =>
  error !== null && error.length > LONGEST_IN_LINE && !lines.some(({ text }) => text.includes(error))

/** The answer comes before what speaks for it. What usually is the cause makes room once somebody has looked. */
function Failure({ s, step }: Pick<StepRowProps, 's' | 'step'>) {
  const { likelyCauses: causes, key, error } = step
  const { diagnosis } = s.state
  const isFound = diagnosis?.step === key && diagnosis.status === 'done'
  const [shown, setShown] = useState(false)
  return (
    <>
      {isCut(step) && <p className={styles.wholeError}>{error}</p>}
      {!isFound && <LikelyCauses causes={causes} />}
      <Diagnosis s={s} step={step} />
      <StepLog s={s} step={step} whole={false} live={false}>
        {isFound && causes.length > 0 && (
          <Button variant="link" aria-expanded={shown} onClick={() => setShown(!shown)}>
            Likely causes ({causes.length})
          </Button>
        )}
      </StepLog>
      {isFound && shown && <LikelyCauses causes={causes} />}
    </>
  )
}

function Detail({ step: { error, detail }, halted }: { step: DeployStepView; halted: boolean }) {
  if (halted) return 'Stopped when the app quit · Resume runs it again'
  if (error) {
    return (
      <span className={styles.reason}>
        <span title={error} className={styles.error}>
          {error}
        </span>
      </span>
    )
  }
  return detail && <code title={detail}>{detail}</code>
}

function timeOf({ status, durationMs, startedAt }: DeployStepView, running: boolean) {
  if (status === 'skipped') return 'skipped'
  if (durationMs !== null) return duration(durationMs)
  return running && startedAt ? <Elapsed since={startedAt} /> : undefined
}
