/** The head of stage 05: facts of its latest run and of the plan, and the gate card. */
import { CalendarRange, FileInput, Sparkles, Zap } from 'lucide-react'
import type { Stage05View } from '../../../main/stages/build/plan/records'
import { counted, pad2 } from '../../ui/format'
import { defaultModelLabel, StageHead, stageModel, useNeighbours } from '../common'
import { gateOf } from './gate'
import { inputsOf } from './plan'

/**
 * The view’s state is turned into a list of facts for StageHead, which calls back with the agent
 * and its tools, and with the context that gateOf needs for the card. A fact that doesn’t apply
 * becomes a falsy entry in the list instead of a label.
 */
export function Header05({ state }: { state: Stage05View }) {
  const { upstream } = useNeighbours()
  const { run, plan, model, working, checkout } = state
  // For example "PRODUCT.md v2 · DESIGN.md v1". Without any input the string is empty and the fact
  // is left out.
  const inputs = inputsOf(state).join(' · ')
  // Without an upstream stage the label is just "Started automatically".
  const afterStage = upstream ? ` after stage ${pad2(upstream.number)}` : ''
  return (
    <StageHead
      view={state}
      facts={({ agent, tools }) => [
        run?.trigger === 'auto' && {
          icon: Zap,
          label: `Started automatically${afterStage}`,
        },
        {
          icon: Sparkles,
          label: tools,
          title: [
            `Model: ${stageModel(agent, model, working !== null) ?? defaultModelLabel(agent)}`,
            checkout && `Runs in ${checkout}`,
          ]
            .filter(Boolean)
            .join('\n'),
        },
        inputs !== '' && { icon: FileInput, label: `Inputs: ${inputs}` },
        plan && {
          icon: CalendarRange,
          label: `${counted(plan.phases.length, 'phase')} · ${counted(plan.weeks, 'week')}`,
        },
      ]}
      gate={context => gateOf(state, context)}
    />
  )
}
