/**
 * The button that approves a teammate’s stage. The user can also tell the teammate so in the conversation, but it may not
 * understand that.
 */
import { useAction, useApi } from '../../ui/data'
import { pad2 } from '../../ui/format'
import { Button, InlineAlert } from '../../ui/kit'
import styles from './talk.module.css'

/** How often it is asked whether a stage is up for approval. */
const REVIEW_POLL_MS = 15_000

interface ApproveStageProps {
  teammateId: string
  /** The teammate is answering, and may be changing what would be approved. */
  busy: boolean
  onApproved?: () => void
}

export function ApproveStage({ teammateId, busy, onApproved }: ApproveStageProps) {
  // Not kept on disk (`keep`): the last answer could offer a stage that is approved by now.
  const stage = useApi(
    'agenticTeam.inReview',
    () => window.plovin!.agenticTeam.inReview(teammateId),
    [teammateId],
    { asOf: String(busy), everyMs: REVIEW_POLL_MS, keep: false },
  )
  const approving = useAction<'approve'>()
  const approve = async () => {
    const answer = await approving.run(
      'approve',
      () => window.plovin!.agenticTeam.approve(teammateId),
      'Couldn’t approve the stage.',
    )
    if (answer.ok) onApproved?.()
    // The user has said no when they were asked to confirm: that is no error to show.
    else if (answer.error.code === 'denied_by_user') approving.clear()
    stage.reload()
  }
  return (
    <>
      {approving.error && (
        <InlineAlert tone="danger" onDismiss={approving.clear}>
          {approving.error}
        </InlineAlert>
      )}
      {stage.data && (
        <Button
          size="sm"
          loading={approving.busy !== null}
          disabled={busy || approving.busy !== null}
          onClick={() => void approve()}
          className={styles.approve}
        >
          Approve stage {pad2(stage.data)}…
        </Button>
      )}
    </>
  )
}
