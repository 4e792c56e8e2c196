/** Approves a teammate’s stage beside the conversation: the teammate may not understand that it was told to. */
import { useAction, useApi } from '../../ui/data'
import { pad2 } from '../../ui/format'
import { Button, InlineAlert } from '../../ui/kit'
import styles from './talk.module.css'

const LOOK_MS = 15_000

interface ApproveStageProps {
  teammateId: string
  /** The teammate may be changing what is up for approval. */
  busy: boolean
  onApproved?: () => void
}

export function ApproveStage({ teammateId, busy, onApproved }: ApproveStageProps) {
  const stage = useApi(
    'agenticTeam.inReview',
    () => window.plovin!.agenticTeam.inReview(teammateId),
    [teammateId],
    { asOf: String(busy), everyMs: LOOK_MS, keep: false },
  )
  const approving = useAction<'approve'>()
  const approve = async () => {
    const answer = await approving.run(
      'approve',
      () => window.plovin!.agenticTeam.approve(teammateId),
      'Couldn’t approve the stage.',
    )
    if (answer.ok) onApproved?.()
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
