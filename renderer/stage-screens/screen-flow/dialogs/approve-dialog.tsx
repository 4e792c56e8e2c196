/** Approves a design with coverage gaps, once the user has acknowledged them. */
import { Check, Plus, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { wayOf } from '../../../../common/way-on'
import type { Failure } from '../../../../main/core/result'
import type { Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { Button, Checkbox, Dialog, InlineAlert, keepInView } from '../../../ui/kit'
import { type MarkShown, useApprove } from '../../common'
import { OpenDesign } from '../actions'
import { Gaps } from '../gaps'
import type { LoadedStage04 } from '../use-stage04'
import { missingFlowLabel } from '../words'
import styles from './dialogs.module.css'

interface ApproveDialogProps {
  handle: LoadedStage04
  /** The mark of what was on the screen when the user asked for the approval. Null: what is shown now counts. */
  markShown: MarkShown | null
  onGenerateGaps: () => void
  onClose: () => void
}

export function ApproveDialog({ handle, markShown, onGenerateGaps, onClose }: ApproveDialogProps) {
  const { gaps, mode } = handle.state
  const [error, setError] = useState<Failure | null>(null)

  // When the gaps change while the dialog is open, the user has to acknowledge them again.
  const shownGaps = JSON.stringify(gaps)
  const [acknowledgedGaps, setAcknowledgedGaps] = useState<string | null>(null)
  const isAcknowledged = acknowledgedGaps === shownGaps

  // The approval names the design that has the gaps listed here. If they change, that is the newer design of the same run. What
  // another run has made nobody has looked at yet, so the mark stays the old one, and the approval is refused.
  const runId = handle.state.run?.id
  const [approvable, setApprovable] = useState(() => ({
    runId,
    gaps: shownGaps,
    mark: markShown ?? handle.markOnScreen(),
  }))
  if (approvable.gaps !== shownGaps && approvable.runId === runId) {
    setApprovable({ runId, gaps: shownGaps, mark: handle.markOnScreen() })
  }

  const { approve, approving } = useApprove(handle, async mark => {
    setError(null)
    const refusal = await handle.approve(mark, { acknowledgeGaps: true })
    if (refusal) setError(refusal)
    else onClose()
    return refusal === null
  })

  return (
    <Dialog
      icon={TriangleAlert}
      iconTone="warning"
      title="Approve with coverage gaps"
      subtitle={`${coverageText(handle.state)} What’s missing goes to the next stages as known gaps.`}
      busy={approving}
      onClose={onClose}
      onSubmit={() => isAcknowledged && void approve(approvable.mark)}
      footer={
        <>
          {mode !== 'import' && (
            <Button
              icon={Plus}
              disabled={approving}
              onClick={() => {
                onClose()
                onGenerateGaps()
              }}
            >
              {missingFlowLabel(gaps)}
            </Button>
          )}
          <Button
            type="submit"
            variant="primary"
            icon={Check}
            loading={approving}
            disabled={!isAcknowledged && !approving}
          >
            Approve anyway
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        <Gaps view={handle.state} />
        <Checkbox
          label={
            gaps.length === 1
              ? 'I acknowledge this gap. It’s recorded with the approval.'
              : `I acknowledge these ${gaps.length} gaps. They’re recorded with the approval.`
          }
          disabled={approving}
          checked={isAcknowledged}
          onChange={({ target }) => setAcknowledgedGaps(target.checked ? shownGaps : null)}
        />
        {error && !approving && (
          <InlineAlert
            ref={keepInView}
            tone="danger"
            actions={wayOf(error)?.open === 'design' && <OpenDesign handle={handle} size="sm" />}
          >
            {error.message}
          </InlineAlert>
        )}
      </div>
    </Dialog>
  )
}

/** The subtitle’s first sentence. Without a list of features, the gaps are only states that the design lacks. */
function coverageText({ features, covered, gaps }: Stage04View): string {
  if (features.length) return `${covered}/${features.length} features covered.`
  const lackingStates = gaps.length === 1 ? 'one state' : `${gaps.length} states`
  return `The design lacks ${lackingStates}.`
}
