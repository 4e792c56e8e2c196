/** Why the agent’s last step ended without a result, and the ways on. */
import { Pause, RotateCcw } from 'lucide-react'
import type { ReactNode } from 'react'
import type { FailureKind } from '../../../../common/runs'
import type { WayOn as Way } from '../../../../common/way-on'
import { InlineAlert } from '../../../ui/kit'
import { OnlineButton, StageActionsGuard } from '../../../ui/session'
import { interruptionReason } from '../words'
import { MissingRepository } from './missing-repository'
import styles from './notices.module.css'
import { WayOn } from './way-on'

/** The part of a stage’s view that tells of it. */
interface FailedStep {
  error: string | null
  failure: FailureKind | 'interrupted' | null
  way: Way | null
  missingRepository: string | null
  pipelinePaused?: true
}

interface StepFailureProps {
  handle: { state: FailedStep; pending: boolean; isUnavailable: boolean; retry: () => void }
  title?: string
  /** The actions stand under the text. */
  stacked?: boolean
  /** Going on here is what the whole screen waits for. */
  lead?: boolean
  /** Other ways on. */
  actions?: ReactNode
  /** In the place of the error itself. */
  children?: ReactNode
}

export function StepFailure({
  handle,
  title,
  stacked = false,
  lead = false,
  actions: others,
  children,
}: StepFailureProps) {
  const { error, failure, missingRepository, pipelinePaused } = handle.state
  const way: Way | null = pipelinePaused ? { open: 'pipeline' } : handle.state.way
  // While it is tried again, perhaps from the pipeline, the old failure would stand there with a button that does nothing.
  if (handle.pending) return null
  if (missingRepository) {
    return (
      <MissingRepository
        repository={missingRepository}
        message={error ?? ''}
        pending={handle.isUnavailable}
        onRetry={handle.retry}
      />
    )
  }
  const paused = failure === 'canceled' || failure === 'interrupted'
  // To try again helps once that is mended.
  const leadsAway = lead && way !== null
  const actions = (
    <>
      <WayOn way={way} variant={leadsAway ? 'primary' : undefined} onMended={handle.retry} />
      {others}
      {!pipelinePaused && (
        <StageActionsGuard>
          <OnlineButton
            size="sm"
            variant={lead && !leadsAway ? 'primary' : undefined}
            icon={RotateCcw}
            disabled={handle.isUnavailable}
            onClick={handle.retry}
          >
            Try again
          </OnlineButton>
        </StageActionsGuard>
      )}
    </>
  )
  return (
    <InlineAlert
      tone={paused ? 'warning' : 'danger'}
      icon={paused ? Pause : undefined}
      title={title}
      actions={!stacked && actions}
      className={styles.failure}
    >
      {children || (title && failure === 'interrupted' ? interruptionReason(error ?? '') : error)}
      {pipelinePaused && ' The pipeline is paused: resume it first.'}
      {stacked && <div className={styles.stacked}>{actions}</div>}
    </InlineAlert>
  )
}
