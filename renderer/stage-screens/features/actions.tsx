/** What can be done with stage 02 as a whole, in the top bar. */
import { RefreshCw, Sparkles } from 'lucide-react'
import type { Stage02View } from '../../../main/stages/definition/features/records'
import { approveBlock } from '../../projects/pipeline/stages/rules'
import { ApproveUnavailable, DocumentActions, OnlineButton, useLacks, useNeighbours } from '../common'
import type { LoadedStage02 } from './use-stage02'

/** Why a list in review can’t be approved; null: it can. */
export function approvalHeld({
  features,
  stage,
  product,
}: Pick<Stage02View, 'features' | 'stage' | 'product'>): string | null {
  if (!features.some(({ included }) => included)) return 'Include at least one feature'
  // A list that was approved before the SPEC changed is back in review when its rework comes to nothing.
  const isAsBefore = stage.status === 'needs_review' && product?.approval === 'approved'
  if (stage.stale && !isAsBefore) return approveBlock(stage)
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
  /** What the user has written for the next run. */
  unsent: string
}

export function Actions02({ handle, canRegenerate, onGenerate, onRegenerate, unsent }: Actions02Props) {
  const { busy } = handle
  const { stage, phase, productName } = handle.state
  const { premise } = useNeighbours()
  const lacks = useLacks(stage)
  const label = `Approve ${productName}`
  const unavailable = (
    <ApproveUnavailable
      label={label}
      reason={
        approveBlock(stage, phase === 'locked' ? premise : null) ??
        'Available once the feature list is ready for review.'
      }
    />
  )
  return (
    <DocumentActions
      handle={handle}
      label={label}
      busy={busy}
      disabledReason={approvalHeld(handle.state)}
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
