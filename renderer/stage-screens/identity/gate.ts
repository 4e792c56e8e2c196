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
  outdatedGate,
  reviewTitle,
  unlockedPhrase,
} from '../common'
import { regenerateLabel } from './engines'

interface GateContext03 extends Omit<GateContext, 'next'> {
  next: Pick<Stage, 'number' | 'name' | 'tools'> | null
}

type Gated = Pick<Stage03View, 'stage' | 'run' | 'phase' | 'mode' | 'selected' | 'kit'> & {
  directions: readonly Pick<ShownDirection, 'id' | 'name' | 'imageBy'>[]
}

/** Null: there is nothing to say. */
export function gateOf(
  { stage, run, phase, mode, selected, kit, directions }: Gated,
  { next, canApprove, approver }: Pick<GateContext03, 'next' | 'canApprove' | 'approver'>,
): GateCardProps | null {
  const card = (title: string, description: string) => ({ icon: ShieldCheck, title, description })
  const picked = directions.find(({ id }) => id === selected)
  switch (phase) {
    case 'locked':
      return null
    case 'not_started': {
      if (stage.status === 'failed') return failedGate({ stage, run }, approvalPhrase(next, canApprove))
      const [title, text] =
        mode === 'brand_kit'
          ? ['Your brand, then review', 'What you upload is kept as it is; only the rest is generated.']
          : ['Brief, then pick a direction', 'Fill in what you know — blanks are inferred from SPEC.md.']
      return card(title, `${text} ${approvalPhrase(next, canApprove)}`)
    }
    case 'review': {
      const target = next
        ? `the ${uncapitalized(next.name)}${next.tools.includes('pen_dev') ? ' in Pen.dev' : ''}`
        : 'the stages that follow'
      const open = picked ? '' : ' Pick a logo direction to approve.'
      return card(
        reviewTitle(next, canApprove),
        `The selected mark and styleguide.md become design tokens for ${target}.${open}`,
      )
    }
    case 'approved': {
      if (stage.stale) return outdatedGate(regenerateLabel({ kit }), 'identity')
      const withLogo = picked
        ? picked.imageBy === 'upload'
          ? ' with your logo'
          : ` with Direction ${picked.id} · ${picked.name}`
        : ''
      const note = approvalNote(stage, approver) ?? 'Approved'
      return card(`Stage ${pad2(stage.number)} approved`, `${note}${withLogo}. ${unlockedPhrase(next)}`)
    }
  }
}
