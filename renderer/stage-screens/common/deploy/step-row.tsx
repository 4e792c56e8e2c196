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
  /** The step's place, from 1 on. */
  number: number
  /** Why nobody works on a step any more that hasn’t ended. */
  haltedReason?: string
  /** When it began, while it runs. */
  since?: string | null
  open: boolean
  /** Left out where the user can't open and close the step. */
  onToggle?: () => void
  /** What stands under the step while it is open. */
  children: ReactNode
}

export function StepRow({ step, number, haltedReason, since, open, onToggle, children }: StepRowProps) {
  const { label, tool, status } = step
  const failed = status === 'failed'
  const running = status === 'running' && !haltedReason
  const runningTone = running ? 'accent' : undefined
  const haltedTone = haltedReason ? 'warning' : undefined
  return (
    <ListRow
      sign={<Sign state={haltedReason ? 'paused' : SIGN[status]} />}
      number={number}
      name={label}
      detail={haltedReason ?? <Detail step={step} />}
      detailTone={failed ? 'danger' : haltedTone}
      tool={<ToolChip label={tool} status={CHIP[status]} className={styles.tool} />}
      time={timeOf(step, running ? since : null)}
      tone={failed ? 'danger' : runningTone}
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

/** Scrolls to a failed step, which may be far down: why it failed, and what can be done, stand under it. */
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

/** Why a step has failed, or what it will do, in the step's own line. The text may go on in a second one. */
export const Reason = ({ children }: { children: string }) => (
  <span className={styles.reason}>
    <span title={children} className={styles.error}>
      {children}
    </span>
  </span>
)

/** In characters: so much of an error can be read in the step's line. */
const LONGEST_IN_LINE = 90

/** All of an error, when its step’s line shows only how it begins. */
export const WholeError = ({ error }: { error: string | null }) =>
  error !== null && error.length > LONGEST_IN_LINE && <p className={styles.wholeError}>{error}</p>
