/** The approval of a design that doesn’t show everything, once the user has said that they know. */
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
  /** What was on the screen when the user began to approve it; null: what is there now. */
  shown: MarkShown | null
  onGenerateGaps: () => void
  onClose: () => void
}

export function ApproveDialog({ handle, shown: before, onGenerateGaps, onClose }: ApproveDialogProps) {
  const { gaps, mode } = handle.state
  /** The gaps that were acknowledged: others are news. */
  const [known, setKnown] = useState<string | null>(null)
  const [error, setError] = useState<Failure | null>(null)
  const shown = JSON.stringify(gaps)
  const isKnown = known === shown
  const run = handle.state.run?.id
  /** Other gaps are seen here, and acknowledged with the design that has them. Another run’s design nobody has looked at. */
  const [seen, setSeen] = useState(() => ({ run, gaps: shown, mark: before ?? handle.markOnScreen() }))
  if (seen.gaps !== shown && seen.run === run) setSeen({ run, gaps: shown, mark: handle.markOnScreen() })
  const { approve, approving } = useApprove(handle, async mark => {
    setError(null)
    const refusal = await handle.approve(true, mark)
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
      onSubmit={() => isKnown && void approve(seen.mark)}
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
            disabled={!isKnown && !approving}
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
          checked={isKnown}
          onChange={({ target }) => setKnown(target.checked ? shown : null)}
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

function coverageText({ features, covered, gaps }: Stage04View): string {
  if (features.length) return `${covered}/${features.length} features covered.`
  return `The design lacks ${gaps.length === 1 ? 'one state' : `${gaps.length} states`}.`
}
