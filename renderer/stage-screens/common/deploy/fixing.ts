/** What the head of a stage says while an agent mends what has failed. How far it is, and “Stop”, stand at the foot. */
import { LoaderCircle } from 'lucide-react'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import type { AutoFixView } from '../../../../main/stages/test-deploy/records'
import { runIsActive } from '../../../ui/format'
import type { GateCardProps } from '../../../ui/kit'

type Fixed = Pick<StageView, 'run' | 'elsewhere'> & { autoFix: Pick<AutoFixView, 'active'> }

/** Another computer works on a run that has ended only to mend what it has found. */
export const isBeingFixed = ({ autoFix, run, elsewhere }: Fixed): boolean =>
  autoFix.active !== null || (run !== null && !runIsActive(run) && Boolean(elsewhere?.number))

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
