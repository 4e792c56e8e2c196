/** The head of stage 02: facts of its latest run, and the gate card. */
import { Clock, FileInput, Sparkles } from 'lucide-react'
import type { Stage02View } from '../../../main/stages/definition/features/records'
import { relativeTime } from '../../ui/format'
import { StageHead } from '../common'
import { gateOf } from './gate'

export function Header02({ state }: { state: Stage02View }) {
  const { stage, phase, iteration, spec, product, checkout } = state
  const specState = spec?.approval === 'approved' ? 'approved' : 'pending approval'
  return (
    <StageHead
      view={state}
      title={iteration === null ? stage.name : `${stage.name} for iteration ${iteration}`}
      facts={({ tools }) => [
        { icon: Sparkles, label: tools, title: checkout ? `Runs in ${checkout}` : undefined },
        spec && {
          icon: FileInput,
          label: `Input: SPEC.md v${spec.currentVersion} (${specState})`,
        },
        // As long as a new iteration has no list, `product` is the document of the last iteration.
        product &&
          phase !== 'not_started' && { icon: Clock, label: `Generated ${relativeTime(product.updatedAt)}` },
      ]}
      gate={context => gateOf(state, context)}
    />
  )
}
