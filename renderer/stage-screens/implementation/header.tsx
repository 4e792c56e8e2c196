/** The head of stage 06: facts of its run and of the current phase, and the gate card. */
import { Clock, FileInput, GitBranch, Sparkles, Undo2 } from 'lucide-react'
import type { Stage06View } from '../../../main/stages/build/phases/records'
import { duration, formatCost, relativeTime } from '../../ui/format'
import { type HeaderItem, StatusPill } from '../../ui/kit'
import { defaultModelLabel, Elapsed, StageHead, stageModel, useNeighbours, useStageAgent } from '../common'
import { gateOf } from './gate'
import { useStageInput } from './input'
import { currentPhase, phaseTitle } from './words'

/** How long the current phase took, or how long it has been going on. Null before it starts, and once it is merged. */
function timeOf(state: Stage06View): HeaderItem | null {
  const phase = currentPhase(state)
  if (!phase?.startedAt || phase.status === 'merged') return null
  const { startedAt, finishedAt, status } = phase
  if (status === 'review' && finishedAt) {
    return {
      icon: Clock,
      label: `Built in ${duration(Date.parse(finishedAt) - Date.parse(startedAt))}`,
    }
  }
  return {
    icon: Clock,
    label: (
      <>
        Elapsed <Elapsed since={startedAt} />
      </>
    ),
    title: `${phaseTitle(phase)} started ${relativeTime(startedAt)}`,
  }
}

export function Header06({ state }: { state: Stage06View }) {
  const { projectId, stage, run, totalCostUsd, working, elsewhere, error, checkout, base } = state
  const agent = useStageAgent()
  const { upstream } = useNeighbours()
  // What the stage builds from is read again when it gets another status or another run.
  const inputAsOf = `${stage.status}:${run?.id}`
  const input = useStageInput(projectId, upstream, inputAsOf)
  const model = stageModel(agent, state.model, working !== null) ?? defaultModelLabel(agent)
  const cost = formatCost(totalCostUsd)
  const phase = currentPhase(state)
  /** A later stage has sent the work back, and nobody is mending it now. */
  const isWaitingForFixes = state.phase === 'returned' && !(working || elsewhere || error)
  return (
    <StageHead
      // The head would call it the cost of this run. What the whole stage has cost stands in `runTitle`.
      view={{ ...state, costUsd: 0 }}
      runTitle={cost ? `${agent.product} cost of this stage so far: ${cost}` : undefined}
      badge={isWaitingForFixes && <StatusPill tone="warning" icon={Undo2} label="Returned" />}
      words={{ failed: 'Stopped', interrupted: state.interrupted ? 'Interrupted' : 'Paused' }}
      facts={({ tools }) => [
        {
          icon: Sparkles,
          label: tools,
          title: [`Model: ${model}`, checkout && `Runs in ${checkout}`].filter(Boolean).join('\n'),
        },
        input !== null && { icon: FileInput, label: input },
        timeOf(state),
        phase?.branch != null &&
          phase.status !== 'merged' && {
            icon: GitBranch,
            label: phase.branch,
            mono: true,
            title: `Merges into ${base}`,
          },
      ]}
      gate={context => gateOf(state, { ...context, product: agent.product })}
    />
  )
}
