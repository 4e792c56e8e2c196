/** What the head of a stage says while an agent mends what has failed. The stage's foot says how far it is, and can stop it. */
import { LoaderCircle } from 'lucide-react'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import type { AutoFixView } from '../../../../main/stages/test-deploy/records'
import { runIsActive } from '../../../ui/format'
import type { GateCardProps } from '../../../ui/kit'

type Fixed = Pick<StageView, 'run' | 'elsewhere'> & { autoFix: Pick<AutoFixView, 'active'> }

/** Whether an agent mends something, here or on another computer. */
export function isBeingFixed({ autoFix, run, elsewhere }: Fixed): boolean {
  if (autoFix.active !== null) return true
  // The only work that another computer claims a run for after its end is to mend what it has found. The number of a claim is
  // never 0: that stands for a computer that deploys, and has claimed no run for it.
  const hasEnded = run !== null && !runIsActive(run)
  return hasEnded && Boolean(elsewhere?.number)
}

export function fixingGate(state: Fixed, agentName: string): GateCardProps | null {
  if (!isBeingFixed(state)) return null
  return {
    icon: LoaderCircle,
    spin: true,
    tone: 'accent',
    title: `${state.autoFix.active ? agentName : 'An agent'} is fixing this`,
    description: 'You don’t have to do anything.',
  }
}
