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

/** The part of a stage’s view that tells of the failure. */
interface FailedStep {
  error: string | null
  failure: FailureKind | 'interrupted' | null
  /** Where the user can mend what has caused the failure. */
  way: Way | null
  /** "owner/name" of the project’s repository, when GitHub doesn’t have it. */
  missingRepository: string | null
  pipelinePaused?: true
}

interface StepFailureProps {
  handle: { state: FailedStep; pending: boolean; isUnavailable: boolean; retry: () => void }
  title?: string
  /** The buttons stand under the text, and not beside it. */
  stacked?: boolean
  /** The whole screen waits for this: one of the buttons is a primary one. */
  lead?: boolean
  /** More buttons. */
  actions?: ReactNode
  /** Stands in the place of the error's text. */
  children?: ReactNode
}

export function StepFailure({
  handle,
  title,
  stacked = false,
  lead = false,
  actions: moreActions,
  children,
}: StepFailureProps) {
  const { error, failure, missingRepository, pipelinePaused } = handle.state
  const way: Way | null = pipelinePaused ? { open: 'pipeline' } : handle.state.way
  // The step is being tried again, from here or from the pipeline: the old failure's buttons would do nothing.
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

  const isPaused = failure === 'canceled' || failure === 'interrupted'
  // While something has to be mended first, trying again would only fail once more.
  const isWayPrimary = lead && way !== null
  const actions = (
    <>
      <WayOn way={way} variant={isWayPrimary ? 'primary' : undefined} onMended={handle.retry} />
      {moreActions}
      {!pipelinePaused && (
        <StageActionsGuard>
          <OnlineButton
            size="sm"
            variant={lead && !isWayPrimary ? 'primary' : undefined}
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
  // The title says already that it was interrupted.
  const text = title && failure === 'interrupted' ? interruptionReason(error ?? '') : error

  return (
    <InlineAlert
      tone={isPaused ? 'warning' : 'danger'}
      icon={isPaused ? Pause : undefined}
      title={title}
      actions={!stacked && actions}
      className={styles.failure}
    >
      {children || text}
      {pipelinePaused && ' The pipeline is paused: resume it first.'}
      {stacked && <div className={styles.stacked}>{actions}</div>}
    </InlineAlert>
  )
}
