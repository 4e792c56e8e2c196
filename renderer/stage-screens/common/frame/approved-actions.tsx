/** What the top bar offers of an approval: the button that gives it, why it can’t be given yet, and the way on after it. */
import { ArrowLeft, ArrowRight, Check } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Result } from '../../../../main/core/result'
import type { OpenComment } from '../../../../main/pipeline/records'
import { ask } from '../../../ui/data'
import { hasStageScreen, pad2, stagePath } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import { OnlineButton, StageActionsGuard } from '../../../ui/session'
import { ApprovalQuestion } from '../dialogs/approval-question'
import { isSettled } from '../dialogs/open-comments'
import { useApprove } from './approve'
import styles from './frame.module.css'
import { useNeighbours } from './neighbours'
import type { MarkShown, Shown, StageHandle } from './stage-view'

/** `again`: what makes an outdated result anew. */
export function ApprovedActions({ again }: { again?: ReactNode }) {
  const navigate = useNavigate()
  const { next } = useNeighbours()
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
  handle: Shown<Pick<StageHandle, 'state' | 'markOnScreen'>>
  /** "Approve SPEC.md" */
  label: string
  busy: boolean
  /** Why it can’t be approved now. */
  disabledReason: string | null
  /** What the user has written to the agent and not sent. */
  unsent?: string
  /** Sends the mark of what is shown, and tells whether it was taken. */
  approve: (mark: string) => Promise<boolean>
  /** The stage goes on after it. */
  staysOpen?: boolean
  /**
   * Asks about something first, and approves by itself. It gets what was on the screen at the click: there may be
   * something newer once a question is answered.
   */
  onAsk?: (shown: MarkShown) => void
}

export function ApproveButton({
  handle,
  label,
  busy,
  disabledReason: held,
  unsent = '',
  approve,
  staysOpen: stays,
  onAsk,
}: ApproveButtonProps) {
  const approval = useApprove(handle, approve, { stays })
  const { approving } = approval
  const onApprove = onAsk ?? approval.approve
  const [question, setQuestion] = useState<{ shown: MarkShown; comments: Result<OpenComment[]> } | null>(null)
  const [looking, setLooking] = useState(false)
  const text = unsent.trim()
  async function begin() {
    const { projectId, stage } = handle.state
    const shown = handle.markOnScreen()
    setLooking(true)
    const comments = await ask(() => window.plovin!.comments.open(projectId, stage.number))
    setLooking(false)
    if (text || !isSettled(comments)) setQuestion({ shown, comments })
    else void onApprove(shown)
  }
  return (
    <>
      <OnlineButton
        variant="primary"
        icon={Check}
        loading={approving || looking}
        disabled={!approving && (busy || held !== null)}
        title={held ?? undefined}
        onClick={begin}
      >
        {label}
      </OnlineButton>
      {question && (
        <ApprovalQuestion
          unsent={text}
          comments={question.comments}
          onApprove={() => onApprove(question.shown)}
          onClose={() => setQuestion(null)}
        />
      )}
    </>
  )
}

export const ApproveUnavailable = ({ label, reason }: { label: string; reason: string }) => (
  <Button variant="primary" icon={Check} disabled title={reason}>
    {label}
  </Button>
)

interface DocumentActionsProps extends ApproveButtonProps {
  handle: ApproveButtonProps['handle'] & {
    state: { phase: 'locked' | 'not_started' | 'review' | 'approved' }
  }
  /** While an earlier stage has to be approved. */
  locked?: ReactNode
  /** Begins the first run. */
  start: ReactNode
  /** Makes the result anew. */
  again: ReactNode
}

/** What can be done with a stage whose document an agent writes. */
export function DocumentActions({ locked, start, again, ...approval }: DocumentActionsProps) {
  switch (approval.handle.state.phase) {
    case 'locked':
      return locked
    case 'not_started':
      return start
    case 'review':
      return (
        <>
          {again}
          <ApproveButton {...approval} />
        </>
      )
    case 'approved':
      return <ApprovedActions again={again} />
  }
}
