/** What can be done with stage 05 as a whole, in the top bar. */
import { RefreshCw, Sparkles } from 'lucide-react'
import type { Stage05View } from '../../../main/stages/build/plan/records'
import { type ApproveButtonProps, DocumentActions, OnlineButton, unfinished, useLacks } from '../common'
import type { LoadedStage05 } from './use-stage05'

/** Why a plan in review can’t be approved; null: it can. */
export function approvalHeld({
  stage,
  run,
  plan,
}: Pick<Stage05View, 'stage' | 'run' | 'plan'>): string | null {
  const cutShort = unfinished(run, stage)
  if (cutShort) return cutShort
  const left = plan?.unplanned.length ?? 0
  if (left === 0) return null
  return left === 1
    ? 'Put the feature that isn’t in any phase into one first'
    : `Put the ${left} features that aren’t in any phase into one first`
}

interface Actions05Props extends Pick<ApproveButtonProps, 'approve' | 'onAsk'> {
  handle: LoadedStage05
  canRegenerate: boolean
  onGenerate: () => void
  onRegenerate: () => void
  /** What the user has written for the next run. */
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
      disabledReason={approvalHeld(state)}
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
