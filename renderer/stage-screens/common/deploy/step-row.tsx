/** One step of a deployment: what it does, how it stands, and under it what there is to read of it. */
import type { ReactNode } from 'react'
import type { DeployStepView } from '../../../../main/stages/test-deploy/records'
import { duration } from '../../../ui/format'
import { ListRow, Sign, type SignState, ToolChip } from '../../../ui/kit'
import { Elapsed } from '..'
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

interface StepRowProps {
  step: Pick<DeployStepView, 'label' | 'tool' | 'status' | 'detail' | 'error' | 'durationMs'>
  /** From 1. */
  number: number
  /** Nobody works on it any more, though it hasn’t ended: what is said of that. */
  haltedReason?: string
  /** When it began, while it runs. */
  since?: string | null
  open: boolean
  /** None: the step opens and closes by itself. */
  onToggle?: () => void
  /** What it opens. */
  children: ReactNode
}

export function StepRow({
  step,
  number,
  haltedReason: halted,
  since,
  open,
  onToggle,
  children,
}: StepRowProps) {
  const { label, tool, status } = step
  const failed = status === 'failed'
  const running = status === 'running' && !halted
  return (
    <ListRow
      sign={<Sign state={halted ? 'paused' : SIGN[status]} />}
      number={number}
      name={label}
      detail={halted ?? <Detail step={step} />}
      detailTone={failed ? 'danger' : halted ? 'warning' : undefined}
      tool={<ToolChip label={tool} status={CHIP[status]} className={styles.tool} />}
      time={timeOf(step, running ? since : null)}
      tone={failed ? 'danger' : running ? 'accent' : undefined}
      muted={status === 'pending' || status === 'skipped'}
      expanded={onToggle && open}
      onClick={onToggle}
    >
      {open && (
        <div ref={failed ? bringUp : undefined} className={styles.opened}>
          {children}
        </div>
      )}
    </ListRow>
  )
}

/** The cause and the way on stand under the failed step, which may be far down. */
const bringUp = (opened: HTMLElement | null) => opened?.closest('li')?.scrollIntoView()

function Detail({ step: { error, detail } }: Pick<StepRowProps, 'step'>) {
  if (error) return <Reason>{error}</Reason>
  return detail && <code title={detail}>{detail}</code>
}

function timeOf({ status, durationMs }: StepRowProps['step'], since: string | null | undefined) {
  if (status === 'skipped') return 'skipped'
  if (durationMs !== null) return duration(durationMs)
  return since ? <Elapsed since={since} /> : undefined
}

/** What a line of a list will do, or why it has failed. It may take a second one. */
export const Reason = ({ children }: { children: string }) => (
  <span className={styles.reason}>
    <span title={children} className={styles.error}>
      {children}
    </span>
  </span>
)

const LONGEST_IN_LINE = 90

/** All of an error, when its step’s line shows only how it begins. */
export const WholeError = ({ error }: { error: string | null }) =>
  error !== null && error.length > LONGEST_IN_LINE && <p className={styles.wholeError}>{error}</p>
