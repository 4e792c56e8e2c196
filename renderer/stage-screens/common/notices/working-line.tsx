/** What the agent is doing right now, and the way to stop it. */
import { LoaderCircle, Square } from 'lucide-react'
import { Button, cx, Icon } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { useStageAgent } from '../agent/stage-agent'
import styles from './notices.module.css'

export interface WorkingLineProps {
  activity: string | undefined
  onStop: () => void
  className?: string
}

export function WorkingLine({ activity, onStop, className }: WorkingLineProps) {
  const { product } = useStageAgent()
  return (
    <div className={cx(styles.working, className)}>
      <Icon icon={LoaderCircle} className={styles.spin} />
      <span role="status" title={activity} className={styles.activity}>
        {activity || 'Working…'}
      </span>
      <StageActionsGuard>
        <Button size="sm" icon={Square} title={`Stop ${product}`} onClick={onStop}>
          Stop
        </Button>
      </StageActionsGuard>
    </div>
  )
}
