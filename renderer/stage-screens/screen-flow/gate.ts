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
  type Neighbours,
  outdatedGate,
  reviewTitle,
  unlockedPhrase,
} from '../common'
import { isInFigma, unitOf } from './words'

type GateContext04 = GateContext & Pick<Neighbours, 'testing'>

/** Null: there is nothing to say. */
export function gateOf(state: Stage04View, context: GateContext04): GateCardProps | null {
  if (state.phase === 'approved' && state.stage.stale) {
    const again = state.mode === 'import' ? 'Import the design again' : 'Regenerate with feedback'
    return outdatedGate(again, 'screens')
  }
  if (state.phase === 'not_started' && state.stage.status === 'failed') {
    return failedGate(state, approvalPhrase(context.next, context.canApprove))
  }
  const words = wordsOf(state, context)
  return words && { icon: ShieldCheck, title: words[0], description: words[1] }
}

function wordsOf(
  state: Stage04View,
  { next, canApprove, approver, testing }: GateContext04,
): [title: string, description: string] | null {
  const { phase, stage, mode, gaps } = state
  const { unit } = unitOf(state)
  if (phase === 'approved') {
    const title = `Stage ${pad2(stage.number)} approved`
    const { approvedAt, approvedBy } = stage.gate
    if (approvedAt && !approvedBy) {
      return [
        `${title} automatically`,
        `The template’s gate continued it on ${formatDate(approvedAt, { withYear: true })}: every feature in scope has a ${unit}, nothing was left to acknowledge. ${unlockedPhrase(next)}`,
      ]
    }
    const note = approvalNote(stage, approver)
    return note === null ? null : [title, `${note}. ${unlockedPhrase(next)}`]
  }
  if (phase === 'review') {
    const files = isInFigma(state) ? 'DESIGN.md and the Figma file' : 'design.pen and DESIGN.md'
    const target = next ? `the ${next.name.toLowerCase()}` : 'the stages that follow'
    const tests = testing === null ? '' : ` and the UI tests in stage ${pad2(testing)}`
    return [
      reviewTitle(next, canApprove),
      `${files} become the ${unit} inventory for ${target}${tests}.${gapsLeft(state)}`,
    ]
  }
  if (phase !== 'not_started') return null
  const phrase = approvalPhrase(next, canApprove)
  return mode === 'import'
    ? [
        'Import, then review',
        `Check that every screen came through; states the design lacks must be acknowledged. ${phrase}`,
      ]
    : [
        'Design, then check coverage',
        `Every feature in scope needs a screen; what’s left out must be acknowledged. ${phrase}`,
      ]

  function gapsLeft({ stage: { gateMode } }: Stage04View): string {
    if (!gaps.length) return ''
    const need = gaps.length === 1 ? 'gap needs' : 'gaps need'
    const waits = gateMode === 'approval' ? '' : ' — the template’s automatic gate waits for it'
    return ` ${gaps.length} coverage ${need} closing or acknowledging first${waits}.`
  }
}
