/** Asks before an approval passes over what the user has written to the agent and not sent. */
import { MessageSquareText } from 'lucide-react'
import { Button, Dialog } from '../../../ui/kit'
import { useStageAgent } from '../agent/stage-agent'
import { OnlineButton } from '../frame/online-button'
import styles from './dialogs.module.css'

export interface UnsentDialogProps {
  /**
   * Quoted as it is, without a check for empty text: whoever renders the dialog decides first that
   * there is something to ask about.
   */
  text: string
  onApprove: () => void
  onClose: () => void
}

/**
 * Keeps no state of its own, so it stays up until the parent reacts to `onClose`. The focus begins
 * on “Go back”, so that a hasty Enter doesn’t approve.
 */
export function UnsentDialog({ text, onApprove, onClose }: UnsentDialogProps) {
  const agent = useStageAgent()
  return (
    <Dialog
      size="sm"
      icon={MessageSquareText}
      title={`${agent.name} hasn’t had your words yet`}
      onClose={onClose}
      footer={
        <>
          <Button autoFocus onClick={onClose}>
            Go back
          </Button>
          <OnlineButton
            variant="primary"
            onClick={() => {
              // Closes before approving, and waits for nothing: how the approval turns out has to
              // be shown elsewhere.
              onClose()
              onApprove()
            }}
          >
            Approve without them
          </OnlineButton>
        </>
      }
    >
      <p>You wrote this and didn’t send it. An approval doesn’t take it into account:</p>
      <blockquote className={styles.unsent}>{text}</blockquote>
    </Dialog>
  )
}
