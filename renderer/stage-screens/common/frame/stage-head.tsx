/** The head of a stage’s screen: its newest run in a line of facts, its branch, and what its gate waits for. */
import { DollarSign, Hash } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Lack } from '../../../../common/who-can'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import type { Stage } from '../../../../main/session/records'
import { useMemberName } from '../../../projects/pipeline/stages/members'
import { stageTools } from '../../../projects/pipeline/stages/rules'
import { useToolStatuses } from '../../../projects/pipeline/stages/tool-statuses'
import { formatCost, toolsLabel } from '../../../ui/format'
import { GateCard, type GateCardProps, type HeaderItem, StageRunHeader, StalePill } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'
import type { StageAgent } from '../agent/agents'
import { useLacks, useStageAgent } from '../agent/stage-agent'
import { OwnCommits } from '../git/own-commits'
import { StageBranch } from '../git/stage-branch'
import { gateName } from '../words'
import styles from './frame.module.css'
import { type Neighbours, useNeighbours } from './neighbours'
import { TurnBadge, type TurnBadgeProps } from './turn-badge'

export interface GateContext {
  next: Pick<Stage, 'number' | 'name'> | null
  canApprove: boolean
  agentName: string
  /** Who has approved the stage, or what is named in their place when its gate has opened by itself. */
  approver: string | null
  /** What is missing here for a new run. */
  lacks: readonly Lack[]
}

interface FactsContext {
  agent: StageAgent
  /** The names of the tools that the stage uses, as "Claude Code + GitHub". */
  tools: string
  approver: string | null
}

interface StageHeadProps {
  view: StageView & { costUsd?: number }
  /** Stands in the place of the stage's own name. */
  title?: string
  /** The tooltip of the run's number. */
  runTitle?: string
  /** The facts between the run's number and its cost. */
  facts: (context: FactsContext) => (HeaderItem | false | null)[]
  /** Whom the run's cost was paid to, where that isn’t the stage’s coding agent. */
  worker?: string
  /** Stands in the place of the badge that says whose turn it is. */
  badge?: ReactNode
  words?: TurnBadgeProps['words']
  /** The facts name the branch already: its line tells only how its way to the base branch has ended. */
  namesBranch?: boolean
  /** What the card beside the facts says of the stage's gate. Null: there is no card. */
  gate: (context: GateContext & Neighbours) => GateCardProps | null
  /** More lines under the facts. */
  children?: ReactNode
}

export function StageHead({
  view,
  title,
  runTitle,
  facts,
  worker,
  badge,
  words,
  namesBranch = false,
  gate,
  children,
}: StageHeadProps) {
  const { stage, projectId, run, costUsd } = view
  const neighbours = useNeighbours()
  const agent = useStageAgent()
  const tools = toolsLabel(stageTools(stage, useToolStatuses(), agent.id))

  const { canApprove } = useStageAccess()
  const member = useMemberName(stage.gate.approvedBy)
  const approver = stage.gate.approvedBy ? member : gateName(stage)
  const lacks = useLacks(stage)
  const card = gate({ ...neighbours, canApprove, agentName: agent.name, approver, lacks })

  const cost = formatCost(costUsd)
  const headerItems = [
    run && { icon: Hash, label: `Run #${run.number}`, title: runTitle },
    ...facts({ agent, tools, approver }),
    cost && { icon: DollarSign, label: cost, title: `${worker ?? agent.product} cost of this run` },
  ]
  return (
    <StageRunHeader
      number={stage.number}
      title={title ?? stage.name}
      badge={
        <>
          {badge || <TurnBadge view={view} words={words} />}
          {stage.stale && <StalePill />}
        </>
      }
      meta={headerItems.filter(item => !!item)}
      gate={card && <GateCard {...card} />}
    >
      {children}
      <StageBranch projectId={projectId} stageNumber={stage.number} onlyEnd={namesBranch} />
      <OwnCommits view={view} className={styles.ownCommits} />
    </StageRunHeader>
  )
}
