/** The head of stage 01: its latest run in a line, its branch, and what its gate waits for. */
import { Clock, DollarSign, FileInput, Hash, Repeat, SquareTerminal } from 'lucide-react'
import type { Stage } from '../../../main/session/records'
import type { Stage01View } from '../../../main/stages/definition/premise/records'
import { useMemberName } from '../../projects/pipeline/stages/members'
import { stageTools, type ToolStatuses } from '../../projects/pipeline/stages/rules'
import { useToolStatuses } from '../../projects/pipeline/stages/tool-statuses'
import { counted, formatCost, relativeTime, toolsLabel } from '../../ui/format'
import { Badge, GateCard, type HeaderItem, StageRunHeader } from '../../ui/kit'
import { useStageAccess } from '../../ui/session'
import { gateName, type StageAgent, StageBranch, stageModel, useStageAgent } from '../common'
import { gateOf } from './gate'

export function metaOf(state: Stage01View, statuses: ToolStatuses, agent: StageAgent): HeaderItem[] {
  const { stage, run, spec, brainstorm, model, working, checkout, costUsd } = state
  const tools = toolsLabel(stageTools(stage, statuses, agent.id))
  const shownModel = stageModel(agent, model, working !== null)
  const document = spec ?? brainstorm
  const cost = formatCost(costUsd)
  return [
    ...(run ? [{ icon: Hash, label: `Run #${run.number}` }] : []),
    {
      icon: SquareTerminal,
      label: [tools, shownModel].filter(Boolean).join(' · '),
      title: checkout ? `Runs in ${checkout}` : undefined,
    },
    { icon: FileInput, label: 'Input: the project’s premise' },
    ...(spec ? [{ icon: Repeat, label: counted(spec.currentVersion, 'iteration') }] : []),
    ...(document ? [{ icon: Clock, label: `Generated ${relativeTime(document.updatedAt)}` }] : []),
    ...(cost ? [{ icon: DollarSign, label: cost, title: `${agent.product} cost of this run` }] : []),
  ]
}

export function Header({ state, next }: { state: Stage01View; next: Stage | null }) {
  const { stage, projectId } = state
  const agent = useStageAgent()
  const { canApprove } = useStageAccess()
  const member = useMemberName(stage.gate.approvedBy)
  const approver = stage.gate.approvedBy ? member : gateName(stage)
  return (
    <StageRunHeader
      number={stage.number}
      title={stage.name}
      badge={<Badge status={stage.status} />}
      meta={metaOf(state, useToolStatuses(), agent)}
      gate={<GateCard {...gateOf(state, { next, canApprove, agentName: agent.name, approver })} />}
    >
      <StageBranch projectId={projectId} stageNumber={stage.number} />
    </StageRunHeader>
  )
}
