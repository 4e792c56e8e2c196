/** The middle of the screen before anything is built: it tells what will happen, or what the stage waits for. */
import { Hammer, Lock } from 'lucide-react'
import type { Stage06View } from '../../../../main/stages/build/phases/records'
import { stageAgent, stageTools } from '../../../projects/pipeline/stages/rules'
import { useToolStatuses } from '../../../projects/pipeline/stages/tool-statuses'
import { counted, pad2, toolName, toolsLabel } from '../../../ui/format'
import { EmptyState } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { Lacks, LockedStage, OpenStage, useLacks, useNeighbours } from '../../common'
import { StartButton } from '../actions'
import type { LoadedStage06 } from '../use-stage06'
import { phaseTitle } from '../words'
import { BuildError, type BuildErrorProps } from './build-error'
import styles from './start.module.css'

/**
 * The type of onSkip is taken from the error notice, because the callback is handed on to it
 * unchanged.
 */
interface BeginningProps extends Pick<BuildErrorProps, 'onSkip'> {
  handle: LoadedStage06
}

/**
 * Chooses between explaining why nothing can be built and offering the start. The special cases
 * return early, so what follows deals with a stage that could run, is blocked by an error or is at
 * work elsewhere.
 */
export function Beginning({ handle, onSkip }: BeginningProps) {
  const { stage, phase, unplanned, singlePhase, elsewhere, error } = handle.state
  // Called before the early returns, since React needs the same hooks in the same order on every
  // render.
  const lacks = useLacks(stage)
  // The phase is checked too, so a stage that has moved past “not_started” isn’t covered by the
  // message about an unplanned iteration.
  if (unplanned && phase === 'not_started') return <Unplanned {...unplanned} />
  if (phase === 'locked') return <Locked singlePhase={singlePhase} />
  if (phase === 'approved') {
    return (
      <EmptyState
        icon={Hammer}
        title="Nothing was built here"
        description="The stage was approved without any phase."
      />
    )
  }
  // An error takes the place of the steps and also withholds the start button, as the error notice
  // brings its own button to retry. Work elsewhere withholds the button too. Anything lacking is
  // shown instead of the button, and mending it starts the stage directly.
  return (
    <div className={styles.start}>
      <Plan state={handle.state} />
      {error === null ? (
        <Steps state={handle.state} />
      ) : (
        <BuildError handle={handle} onSkip={onSkip} className={styles.error} />
      )}
      {error === null && !elsewhere && (
        <StageActionsGuard>
          {lacks.length ? <Lacks lacks={lacks} onMended={handle.start} /> : <StartButton handle={handle} />}
        </StageActionsGuard>
      )}
    </div>
  )
}

/**
 * With a plan, the text names the stage that has to plan this iteration and links to it. If the
 * plan doesn’t say where it came from, the previous iteration is assumed: in iteration 3 it reads
 * “from iteration 2”. Without a plan there is no single stage to name, so the link is left out.
 */
function Unplanned({ iteration, plan }: NonNullable<Stage06View['unplanned']>) {
  return (
    <EmptyState
      icon={Lock}
      title={`Nothing planned for iteration ${iteration} yet`}
      description={
        plan
          ? `${plan.artifactName} is from iteration ${plan.fromIteration ?? iteration - 1}, and its phases are already built. This stage starts once ${pad2(plan.number)} · ${plan.name} plans iteration ${iteration}.`
          : `The stages before this one are carried over from the last iteration, and what they describe is already built. This stage starts once one of them runs again in iteration ${iteration}.`
      }
      actions={plan && <OpenStage number={plan.number} />}
    />
  )
}

function Locked({ singlePhase }: { singlePhase: boolean }) {
  const { upstream } = useNeighbours()
  // Without an earlier stage there is nothing to approve, so the text explains the template
  // instead of pointing to a stage. This check also makes upstream usable below.
  if (!upstream) {
    return (
      <EmptyState
        icon={Lock}
        title="Nothing to build from"
        description="The MVP is built from an approved Build-plan.md, and this project’s template has no stage that writes one."
      />
    )
  }
  // A single-phase template has no build plan to mention, so the text names the SPEC and design as
  // its source.
  const source = singlePhase
    ? 'It’s built in one phase from the approved SPEC and design.'
    : 'The MVP is built phase by phase from the approved Build-plan.md.'
  return (
    <LockedStage number={upstream.number}>
      {source} Approve {upstream.name} to unlock this stage.
    </LockedStage>
  )
}

/** What is about to be built. */
function Plan({ state: { stage, phases, base, singlePhase } }: { state: Stage06View }) {
  // Built even when there are no phases, but the next line then discards it, so “0 phases” is
  // never shown. Two phases give their count followed by both titles, separated by a comma.
  const namedPhases = `${counted(phases.length, 'phase')} from Build-plan.md: ${phases.map(phaseTitle).join(', ')}.`
  const source = phases.length ? namedPhases : 'The phases come from the approved Build-plan.md.'
  // The single-phase text doesn’t use the source at all, because it would mention a Build-plan.md
  // that such a template lacks.
  return (
    <EmptyState
      icon={Hammer}
      title={`Build the MVP with ${toolsLabel(stageTools(stage, useToolStatuses()))}`}
      description={
        singlePhase
          ? `This template has no build plan: everything is built in one phase — each screen or section of the design becomes a feature. The next stage starts once it is merged into ${base}.`
          : `${source} The next stage starts once every phase is merged into ${base}.`
      }
      className={styles.plan}
    />
  )
}

/** What happens in each phase, and where. */
function Steps({ state: { stage, checkout, repository, settings } }: { state: Stage06View }) {
  // Resolved from the stage’s tools and their current statuses, so the steps name the agent that
  // would do the work at present.
  const agent = toolName(stageAgent(stage.tools, useToolStatuses()))
  // The titles double as React keys in the list below, so they have to stay distinct.
  const steps = [
    [
      'Branch',
      'Each phase runs on its own branch, cut from the project’s branch with the earlier phases merged.',
    ],
    ['VASK tasks', `${agent} writes the phase’s VASK feature specs and tasks (.vask/features, .vask/tasks).`],
    [
      'Build',
      'It implements the tasks one by one — tests, lint and typecheck included. Plovin commits and pushes each one.',
    ],
    [
      'Review',
      'The phase ends with a pull request you approve; approving merges it and starts the next phase.',
    ],
  ] as const
  // The line under the steps tells where the work runs: in the local checkout if there is one,
  // otherwise in a clone. Draft pull requests and green checks are mentioned when their settings
  // are on.
  return (
    <>
      <ol className={styles.steps}>
        {steps.map(([title, text]) => (
          <li key={title} className={styles.step}>
            <strong>{title}</strong>
            <p>{text}</p>
          </li>
        ))}
      </ol>
      <p className={styles.where}>
        {checkout ? `Runs in ${checkout}` : `Runs in a clone of ${repository}`}
        {settings.draftPullRequests && ' · draft pull requests'}
        {settings.requireGreenChecks && ' · merges need green checks'}
      </p>
    </>
  )
}
