/** In the place of what an agent will bring: what that is, where it works, and the button that starts it. */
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
  /** What the button says. */
  label: string
  startIcon?: KitIcon
  /** What is missing for it here. */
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
