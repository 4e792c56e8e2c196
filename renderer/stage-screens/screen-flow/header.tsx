/** The head of stage 04: its latest run in a line, its branch, and what its gate waits for. */
import { FileInput, Frame, Import, SquareTerminal } from 'lucide-react'
import type { Stage04View } from '../../../main/stages/design/screen-flow/records'
import { counted } from '../../ui/format'
import { defaultModelLabel, type StageAgent, StageHead, stageModel } from '../common'
import { gateOf } from './gate'
import { designToolOf, inputsOf, unitOf } from './words'

export function Header04({ state }: { state: Stage04View }) {
  const { mode, source, screens, flows } = state
  const tool = designToolOf(state)
  const { one, many } = unitOf(state)
  const inputs = inputsOf(state)
  return (
    <StageHead
      view={state}
      facts={({ agent }) => [
        { icon: SquareTerminal, label: `${tool} via MCP`, title: workDetails(state, tool, agent) },
        inputs.length > 0 && { icon: FileInput, label: `Inputs: ${inputs.join(' · ')}` },
        mode === 'import' && source && { icon: Import, label: `Imported from ${tool}: ${source.label}` },
        screens.length > 0 && {
          icon: Frame,
          label: `${counted(screens.length, one, many)} · ${counted(flows.length, 'flow')}`,
        },
      ]}
      gate={context => gateOf(state, context)}
    />
  )
}

/** Who designs with what, and where: a line each, shown when the mouse rests on the tool’s name. */
function workDetails({ mode, model, working, pen, checkout }: Stage04View, tool: string, agent: StageAgent) {
  const place = pen.document ? `Document: ${pen.document}` : checkout && `Runs in ${checkout}`
  return [
    mode === 'import'
      ? `${agent.product} reads the design through ${tool}’s MCP server`
      : `${agent.product} designs through Pen.dev’s MCP server`,
    `Model: ${stageModel(agent, model, working !== null) ?? defaultModelLabel(agent)}`,
    place,
  ]
    .filter(Boolean)
    .join('\n')
}
