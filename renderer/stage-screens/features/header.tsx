/** The head of stage 02: its latest run in a line, its branch, and what its gate waits for. */
import { Clock, FileInput, Sparkles } from 'lucide-react'
import type { Stage02View } from '../../../main/stages/definition/features/records'
import { relativeTime } from '../../ui/format'
import { StageHead } from '../common'
import { gateOf } from './gate'

export function Header02({ state }: { state: Stage02View }) {
  const { stage, phase, iteration, spec, product, checkout } = state
  return (
    <StageHead
      view={state}
      title={iteration === null ? stage.name : `${stage.name} for iteration ${iteration}`}
      facts={({ tools }) => [
        { icon: Sparkles, label: tools, title: checkout ? `Runs in ${checkout}` : undefined },
        spec && {
          icon: FileInput,
          label: `Input: SPEC.md v${spec.currentVersion} (${spec.approval === 'approved' ? 'approved' : 'pending approval'})`,
        },
        // Before an iteration has a list, the document is that of the one before.
        product &&
          phase !== 'not_started' && { icon: Clock, label: `Generated ${relativeTime(product.updatedAt)}` },
      ]}
      gate={context => gateOf(state, context)}
    />
  )
}
