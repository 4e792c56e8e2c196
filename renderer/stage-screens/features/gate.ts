/** The gate card of stage 02: what the stage waits for, or why it has stopped. */
import { Pause, ShieldAlert, ShieldCheck } from 'lucide-react'
import type { Stage02View } from '../../../main/stages/definition/features/records'
import { pad2 } from '../../ui/format'
import type { GateCardProps } from '../../ui/kit'
import {
  approvalNote,
  approvalPhrase,
  failedGate,
  type GateContext,
  leadOn,
  type Neighbours,
  reviewTitle,
  unlockedPhrase,
} from '../common'

/**
 * `gateOf` hands the whole context on to `textsOf`, which is where `premise` and `scope` are read.
 * `premise` may be null, and `scope` may be empty: both have a wording of their own there.
 */
type GateContext02 = GateContext & Pick<Neighbours, 'premise' | 'scope'>

/** "a", "a and b", "a, b and c" */
export const listed = (items: readonly string[]) =>
  items.length > 1 ? `${items.slice(0, -1).join(', ')} and ${items.at(-1)}` : (items[0] ?? '')

/** Null when there is nothing to say: the card isn’t shown then. */
export function gateOf(state: Stage02View, context: GateContext02): GateCardProps | null {
  // Cases are tried from the most specific down and the first match wins. The three early returns
  // below each require that nothing is working, so during a run the card comes from `textsOf`
  // alone.
  const { stage, phase, working, failure, features, run } = state
  const phrase = approvalPhrase(context.next, context.canApprove)
  const number = pad2(stage.number)

  // Tested before the `failed` status, so a run that broke off gets this card even if the stage
  // also counts as failed.
  if (failure === 'interrupted' && !working) {
    const isCanceled = run?.status === 'canceled'
    const cause = isCanceled ? 'The run was stopped' : 'Plovin wasn’t running when this generation ended'
    return {
      tone: 'warning',
      icon: Pause,
      title: `Stage ${number} interrupted`,
      description: `${cause}. ${leadOn(context.lacks)}: a new run picks up from here. ${phrase}`,
    }
  }
  if (stage.status === 'failed' && !working) {
    // With a list on screen the user can give feedback on it. Without one, trying again is the
    // only offer.
    const button = features.length ? 'Regenerate with feedback, or try again' : 'Try again'
    return failedGate(state, phrase, leadOn(context.lacks, button))
  }
  // Has to come before `textsOf`: the phase is still `review` here, so the normal review text
  // would be shown although the stage’s status is back at `not_started`.
  if (phase === 'review' && stage.status === 'not_started' && !working) {
    return {
      tone: 'warning',
      icon: ShieldAlert,
      title: 'Regeneration stopped',
      description: `The list stays as it was. Regenerate with feedback to put it back in review. ${phrase}`,
    }
  }

  const texts = textsOf(state, context, phrase)
  if (!texts) return null
  const [title, description] = texts
  // Staleness changes the look and not just the words. A stage that isn’t stale sets no tone at
  // all.
  const look = stage.stale ? ({ tone: 'warning', icon: ShieldAlert } as const) : { icon: ShieldCheck }
  return { ...look, title, description }
}

/** What the card says when nothing has failed. Null: nothing. */
function textsOf(
  { stage, phase, spec, iteration }: Stage02View,
  { next, canApprove, agentName, approver, premise, scope }: GateContext02,
  phrase: string,
): [title: string, description: string] | null {
  // Must precede the plain stale case, which would match as well and ask for a regeneration while
  // the SPEC still waits for approval.
  if (stage.stale && spec && spec.approval !== 'approved') {
    const inStage = premise === null ? '' : ` in stage ${pad2(premise)}`
    return [
      'SPEC.md changed',
      `SPEC.md v${spec.currentVersion} is waiting for approval${inStage}. Approve it there, then regenerate the feature list from it.`,
    ]
  }
  if (stage.stale) {
    return [
      'SPEC.md changed after approval',
      'Regenerate with feedback to bring the feature list up to date. Later stages stay stale until you approve again.',
    ]
  }
  // An approved stage without a note falls through to the `not_started` check further down, which
  // returns null, so no card is shown.
  const note = phase === 'approved' ? approvalNote(stage, approver) : null
  if (note) return [`Stage ${pad2(stage.number)} approved`, `${note}. ${unlockedPhrase(next)}`]
  if (phase === 'review') {
    // `listed` gives an empty string for an empty list, which would leave “for” dangling, hence
    // the second wording. Three entries a, b and c read “for a, b and c”.
    const scopedStages = scope.length ? `for ${listed(scope)}` : 'of the stages that follow'
    return [
      reviewTitle(next, canApprove),
      `Included features define the scope ${scopedStages}. Excluded ones are kept in the backlog.`,
    ]
  }
  if (phase !== 'not_started') return null
  const proposal =
    iteration === null
      ? `${agentName} proposes the features`
      : `${agentName} proposes what iteration ${iteration} adds — the features already shipped stay out of the list`
  return ['Generate, then curate', `${proposal}; you include or exclude them. ${phrase}`]
}
