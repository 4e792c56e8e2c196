/** The buttons in the top bar of stage 02: they generate the feature list, or approve it. */
import { RefreshCw, Sparkles } from 'lucide-react'
import type { Stage02View } from '../../../main/stages/definition/features/records'
import { approveBlock } from '../../projects/pipeline/stages/rules'
import { ApproveUnavailable, DocumentActions, OnlineButton, useLacks, useNeighbours } from '../common'
import type { LoadedStage02 } from './use-stage02'

/** Why the feature list can’t be approved. Null: it can. */
export function whyNotApprovable({
  features,
  stage,
  product,
}: Pick<Stage02View, 'features' | 'stage' | 'product'>): string | null {
  if (!features.some(({ included }) => included)) return 'Include at least one feature'
  // After a change of the SPEC, the agent may find nothing to change: then the approved list is in review as it was.
  const isUnchanged = stage.status === 'needs_review' && product?.approval === 'approved'
  if (stage.stale && !isUnchanged) return approveBlock(stage)
  switch (stage.status) {
    case 'needs_review':
      return null
    case 'failed':
      return 'The last generation failed: regenerate or try again first.'
    case 'not_started':
      return 'The last regeneration was stopped: regenerate to put the list back in review.'
    default:
      return 'The feature list isn’t in review right now.'
  }
}

interface Actions02Props {
  handle: LoadedStage02
  canRegenerate: boolean
  onGenerate: () => void
  onRegenerate: () => void
  /** What the user has written for the next run. An approval asks before it passes over that. */
  unsent: string
}

export function Actions02({ handle, canRegenerate, onGenerate, onRegenerate, unsent }: Actions02Props) {
  const { busy } = handle
  const { stage, phase, productName } = handle.state
  const { premise } = useNeighbours()
  const lacks = useLacks(stage)
  const label = `Approve ${productName}`
  // A locked stage waits for the approval of the premise.
  const reason = approveBlock(stage, phase === 'locked' ? premise : null)
  const unavailable = (
    <ApproveUnavailable
      label={label}
      reason={reason ?? 'Available once the feature list is ready for review.'}
    />
  )
  return (
    <DocumentActions
      handle={handle}
      label={label}
      busy={busy}
      disabledReason={whyNotApprovable(handle.state)}
      unsent={unsent}
      approve={handle.approve}
      locked={unavailable}
      start={
        <>
          <OnlineButton icon={Sparkles} lacks={lacks} disabled={busy} onClick={onGenerate}>
            Generate features
          </OnlineButton>
          {unavailable}
        </>
      }
      again={
        canRegenerate && (
          <OnlineButton icon={RefreshCw} disabled={busy} onClick={onRegenerate}>
            Regenerate with feedback
          </OnlineButton>
        )
      }
    />
  )
}
