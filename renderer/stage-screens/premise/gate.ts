/** The gate card of stage 01: what the stage waits for in each of its phases. */
import { ShieldCheck } from 'lucide-react'
import type { Stage01View } from '../../../main/stages/definition/premise/records'
import { pad2 } from '../../ui/format'
import type { GateCardProps } from '../../ui/kit'
import {
  approvalNote,
  approvalPhrase,
  failedGate,
  type GateContext,
  leadOn,
  unlockedPhrase,
  unlocksTitle,
} from '../common'

/**
 * Chooses the title and text of one card by taking the first case that applies: a failed run, a
 * document in review that the reader may not approve, then the phase. The order matters, because a
 * failure hides the phase and a reader without the right to approve must not be told to review and
 * approve. The result depends only on the arguments and on the shared phrases; nothing is kept
 * between calls.
 */
export function gateOf(
  state: Pick<Stage01View, 'stage' | 'run' | 'phase' | 'working' | 'spec'>,
  { next, canApprove, agentName, approver, lacks }: GateContext,
): GateCardProps {
  const { stage, run, working, spec } = state
  // While the agent changes the brainstorm, or goes on from it, there is nothing to review.
  const phase = working && state.phase === 'brainstorm_review' ? null : state.phase
  const number = pad2(stage.number)
  const phrase = approvalPhrase(next, canApprove)
  const specVersion = `SPEC.md v${spec?.currentVersion ?? 1}`

  // While the agent works, a status that still says failed is passed over and the card follows the
  // phase.
  if (stage.status === 'failed' && !working) {
    const button =
      phase === 'spec_review' ? 'Try again, or request changes to SPEC.md' : 'Try again from the conversation'
    const way = leadOn(lacks, button)
    // The description comes after the spread, so it wins over one from `failedGate`.
    return {
      ...failedGate({ stage, run }, phrase, way),
      description: `${way}: a new run picks up where this one stopped. ${phrase}`,
    }
  }

  const card = (title: string, description: string): GateCardProps => ({
    icon: ShieldCheck,
    title,
    description,
  })
  // A brainstorm that the agent is working on has the phase null by now and ends in the default
  // card. `spec_review` isn’t cleared, so it keeps its card meanwhile.
  if (!canApprove && (phase === 'spec_review' || phase === 'brainstorm_review')) {
    const document = phase === 'spec_review' ? specVersion : 'The brainstorm'
    const unlocks = next ? ` Approval unlocks stage ${pad2(next.number)}.` : ''
    return card(
      'Waiting for a builder’s approval',
      `${document} is in review. A product builder or an admin approves it; comment on any section to weigh in.${unlocks}`,
    )
  }
  switch (phase) {
    case 'spec_review':
      return card(
        unlocksTitle(next),
        `${specVersion} becomes the input for ${next?.name ?? 'the stages that follow'}. You can still edit it later, but later stages will be marked stale.`,
      )
    case 'brainstorm_review':
      return card(
        'Review the brainstorm',
        `Approving it runs /vask:spec: ${agentName} asks a few more questions and writes SPEC.md from it.`,
      )
    case 'answering':
    case 'spec_questions': {
      const document = phase === 'answering' ? 'brainstorm.md' : 'SPEC.md'
      return card('Answer, then review', `${agentName} writes ${document} from your answers. ${phrase}`)
    }
    default: {
      // Without a note, even an approved stage gets the general card below.
      const note = phase === 'approved' ? approvalNote(stage, approver) : null
      if (note) return card(`Stage ${number} approved`, `${note}. ${unlockedPhrase(next)}`)
      return card(
        'Premise, then SPEC.md',
        `${agentName} asks about the premise, writes brainstorm.md for you to review, then SPEC.md. ${phrase}`,
      )
    }
  }
}
