// Names the branches of phases, and words the messages of commits on them.

import type { CheckoutHandle } from '../commands/git'
import { branchOf, joinParagraphs, oneLine, trailers } from '../stage-branches/names'
import type { StageTarget } from '../stage-branches/records'
import type { PhaseCommitMessage, PhaseTarget } from './records'

/** "2 · Auth & billing" */
export const phaseLabel = ({ number, name }: PhaseTarget['phase']): string => `${number} · ${oneLine(name)}`

/** The phase's branch. It is named like that of a stage called "phase 2 auth & billing". */
export const phaseBranchOf = (
  handle: CheckoutHandle,
  { project, stage, phase }: Pick<PhaseTarget, 'project' | 'stage' | 'phase'>,
): Promise<string> =>
  branchOf(handle, {
    project,
    stage: { number: stage.number, name: `phase ${phase.number} ${phase.name}` },
  })

/** The branch of the phase that the target names, else of the stage. */
export const branchOfWork = (handle: CheckoutHandle, target: StageTarget | PhaseTarget): Promise<string> =>
  'phase' in target ? phaseBranchOf(handle, target) : branchOf(handle, target)

/** The last paragraph of a phase's commits, by which they are found again. */
const phaseTrailers = (
  { project, stage, phase }: PhaseTarget,
  task?: string | null,
  runNumber?: number | null,
): string =>
  [
    `Plovin-Phase: ${phaseLabel(phase)}`,
    task && `Plovin-Task: ${oneLine(task)}`,
    trailers(project, stage, runNumber),
  ]
    .filter(Boolean)
    .join('\n')

export const phaseMessage = (target: PhaseTarget, { subject, body, task, run }: PhaseCommitMessage): string =>
  joinParagraphs(oneLine(subject), body, phaseTrailers(target, task, run?.number))
