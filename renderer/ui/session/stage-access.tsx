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
  /** Why the member can't run stages. Null: they can. */
  reason: string | null
}

/** `me` is null until it is known who the member is: before that, nothing is locked. */
export function stageAccess(me: Pick<MeRecord, 'permissions'> | null): StageAccess {
  const hasOneOf = (...permissions: Permission[]) =>
    !me || permissions.some(permission => me.permissions[permission])
  const isBuilder = hasOneOf('canApproveDocuments', 'canDeploy')
  const canApprove = hasOneOf('canApproveDocuments', 'canApproveCode')
  const canDeploy = hasOneOf('canDeploy')
  return {
    canRun: isBuilder,
    canApprove,
    canDeploy,
    readOnly: !isBuilder && !canApprove && !canDeploy,
    reason: isBuilder ? null : REVIEWER,
  }
}

export const useStageAccess = () => stageAccess(useWorkspace().me)

const ReviewerBadge = () => (
  <Pill icon={Eye} title={REVIEWER}>
    View and comment
  </Pill>
)

export interface StageActionsGuardProps {
  /** The controls that may be locked. They have to be buttons or fields, since a link can't be. */
  children: ReactNode
  /** Says beside the locked controls what the member may do. */
  badge?: boolean
  /** The right that the controls need. */
  allow?: Exclude<keyof StageAccess, 'reason'>
  /** Leaves the controls as they are, whatever the member may do. */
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
