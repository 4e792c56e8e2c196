/** What the gate of stage 03 waits for. */
import { ShieldCheck } from 'lucide-react'
import type { Stage } from '../../../main/session/records'
import type { ShownDirection, Stage03View } from '../../../main/stages/design/identity/records'
import { pad2, uncapitalized } from '../../ui/format'
import type { GateCardProps } from '../../ui/kit'
import {
  approvalNote,
  approvalPhrase,
  failedGate,
  type GateContext,
  leadOn,
  outdatedGate,
  reviewTitle,
  unlockedPhrase,
} from '../common'
import { regenerateLabel } from './engines'

/**
 * `next` is narrowed to the three fields that the texts need, so that a test can pass a plain
 * object. It is null when no stage follows.
 */
interface GateContext03 extends Omit<GateContext, 'next'> {
  next: Pick<Stage, 'number' | 'name' | 'tools'> | null
}

type GateState = Pick<Stage03View, 'stage' | 'run' | 'phase' | 'mode' | 'selected' | 'kit'> & {
  directions: readonly Pick<ShownDirection, 'id' | 'name' | 'imageBy'>[]
}

/** The card that says what the gate waits for, or null while the stage is locked. */
export function gateOf(
  { stage, run, phase, mode, selected, kit, directions }: GateState,
  { next, canApprove, approver, lacks }: Omit<GateContext03, 'agentName'>,
): GateCardProps | null {
  const card = (title: string, description: string) => ({ icon: ShieldCheck, title, description })
  // Undefined when nothing is selected, and also when the id isn’t among the directions. The cases
  // below handle both alike.
  const selectedDirection = directions.find(({ id }) => id === selected)
  // There is no default on purpose to lean on: a new phase needs a case here, or the function ends
  // without a card.
  switch (phase) {
    case 'locked':
      return null
    case 'not_started': {
      const phrase = approvalPhrase(next, canApprove)
      // Comes before the mode is looked at, so a failed brand kit gets this card, too. A rework
      // that fails while the phase is “review” never gets here and keeps the review card.
      if (stage.status === 'failed') return failedGate({ stage, run }, phrase, leadOn(lacks))
      if (mode === 'brand_kit') {
        return card(
          'Your brand, then review',
          `What you upload is kept as it is; only the rest is generated. ${phrase}`,
        )
      }
      return card(
        'Brief, then pick a direction',
        `Fill in what you know — blanks are inferred from SPEC.md. ${phrase}`,
      )
    }
    case 'review': {
      // Begins with a space because it is put directly behind a full stop.
      const whatIsLeft = selectedDirection ? '' : ' Pick a logo direction to approve.'
      return card(
        reviewTitle(next, canApprove),
        `The selected mark and styleguide.md become design tokens for ${userOfTokens(next)}.${whatIsLeft}`,
      )
    }
    case 'approved': {
      // Has to come before the approval note: an outdated stage is still in the phase “approved”.
      if (stage.stale) return outdatedGate(regenerateLabel({ kit }), 'identity')
      const note = approvalNote(stage, approver) ?? 'Approved'
      // For stage 3 with B picked: “Stage 03 approved”, and a note that goes on “ with Direction B
      // · Night watch.”
      return card(
        `Stage ${pad2(stage.number)} approved`,
        `${note}${withLogo(selectedDirection)}. ${unlockedPhrase(next)}`,
      )
    }
  }
}

/** "the screen flow in Pen.dev": what will be made with the tokens. */
function userOfTokens(next: GateContext03['next']): string {
  if (!next) return 'the stages that follow'
  const name = `the ${uncapitalized(next.name)}`
  return next.tools.includes('pen_dev') ? `${name} in Pen.dev` : name
}

function withLogo(direction: GateState['directions'][number] | undefined): string {
  if (!direction) return ''
  // Checked first, because an uploaded logo also has an id and a name, such as A and “Tidewatch”,
  // which would otherwise be shown.
  if (direction.imageBy === 'upload') return ' with your logo'
  return ` with Direction ${direction.id} · ${direction.name}`
}
