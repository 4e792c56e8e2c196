/** The head of stage 05: its latest run in a line, its branch, and what its gate waits for. */
import { CalendarRange, FileInput, Sparkles, Zap } from 'lucide-react'
import type { Stage } from '../../../main/session/records'
import type { Stage05View } from '../../../main/stages/build/plan/records'
import { counted, pad2 } from '../../ui/format'
import { defaultModelLabel, StageHead, stageModel } from '../common'
import { gateOf } from './gate'
import { inputsOf } from './plan'

interface Header05Props {
  state: Stage05View
  next: Stage | null
  /** Whose result the plan is made from. */
  upstream: Stage | null
}

export function Header05({ state, next, upstream }: Header05Props) {
  const { run, plan, model, working, checkout } = state
  const inputs = inputsOf(state).join(' · ')
  return (
    <StageHead
      view={state}
      next={next}
      facts={({ agent, tools }) => [
        run?.trigger === 'auto' && {
          icon: Zap,
          label: `Started automatically${upstream ? ` after stage ${pad2(upstream.number)}` : ''}`,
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
      gate={context => gateOf(state, { ...context, next })}
    />
  )
}
