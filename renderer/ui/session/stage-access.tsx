/**
 * What the member may do with a project's stages. The services enforce it; here the controls say so before they are
 * pressed.
 */
import { Eye } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Permission } from '../../../common/roles'
import type { MeRecord } from '../../../main/session/account-records'
import { cx, Pill } from '../kit'
import styles from './stage-access.module.css'
import { useWorkspace } from './workspace'

const REVIEWER =
  'Reviewers can view and comment. Starting, approving and deploying are for product builders and admins.'

interface StageAccess {
  canRun: boolean
  canApprove: boolean
  canDeploy: boolean
  readOnly: boolean
  reason: string | null
}

/** Nothing is locked before it is known who the member is. */
export function stageAccess(me: Pick<MeRecord, 'permissions'> | null): StageAccess {
  const may = (...either: Permission[]) => !me || either.some(permission => me.permissions[permission])
  const builder = may('canApproveDocuments', 'canDeploy')
  const canApprove = may('canApproveDocuments', 'canApproveCode')
  const canDeploy = may('canDeploy')
  return {
    canRun: builder,
    canApprove,
    canDeploy,
    readOnly: !builder && !canApprove && !canDeploy,
    reason: builder ? null : REVIEWER,
  }
}

export const useStageAccess = () => stageAccess(useWorkspace().me)

const ReviewerBadge = () => (
  <Pill icon={Eye} title={REVIEWER}>
    View and comment
  </Pill>
)

export interface StageActionsGuardProps {
  /** Buttons: a link can't be locked. */
  children: ReactNode
  /** Says beside the locked controls what the member may do. */
  badge?: boolean
  allow?: Exclude<keyof StageAccess, 'reason'>
  /** Leaves the controls as they are. */
  passthrough?: boolean
  className?: string
}

export function StageActionsGuard({
  children,
  badge = false,
  allow = 'canRun',
  passthrough = false,
  className,
}: StageActionsGuardProps) {
  const access = useStageAccess()
  if (passthrough || access[allow]) return children
  return (
    <>
      {badge && <ReviewerBadge />}
      <fieldset
        disabled
        title={access.reason ?? undefined}
        data-testid="stage-actions-locked"
        className={cx(styles.locked, className)}
      >
        {children}
      </fieldset>
    </>
  )
}
