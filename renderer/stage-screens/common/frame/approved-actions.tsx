/** The buttons of a stage's top bar that have to do with its approval: the one that gives it, and the ways on after it. */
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
import { failedFeedback } from './feedback-draft'
import styles from './frame.module.css'
import { useNeighbours } from './neighbours'
import type { MarkShown, Shown, StageHandle } from './stage-view'

/** The ways on from an approved stage. `again` is a button that makes an outdated result anew. */
export function ApprovedActions({ again }: { again?: ReactNode }) {
  const navigate = useNavigate()
  const { next } = useNeighbours()
  const openableNext = next && hasStageScreen(next) ? next : null
  return (
    <>
      {again && <StageActionsGuard>{again}</StageActionsGuard>}
      <Button
        variant={openableNext ? 'ghost' : 'primary'}
        icon={ArrowLeft}
        onClick={() => navigate('/pipeline')}
      >
        Back to the pipeline
      </Button>
      {openableNext && (
        <Button
          variant="primary"
          iconRight={ArrowRight}
          title={`${pad2(openableNext.number)} · ${openableNext.name}`}
          className={styles.onward}
          onClick={() => navigate(stagePath(openableNext))}
        >
          Continue to stage {pad2(openableNext.number)}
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
  /** Sends the mark of what is shown, and answers whether the approval was taken. */
  approve: (mark: string) => Promise<boolean>
  /** The stage goes on after its approval, so the user isn't led to the next one. */
  staysOpen?: boolean
  /**
   * Takes the place of `approve` for a stage that opens a dialog first, and approves from there. It is given the mark of what was on
   * the screen at the click: there may be something newer once the dialog is answered.
   */
  onAsk?: (markShown: MarkShown) => void
}

export function ApproveButton({
  handle,
  label,
  busy,
  disabledReason,
  unsent = '',
  approve,
  staysOpen,
  onAsk,
}: ApproveButtonProps) {
  const approval = useApprove(handle, approve, { staysOpen })
  const { approving } = approval
  const onApprove = onAsk ?? approval.approve
  const [question, setQuestion] = useState<{ markShown: MarkShown; comments: Result<OpenComment[]> } | null>(
    null,
  )
  const [isLookingForComments, setLookingForComments] = useState(false)
  const unsentText = unsent.trim()

  async function begin() {
    const { projectId, stage } = handle.state
    const markShown = handle.markOnScreen()
    setLookingForComments(true)
    const comments = await ask(() => window.plovin!.comments.open(projectId, stage.number))
    setLookingForComments(false)
    if (unsentText || !isSettled(comments)) setQuestion({ markShown, comments })
    else void onApprove(markShown)
  }

  return (
    <>
      <OnlineButton
        variant="primary"
        icon={Check}
        loading={approving || isLookingForComments}
        disabled={!approving && (busy || disabledReason !== null)}
        title={disabledReason ?? undefined}
        onClick={begin}
      >
        {label}
      </OnlineButton>
      {question && (
        <ApprovalQuestion
          unsent={unsentText}
          wasInVain={unsentText === failedFeedback(handle.state.run, null)}
          comments={question.comments}
          onApprove={() => onApprove(question.markShown)}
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
  /** What stands there while an earlier stage has to be approved. */
  locked?: ReactNode
  /** The button that begins the first run. */
  start: ReactNode
  /** The button that makes the result anew. */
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
