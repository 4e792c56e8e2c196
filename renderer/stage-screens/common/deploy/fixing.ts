/** What the head of a stage says while an agent mends what has failed. How far it is, and “Stop”, stand at the foot. */
import { LoaderCircle } from 'lucide-react'
import type { AutoFixView } from '../../../../main/stages/test-deploy/records'
import type { GateCardProps } from '../../../ui/kit'

export function fixingGate({ active }: Pick<AutoFixView, 'active'>, agentName: string): GateCardProps | null {
  if (!active) return null
  return {
    ...{ icon: LoaderCircle, spin: true, tone: 'accent' },
    title: `${agentName} is fixing this`,
    description: 'You don’t have to do anything.',
  }
}
