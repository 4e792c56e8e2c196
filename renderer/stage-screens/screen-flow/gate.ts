/** What the gate of stage 04 waits for. */
import { ShieldCheck } from 'lucide-react'
import type { Stage04View } from '../../../main/stages/design/screen-flow/records'
import { formatDate, pad2 } from '../../ui/format'
import type { GateCardProps } from '../../ui/kit'
import {
  approvalNote,
  approvalPhrase,
  failedGate,
  type GateContext,
  leadOn,
  type Neighbours,
  outdatedGate,
  reviewTitle,
  unlockedPhrase,
} from '../common'
import { isInFigma, unitOf } from './words'

/**
 * `testing` is the number of the stage with the UI tests, or null; it is read only for the words
 * in review.
 */
type GateContext04 = GateContext & Pick<Neighbours, 'testing'>

/** The card that says what the gate waits for, or null while there is nothing to say. */
export function gateOf(state: Stage04View, context: GateContext04): GateCardProps | null {
  const { phase, stage, mode } = state
  // Has to come before `wordsOf`, which goes by the phase alone and would still announce the
  // approval.
  if (phase === 'approved' && stage.stale) {
    const wayOn = mode === 'import' ? 'Import the design again' : 'Regenerate with feedback'
    return outdatedGate(wayOn, 'screens')
  }
  // Only for a failure with nothing to review. When a later run fails in review, the card keeps
  // the words for review, since the earlier screens can still be approved.
  if (phase === 'not_started' && stage.status === 'failed') {
    const phrase = approvalPhrase(context.next, context.canApprove)
    return failedGate(state, phrase, leadOn(context.lacks))
  }

  const words = wordsOf(state, context)
  // Null is passed on as it is, so that no card appears with an icon and no words.
  return words && { icon: ShieldCheck, ...words }
}

type GateWords = Pick<GateCardProps, 'title' | 'description'>

/**
 * There is no default on purpose of type checking: under strict null checks, a phase added to the
 * type without a case here no longer compiles.
 */
function wordsOf(state: Stage04View, context: GateContext04): GateWords | null {
  switch (state.phase) {
    case 'locked':
      return null
    case 'not_started':
      return wordsBefore(state, context)
    case 'review':
      return wordsInReview(state, context)
    case 'approved':
      return wordsOnceApproved(state, context)
  }
}

function wordsBefore({ mode }: Stage04View, { next, canApprove }: GateContext04): GateWords {
  const phrase = approvalPhrase(next, canApprove)
  if (mode === 'import') {
    return {
      title: 'Import, then review',
      description: `Check that every screen came through; states the design lacks must be acknowledged. ${phrase}`,
    }
  }
  return {
    title: 'Design, then check coverage',
    description: `Every feature in scope needs a screen; what’s left out must be acknowledged. ${phrase}`,
  }
}

function wordsInReview(state: Stage04View, { next, canApprove, testing }: GateContext04): GateWords {
  const files = isInFigma(state) ? 'DESIGN.md and the Figma file' : 'design.pen and DESIGN.md'
  // The name stands in mid-sentence, hence the lower case: “Visual identity” becomes “the visual
  // identity”.
  const target = next ? `the ${next.name.toLowerCase()}` : 'the stages that follow'
  const tests = testing === null ? '' : ` and the UI tests in stage ${pad2(testing)}`
  return {
    title: reviewTitle(next, canApprove),
    description: `${files} become the ${unitOf(state).one} inventory for ${target}${tests}.${gapsLeft(state)}`,
  }
}

/**
 * Starts with a space, because it is appended right after a full stop, and is empty without gaps.
 * One gap under the gate mode `approval` gives “ 1 coverage gap needs closing or acknowledging
 * first.”; in other modes the remark on the automatic gate goes before the full stop.
 */
function gapsLeft({ gaps, stage }: Stage04View): string {
  if (!gaps.length) return ''
  const need = gaps.length === 1 ? 'gap needs' : 'gaps need'
  const waits = stage.gateMode === 'approval' ? '' : ' — the template’s automatic gate waits for it'
  return ` ${gaps.length} coverage ${need} closing or acknowledging first${waits}.`
}

function wordsOnceApproved(state: Stage04View, { next, approver }: GateContext04): GateWords | null {
  const { stage } = state
  const title = `Stage ${pad2(stage.number)} approved`
  const { approvedAt, approvedBy } = stage.gate
  // A date without a person means that the gate approved by itself. This is settled first, as the
  // note below is about an approver.
  if (approvedAt && !approvedBy) {
    const date = formatDate(approvedAt, { withYear: true })
    return {
      title: `${title} automatically`,
      description: `The template’s gate continued it on ${date}: every feature in scope has a ${unitOf(state).one}, nothing was left to acknowledge. ${unlockedPhrase(next)}`,
    }
  }
  const note = approvalNote(stage, approver)
  return note === null ? null : { title, description: `${note}. ${unlockedPhrase(next)}` }
}
