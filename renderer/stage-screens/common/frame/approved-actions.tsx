/** What the top bar offers of an approval: the button that gives it, why it can’t be given yet, and the way on after it. */
import { ArrowLeft, ArrowRight, Check } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Stage } from '../../../../main/session/records'
import { hasStageScreen, pad2, stagePath } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { UnsentDialog } from '../dialogs/unsent-dialog'
import styles from './frame.module.css'
import { OnlineButton } from './online-button'

/** `again`: what makes an outdated result anew. */
export function ApprovedActions({ next, again }: { next: Stage | null; again?: ReactNode }) {
  const navigate = useNavigate()
  const onward = next && hasStageScreen(next) ? next : null
  return (
    <>
      {again && <StageActionsGuard>{again}</StageActionsGuard>}
      <Button variant={onward ? 'ghost' : 'primary'} icon={ArrowLeft} onClick={() => navigate('/pipeline')}>
        Back to the pipeline
      </Button>
      {onward && (
        <Button
          variant="primary"
          iconRight={ArrowRight}
          title={`${pad2(onward.number)} · ${onward.name}`}
          className={styles.onward}
          onClick={() => navigate(stagePath(onward))}
        >
          Continue to stage {pad2(onward.number)}
        </Button>
      )}
    </>
  )
}

export interface ApproveButtonProps {
  /** "Approve SPEC.md" */
  label: string
  busy: boolean
  approving: boolean
  /** Why it can’t be approved now. */
  held: string | null
  /** What the user has written to the agent and not sent. */
  unsent?: string
  onApprove: () => void
}

export function ApproveButton({ label, busy, approving, held, unsent = '', onApprove }: ApproveButtonProps) {
  const [asking, setAsking] = useState(false)
  const text = unsent.trim()
  return (
    <>
      <OnlineButton
        variant="primary"
        icon={Check}
        loading={approving}
        disabled={!approving && (busy || held !== null)}
        title={held ?? undefined}
        onClick={text ? () => setAsking(true) : onApprove}
      >
        {label}
      </OnlineButton>
      {asking && <UnsentDialog text={text} onApprove={onApprove} onClose={() => setAsking(false)} />}
    </>
  )
}

export const ApproveUnavailable = ({ label, reason }: { label: string; reason: string }) => (
  <Button variant="primary" icon={Check} disabled title={reason}>
    {label}
  </Button>
)
