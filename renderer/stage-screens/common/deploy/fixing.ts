/** What the head of a stage says while an agent mends what has failed: nobody else has to do anything. */
import { LoaderCircle } from 'lucide-react'
import type { AutoFixView } from '../../../../main/stages/test-deploy/records'
import type { GateCardProps } from '../../../ui/kit'

export function fixingGate(
  { active, attempts, max }: Pick<AutoFixView, 'active' | 'attempts' | 'max'>,
  agentName: string,
): GateCardProps | null {
  if (!active) return null
  return {
    ...{ icon: LoaderCircle, spin: true, tone: 'accent' },
    title: `${agentName} is fixing this · attempt ${attempts} of ${max}`,
    description: active.activity || 'You don’t have to do anything.',
  }
}
