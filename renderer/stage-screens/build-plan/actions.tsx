/** What can be done with stage 05 as a whole, in the top bar. */
import { RefreshCw, Sparkles } from 'lucide-react'
import type { Stage05View } from '../../../main/stages/build/plan/records'
import {
  ApproveButton,
  type ApproveButtonProps,
  ApprovedActions,
  OnlineButton,
  unfinished,
  useLacks,
} from '../common'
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

interface Actions05Props {
  s: LoadedStage05
  canRegenerate: boolean
  onGenerate: () => void
  onRegenerate: () => void
  /** What the user has written for the next run. */
  unsent: string
  approving: boolean
  onApprove: ApproveButtonProps['onApprove']
}

export function Actions05({
  s,
  canRegenerate,
  onGenerate,
  onRegenerate,
  unsent,
  approving,
  onApprove,
}: Actions05Props) {
  const { state, busy } = s
  const lacks = useLacks(state.stage)
  const regenerate = canRegenerate && (
    <OnlineButton icon={RefreshCw} disabled={busy} onClick={onRegenerate}>
      Regenerate with feedback
    </OnlineButton>
  )
  switch (state.phase) {
    case 'locked':
      return null
    case 'not_started':
      return (
        <OnlineButton icon={Sparkles} lacks={lacks} disabled={busy} onClick={onGenerate}>
          Plan phases
        </OnlineButton>
      )
    case 'review':
      return (
        <>
          {regenerate}
          <ApproveButton
            s={s}
            label="Approve Build-plan.md"
            busy={busy || !state.plan}
            approving={approving}
            held={approvalHeld(state)}
            unsent={unsent}
            onApprove={onApprove}
          />
        </>
      )
    case 'approved':
      return <ApprovedActions again={regenerate} />
  }
}
