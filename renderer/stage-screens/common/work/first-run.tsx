/** Stands in the place of a result that there isn't yet: what the agent will make, where it works, and the button that starts it. */
import { Sparkles } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Lack } from '../../../../common/who-can'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import { EmptyState, type KitIcon } from '../../../ui/kit'
import { OnlineButton, StageActionsGuard } from '../../../ui/session'
import type { Shown, StageHandle } from '../frame/stage-view'
import { Lacks } from '../notices/lacks'
import styles from './first-run.module.css'

interface FirstRunProps {
  handle: Shown<
    Pick<
      StageHandle<StageView & { checkout: string | null; repository: string | null }>,
      'state' | 'isUnavailable'
    >
  >
  icon: KitIcon
  title: string
  description: ReactNode
  /** The label of the button that starts the run. */
  label: string
  startIcon?: KitIcon
  /** What this computer lacks for the work. */
  lacks: readonly Lack[]
  onStart: () => void
  /** Why the last attempt failed, with its own way to try again. */
  failure: ReactNode
}

export const FirstRun = ({
  handle,
  icon,
  title,
  description,
  label,
  startIcon = Sparkles,
  lacks,
  onStart,
  failure,
}: FirstRunProps) => (
  <div className={styles.start}>
    <EmptyState
      icon={icon}
      title={title}
      description={
        <>
          {description}
          <span className={styles.where}>
            Runs in <code>{handle.state.checkout ?? `a clone of ${handle.state.repository}`}</code>
          </span>
        </>
      }
      actions={
        !failure &&
        !lacks.length &&
        !handle.state.elsewhere && (
          <StageActionsGuard>
            <OnlineButton
              variant="primary"
              icon={startIcon}
              disabled={handle.isUnavailable}
              onClick={onStart}
            >
              {label}
            </OnlineButton>
          </StageActionsGuard>
        )
      }
    />
    {failure ? <div className={styles.failure}>{failure}</div> : <Lacks lacks={lacks} onMended={onStart} />}
  </div>
)
