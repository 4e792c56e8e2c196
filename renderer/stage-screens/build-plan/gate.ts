/** What the gate of stage 05 waits for. */
import { ShieldCheck } from 'lucide-react'
import { kindOf } from '../../../common/stage-kinds'
import type { Stage } from '../../../main/session/records'
import type { Stage05View } from '../../../main/stages/build/plan/records'
import { counted, pad2 } from '../../ui/format'
import type { GateCardProps } from '../../ui/kit'
import {
  approvalNote,
  approvalPhrase,
  type GateContext,
  outdatedGate,
  reviewTitle,
  unlockedPhrase,
} from '../common'
import { openAssumptions } from './plan'

interface GateContext05 extends Omit<GateContext, 'next'> {
  next: Stage | null
}

/** Null: there is nothing to say. */
export function gateOf(
  { stage, phase, plan }: Pick<Stage05View, 'stage' | 'phase' | 'plan'>,
  { next, canApprove, agentName, approver }: GateContext05,
): GateCardProps | null {
  if (phase === 'approved' && stage.stale) return outdatedGate('Regenerate with feedback', 'plan')
  const card = (title: string, description: string) => ({ icon: ShieldCheck, title, description })
  const note = phase === 'approved' ? approvalNote(stage, approver) : null
  if (note) {
    const open = openAssumptions(plan).length
    const unconfirmed = open ? ` with ${counted(open, 'unconfirmed assumption')}` : ''
    return card(`Stage ${pad2(stage.number)} approved`, `${note}${unconfirmed}. ${unlockedPhrase(next)}`)
  }
  if (phase === 'review') {
    const use =
      next && kindOf(next) === 'implementation'
        ? 'Build-plan.md drives VASK: each phase becomes a feature set and each feature a task list for the coding agent.'
        : `Build-plan.md becomes the input for ${next?.name ?? 'the stages that follow'}.`
    const left = plan?.unplanned.length ?? 0
    const lacking = left ? ` ${counted(left, 'feature')} still ${left === 1 ? 'needs' : 'need'} a phase.` : ''
    return card(reviewTitle(next, canApprove), use + lacking)
  }
  if (phase !== 'not_started') return null
  return card(
    'Plan, then curate',
    `${agentName} splits the features into phases; you move them, confirm the assumptions and approve. ${approvalPhrase(next, canApprove)}`,
  )
}
