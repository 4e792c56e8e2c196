/** In the place of what an agent will bring: what that is, where it works, and the button that starts it. */
import { Sparkles } from 'lucide-react'
import type { ReactNode } from 'react'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import { EmptyState, type KitIcon } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { OnlineButton } from '../frame/online-button'
import type { Shown, StageHandle } from '../frame/stage-view'
import styles from './first-run.module.css'

export interface FirstRunProps {
  s: Shown<
    Pick<StageHandle<StageView & { checkout: string | null; repository: string | null }>, 'state' | 'held'>
  >
  icon: KitIcon
  title: string
  description: ReactNode
  /** Of the button. */
  label: string
  startIcon?: KitIcon
  onStart: () => void
  /** Why the last attempt failed, with its own way to try again. */
  failure: ReactNode
}

export const FirstRun = ({
  s,
  icon,
  title,
  description,
  label,
  startIcon = Sparkles,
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
            Runs in <code>{s.state.checkout ?? `a clone of ${s.state.repository}`}</code>
          </span>
        </>
      }
      actions={
        !failure &&
        !s.state.elsewhere && (
          <StageActionsGuard>
            <OnlineButton variant="primary" icon={startIcon} disabled={s.held} onClick={onStart}>
              {label}
            </OnlineButton>
          </StageActionsGuard>
        )
      }
    />
    {failure && <div className={styles.failure}>{failure}</div>}
  </div>
)
