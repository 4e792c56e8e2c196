/** What takes the place of the plan before there is one, while the agent writes it, and when that has failed. */
import { CalendarRange, Lock } from 'lucide-react'
import type { Stage05View } from '../../../main/stages/build/plan/records'
import { EmptyState } from '../../ui/kit'
import {
  AgentProgress,
  FirstRun,
  LockedStage,
  runEndedTitle,
  StepFailure,
  useLacks,
  useStageAgent,
} from '../common'
import { inputNames } from './plan'
import type { LoadedStage05 } from './use-stage05'

/**
 * PlanEmpty chooses what stands in for a missing plan: progress while the agent works, the reason
 * when the stage is locked, and otherwise the invitation to start, with the last failure if there
 * was one. PlanProgress and PlanError are exported too, because the screen also uses them when a
 * plan is already there.
 */
export function PlanProgress({ handle }: { handle: LoadedStage05 }) {
  const { name } = useStageAgent()
  // Undefined when nothing is working, which leads to the texts for a first plan.
  const isRegenerating = handle.state.working?.regenerating
  return (
    <AgentProgress
      handle={handle}
      title={`${name} is ${isRegenerating ? 'regenerating the build plan' : 'planning the build phases'}`}
    >
      {isRegenerating ? (
        'It starts from the plan as you left it — your moves, edits and confirmed assumptions — and applies your feedback. The plan unlocks when it’s done.'
      ) : (
        <>
          It reads {inputNames(handle.state)} and writes <code>.vask/specs/build-plan.json</code>. This
          usually takes a minute or two.
        </>
      )}
    </AgentProgress>
  )
}

interface PlanEmptyProps {
  handle: LoadedStage05
  onGenerate: () => void
}

/**
 * The order of the checks counts: a working agent comes before a locked stage, and only what is
 * neither gets the button to start.
 */
export function PlanEmpty({ handle, onGenerate }: PlanEmptyProps) {
  const { product } = useStageAgent()
  const { stage, working, phase, error } = handle.state
  // Called before the early returns, because React needs the same hooks in the same order on every
  // render.
  const lacks = useLacks(stage)
  if (working) {
    // The status role lets screen readers announce the progress without moving the focus.
    return (
      <div role="status">
        <PlanProgress handle={handle} />
      </div>
    )
  }
  if (phase === 'locked') return <Locked state={handle.state} />
  return (
    <FirstRun
      handle={handle}
      icon={CalendarRange}
      title="Plan the build phases"
      description={`${product} reads ${inputNames(handle.state)} and splits the features in scope into phases, with weeks, exit criteria, risks and the assumptions it makes. You move features between phases, confirm the assumptions, then approve Build-plan.md.`}
      lacks={lacks}
      label="Plan phases"
      onStart={onGenerate}
      failure={error !== null && <PlanError handle={handle} stacked />}
    />
  )
}

/**
 * Two kinds of locked: without a pending stage there is nothing the user could approve to get
 * further, so no stage is named. With one, the text names the stage whose approval unlocks this
 * one.
 */
function Locked({ state: { pendingStage, featuresDoc } }: { state: Stage05View }) {
  if (!pendingStage) {
    return (
      <EmptyState
        icon={Lock}
        title="Nothing to plan from"
        description={`The build plan is made from an approved ${featuresDoc}, SPEC.md or DESIGN.md, and this project’s template has no stage that writes one.`}
      />
    )
  }
  const { number, name } = pendingStage
  return (
    <LockedStage number={number}>
      The build plan is made from the approved {featuresDoc} and DESIGN.md. Approve {name} to unlock this
      stage.
    </LockedStage>
  )
}

/** `stacked`: the error takes the place of the plan, and has its buttons under the text. */
export function PlanError({ handle, stacked }: { handle: LoadedStage05; stacked?: boolean }) {
  // `lead` goes along with `stacked`: both are set where the error stands in for the plan, and
  // neither where it appears above an existing one.
  return <StepFailure handle={handle} title={runEndedTitle(handle.state)} stacked={stacked} lead={stacked} />
}
