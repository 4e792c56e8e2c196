/** What the agent is doing right now, and the way to stop it. */
import { LoaderCircle, Square } from 'lucide-react'
import { Button, cx, Icon } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { useStageAgent } from '../agent/stage-agent'
import type { Shown, StageHandle } from '../frame/stage-view'
import styles from './notices.module.css'

interface WorkingLineProps {
  handle: Shown<Pick<StageHandle, 'state' | 'remembered'>> & { cancel: () => void }
  /** Who works, where it isn’t the stage’s coding agent. */
  who?: string
  className?: string
}

export function WorkingLine({ handle, who, className }: WorkingLineProps) {
  const activity = handle.state.working?.activity
  const { product } = useStageAgent()
  // What is remembered from an earlier visit may be over by now, so it can’t be stopped.
  const canStop = !handle.remembered
  return (
    <div className={cx(styles.working, className)}>
      <Icon icon={LoaderCircle} className={styles.spin} />
      <span role="status" title={activity} className={styles.activity}>
        {activity || 'Working…'}
      </span>
      {canStop && (
        <StageActionsGuard>
          <Button size="sm" icon={Square} title={`Stop ${who ?? product}`} onClick={handle.cancel}>
            Stop
          </Button>
        </StageActionsGuard>
      )}
    </div>
  )
}
