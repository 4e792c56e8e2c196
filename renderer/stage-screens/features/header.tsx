/** The head of stage 02: its latest run in a line, its branch, and what its gate waits for. */
import { Clock, DollarSign, FileInput, Hash, Pause, Sparkles } from 'lucide-react'
import type { Stage } from '../../../main/session/records'
import type { Stage02View } from '../../../main/stages/definition/features/records'
import { useMemberName } from '../../projects/pipeline/stages/members'
import { stageTools, type ToolStatuses } from '../../projects/pipeline/stages/rules'
import { useToolStatuses } from '../../projects/pipeline/stages/tool-statuses'
import { formatCost, relativeTime, toolsLabel } from '../../ui/format'
import { Badge, GateCard, type HeaderItem, StageRunHeader, StalePill, StatusPill } from '../../ui/kit'
import { useStageAccess } from '../../ui/session'
import { gateName, type StageAgent, StageBranch, useStageAgent } from '../common'
import { gateOf } from './gate'

export function metaOf02(state: Stage02View, statuses: ToolStatuses, agent: StageAgent): HeaderItem[] {
  const { stage, run, spec, product, checkout, costUsd } = state
  const cost = formatCost(costUsd)
  return [
    ...(run ? [{ icon: Hash, label: `Run #${run.number}` }] : []),
    {
      icon: Sparkles,
      label: toolsLabel(stageTools(stage, statuses, agent.id)),
      title: checkout ? `Runs in ${checkout}` : undefined,
    },
    ...(spec
      ? [
          {
            icon: FileInput,
            label: `Input: SPEC.md v${spec.currentVersion} (${spec.approval === 'approved' ? 'approved' : 'pending approval'})`,
          },
        ]
      : []),
    ...(product ? [{ icon: Clock, label: `Generated ${relativeTime(product.updatedAt)}` }] : []),
    ...(cost ? [{ icon: DollarSign, label: cost, title: `${agent.product} cost of this run` }] : []),
  ]
}

function RunBadge({ state: { stage, working, failure } }: { state: Stage02View }) {
  if (working) return <Badge status="running" />
  if (failure === 'interrupted') return <StatusPill tone="warning" icon={Pause} label="Interrupted" />
  return <Badge status={stage.status} />
}

export interface Header02Props {
  state: Stage02View
  next: Stage | null
  scope: readonly string[]
  premise: number | null
}

export function Header02({ state, next, scope, premise }: Header02Props) {
  const { stage, iteration, projectId } = state
  const agent = useStageAgent()
  const { canApprove } = useStageAccess()
  const member = useMemberName(stage.gate.approvedBy)
  const approver = stage.gate.approvedBy ? member : gateName(stage)
  const gate = gateOf(state, { next, canApprove, agentName: agent.name, approver, premise, scope })
  return (
    <StageRunHeader
      number={stage.number}
      title={iteration === null ? stage.name : `${stage.name} for iteration ${iteration}`}
      badge={
        <>
          <RunBadge state={state} />
          {stage.stale && <StalePill />}
        </>
      }
      meta={metaOf02(state, useToolStatuses(), agent)}
      gate={gate && <GateCard {...gate} />}
    >
      <StageBranch projectId={projectId} stageNumber={stage.number} />
    </StageRunHeader>
  )
}
