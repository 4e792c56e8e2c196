/** The gate card of stage 05: what the stage waits for. */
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

/**
 * The phase of the stage decides which card is shown, and the checks run in a fixed order: an
 * outdated approval first, then a valid one, then the review, then a stage that hasn’t begun.
 * Texts about what follows adapt to the next stage, which may be null here.
 */
interface GateContext05 extends Omit<GateContext, 'next'> {
  next: Stage | null
}

/** Null when there is nothing to say: the card isn’t shown then. */
export function gateOf(
  { stage, phase, plan }: Pick<Stage05View, 'stage' | 'phase' | 'plan'>,
  { next, canApprove, agentName, approver }: GateContext05,
): GateCardProps | null {
  // Must come before the approval note, or an outdated plan would be presented as simply approved.
  if (phase === 'approved' && stage.stale) return outdatedGate('Regenerate with feedback', 'plan')

  const card = (title: string, description: string) => ({ icon: ShieldCheck, title, description })
  const note = phase === 'approved' ? approvalNote(stage, approver) : null
  if (note) {
    // An approval can leave assumptions open. With one open, the note continues "with 1
    // unconfirmed assumption".
    const openCount = openAssumptions(plan).length
    const unconfirmed = openCount ? ` with ${counted(openCount, 'unconfirmed assumption')}` : ''
    return card(`Stage ${pad2(stage.number)} approved`, `${note}${unconfirmed}. ${unlockedPhrase(next)}`)
  }
  if (phase === 'review') {
    const purpose =
      next && kindOf(next) === 'implementation'
        ? 'Build-plan.md drives VASK: each phase becomes a feature set and each feature a task list for the coding agent.'
        : `Build-plan.md becomes the input for ${next?.name ?? 'the stages that follow'}.`
    return card(reviewTitle(next, canApprove), purpose + unplannedNote(plan?.unplanned.length ?? 0))
  }
  // The remaining phases end without a card, and so does an approved stage that has no note.
  if (phase !== 'not_started') return null
  return card(
    'Plan, then curate',
    `${agentName} splits the features into phases; you move them, confirm the assumptions and approve. ${approvalPhrase(next, canApprove)}`,
  )
}

/**
 * The text starts with a space because it is appended to a finished sentence. 0 adds nothing, 1
 * gives "1 feature still needs a phase.", 2 gives "2 features still need a phase."
 */
function unplannedNote(count: number): string {
  if (!count) return ''
  return ` ${counted(count, 'feature')} still ${count === 1 ? 'needs' : 'need'} a phase.`
}
