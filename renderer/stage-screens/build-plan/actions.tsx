/** The buttons in the top bar of stage 05: they have the plan written, or approve it. */
import { RefreshCw, Sparkles } from 'lucide-react'
import type { Stage05View } from '../../../main/stages/build/plan/records'
import { type ApproveButtonProps, DocumentActions, OnlineButton, unfinished, useLacks } from '../common'
import type { LoadedStage05 } from './use-stage05'

/** Why the plan can’t be approved. Null: it can. */
export function whyNotApprovable({
  stage,
  run,
  plan,
}: Pick<Stage05View, 'stage' | 'run' | 'plan'>): string | null {
  const whyUnfinished = unfinished(run, stage)
  if (whyUnfinished) return whyUnfinished
  const unplannedCount = plan?.unplanned.length ?? 0
  if (unplannedCount === 0) return null
  return unplannedCount === 1
    ? 'Put the feature that isn’t in any phase into one first'
    : `Put the ${unplannedCount} features that aren’t in any phase into one first`
}

interface Actions05Props extends Pick<ApproveButtonProps, 'approve' | 'onAsk'> {
  handle: LoadedStage05
  canRegenerate: boolean
  onGenerate: () => void
  onRegenerate: () => void
  /** What the user has written for the next run. An approval asks before it passes over that. */
  unsent: string
}

export function Actions05({
  handle,
  canRegenerate,
  onGenerate,
  onRegenerate,
  unsent,
  ...approval
}: Actions05Props) {
  const { state, busy } = handle
  const lacks = useLacks(state.stage)
  return (
    <DocumentActions
      {...approval}
      handle={handle}
      label="Approve Build-plan.md"
      busy={busy || !state.plan}
      disabledReason={whyNotApprovable(state)}
      unsent={unsent}
      start={
        <OnlineButton icon={Sparkles} lacks={lacks} disabled={busy} onClick={onGenerate}>
          Plan phases
        </OnlineButton>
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
