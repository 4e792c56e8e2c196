/** Asks before an approval passes over what the user hasn’t sent to the agent, or what others have said. */
import { MessageSquareText } from 'lucide-react'
import type { Result } from '../../../../main/core/result'
import type { OpenComment } from '../../../../main/pipeline/records'
import { Button, Dialog } from '../../../ui/kit'
import { OnlineButton } from '../../../ui/session'
import { useStageAgent } from '../agent/stage-agent'
import styles from './dialogs.module.css'
import { OpenComments } from './open-comments'

interface ApprovalQuestionProps {
  /** What the user has written to the agent and not sent. May be empty. */
  unsent: string
  /** A run was sent it, and has failed. */
  wasInVain: boolean
  comments: Result<OpenComment[]>
  onApprove: () => void
  onClose: () => void
}

export function ApprovalQuestion({ unsent, wasInVain, comments, onApprove, onClose }: ApprovalQuestionProps) {
  const agent = useStageAgent()
  const unsentTitle = wasInVain
    ? 'Nobody has worked on your words yet'
    : `${agent.name} hasn’t had your words yet`
  const commentsTitle = comments.ok ? 'Not everybody agrees yet' : 'There may be open comments'
  return (
    <Dialog
      size="sm"
      icon={MessageSquareText}
      title={unsent ? unsentTitle : commentsTitle}
      onClose={onClose}
      footer={
        <>
          <Button autoFocus onClick={onClose}>
            Go back
          </Button>
          <OnlineButton
            variant="primary"
            onClick={() => {
              onClose()
              onApprove()
            }}
          >
            {unsent ? 'Approve without them' : 'Approve anyway'}
          </OnlineButton>
        </>
      }
    >
      <div className={styles.body}>
        {unsent && (
          <div>
            <p>
              {wasInVain ? 'The run that got this has failed.' : 'You wrote this and didn’t send it.'} An
              approval doesn’t take it into account:
            </p>
            <blockquote className={styles.unsent}>{unsent}</blockquote>
          </div>
        )}
        <OpenComments comments={comments} />
      </div>
    </Dialog>
  )
}
