/** The notice that tells why the build stopped, with the buttons to go on. */
import { OctagonAlert, RotateCcw, SkipForward } from 'lucide-react'
import { mendOf } from '../../../../common/who-can'
import type { Stage06View } from '../../../../main/stages/build/phases/records'
import { InlineAlert } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { MissingRepository, OnlineButton, useLacks, useStageAgent, WayOn } from '../../common'
import type { LoadedStage06 } from '../use-stage06'
import { taskAt } from '../words'

export interface BuildErrorProps {
  handle: LoadedStage06
  onSkip: (phase: number, task: string) => void
  className?: string
}

/** The work has failed and hasn’t been taken up again, neither here nor on another computer. */
export const hasStopped = ({ error, working, elsewhere }: Stage06View) =>
  error !== null && !working && !elsewhere

/**
 * Turns a stopped build into one notice whose title, tone and buttons depend on what can be
 * recovered. It may be rendered at any time, as it shows nothing unless the work has stopped.
 */
export function BuildError({ handle, onSkip, className }: BuildErrorProps) {
  const { state, isUnavailable, retry } = handle
  const { product } = useStageAgent()
  const lacks = useLacks(state.stage)
  const { error, missingRepository, recovery, phase } = state
  // Stands after the hooks, which have to run on every render. Past this line error can’t be null,
  // which the assertion below relies on.
  if (!hasStopped(state)) return null
  // A missing repository gets its own notice with a retry, and skipping a task isn’t offered
  // there.
  if (missingRepository) {
    return (
      <div className={className}>
        <MissingRepository
          repository={missingRepository}
          message={error!}
          pending={isUnavailable}
          onRetry={retry}
        />
      </div>
    )
  }
  // Narrowed to a recovery that concerns a task, since just that kind has the phase and task that
  // skipping needs.
  const stoppedTask = recovery?.kind === 'task' ? recovery : null
  // Read from the task’s current status, not from the error. A blocked task gets a warning and its
  // own icon, a failed one the danger tone.
  const isBlocked = taskAt(state, stoppedTask)?.status === 'blocked'

  // A stopped task decides the title first, even within a fix round; the stage’s phase matters
  // when no task is concerned.
  function title() {
    if (stoppedTask) return isBlocked ? 'The task is blocked' : 'The task failed'
    return phase === 'returned' ? 'The fix round stopped' : 'The build stopped'
  }

  // The way on comes from the state if it gives one, otherwise from the first thing lacking, and
  // mending it retries at once. Skipping appears for a stopped task alone. The main button calls
  // the same retry under both labels; a recovery of kind “fix” merely names the product that will
  // do the fixing.
  return (
    <div className={className}>
      <InlineAlert
        variant="banner"
        tone={isBlocked ? 'warning' : 'danger'}
        icon={isBlocked ? OctagonAlert : undefined}
        title={title()}
        actions={
          <>
            <WayOn way={state.way ?? (lacks[0] ? mendOf(lacks[0]) : null)} onMended={retry} />
            <StageActionsGuard>
              {stoppedTask && (
                <OnlineButton
                  size="sm"
                  icon={SkipForward}
                  disabled={isUnavailable}
                  onClick={() => onSkip(stoppedTask.phase, stoppedTask.task)}
                >
                  Skip task
                </OnlineButton>
              )}
              <OnlineButton
                size="sm"
                variant="primary"
                icon={RotateCcw}
                lacks={lacks}
                disabled={isUnavailable}
                onClick={retry}
              >
                {recovery?.kind === 'fix' ? `Fix with ${product}` : 'Retry'}
              </OnlineButton>
            </StageActionsGuard>
          </>
        }
      >
        {error}
        {/* No reply helps while nobody here can do the work, as at a usage limit. */}
        {stoppedTask &&
          !lacks.length &&
          ' You can also reply to the agent below: it goes on from where it stopped.'}
      </InlineAlert>
    </div>
  )
}
