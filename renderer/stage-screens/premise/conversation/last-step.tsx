/** The end of the conversation: what the agent is doing, or why it stopped. */
import { LoaderCircle, Pause, Plug, RotateCcw, Square } from 'lucide-react'
import { useNavigate } from 'react-router'
import { integrationPath } from '../../../integrations/catalog'
import { Button, Icon, InlineAlert } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { FAILURE_TITLE, MissingRepository, useStageAgent } from '../../common'
import type { LoadedStage01 } from '../use-stage01'
import styles from './conversation.module.css'

/**
 * An empty `activity` falls back to “Working…”, so the status line has words before the agent has
 * reported a step.
 */
export function WorkingLine({ activity, onStop }: { activity: string; onStop: () => void }) {
  const { product } = useStageAgent()
  return (
    <div className={styles.working}>
      <Icon icon={LoaderCircle} className={styles.spin} />
      <span role="status" title={activity} className={styles.activity}>
        {activity || 'Working…'}
      </span>
      <StageActionsGuard>
        <Button size="sm" variant="ghost" icon={Square} title={`Stop ${product}`} onClick={onStop}>
          Stop
        </Button>
      </StageActionsGuard>
    </div>
  )
}

/**
 * May only be drawn while `state.error` is set, as the assertion below relies on it. A missing
 * repository comes first and gets its own view, whatever `failure` says; both hooks therefore run
 * before that early return.
 */
export function StepFailure({ s: { state, pending, retry } }: { s: LoadedStage01 }) {
  const agent = useStageAgent()
  const navigate = useNavigate()
  const error = state.error!
  if (state.missingRepository) {
    return (
      <MissingRepository
        repository={state.missingRepository}
        message={error}
        pending={pending}
        onRetry={retry}
      />
    )
  }
  // An error without a known kind of failure counts as 'error', so there is a key to look up the
  // title with.
  const kind = state.failure ?? 'error'
  // Stopping the agent is the user’s own doing. It shows as a warning with a pause icon and a
  // fixed sentence in place of the error text, while other failures show `error` in the danger
  // tone. “Try again” is offered for both; only 'missing' adds the way to the agent’s integration.
  const canceled = kind === 'canceled'
  return (
    <InlineAlert
      tone={canceled ? 'warning' : 'danger'}
      icon={canceled ? Pause : undefined}
      title={FAILURE_TITLE[kind]}
      actions={
        <>
          {kind === 'missing' && (
            <Button size="sm" icon={Plug} onClick={() => navigate(integrationPath(agent.id))}>
              Open Integrations
            </Button>
          )}
          <StageActionsGuard>
            <Button size="sm" icon={RotateCcw} loading={pending} onClick={retry}>
              Try again
            </Button>
          </StageActionsGuard>
        </>
      }
    >
      {canceled ? `You stopped ${agent.name} before it finished.` : error}
    </InlineAlert>
  )
}
