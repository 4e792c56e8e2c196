/** Why a draft can't be saved yet. */
import type { TemplateLoop, TemplateStage } from '../../../main/session/records'
import { pad2 } from '../../ui/format/numbers'
import type { TemplateDraft } from './draft'
import { splitPlanPair } from './first-iteration'
import type { LoopPhase } from './loop'
import { stageLabel } from './loop-words'

type Stages = readonly TemplateStage[]

/** The stages that a phase can send the work back to: those before it. An empty phase has no place yet, so it offers all. */
export function returnCandidates(phase: LoopPhase, stages: Stages): TemplateStage[] {
  // Stages come in pipeline order, so the phase's first stage marks where the phase begins, and
  // everything before that place is a candidate.
  const [firstStageId] = phase.stageIds
  if (firstStageId === undefined) return [...stages]
  const firstIndex = stages.findIndex(({ id }) => id === firstStageId)
  // A first stage that the list doesn't hold gives -1. Without the lower bound of 0, `slice(0,
  // -1)` would then offer all stages but the last.
  return stages.slice(0, Math.max(0, firstIndex))
}

/** The first problem, as a sentence; null when there is none. */
export function draftProblem({ name, kind, loop, stages }: TemplateDraft): string | null {
  if (!name.trim()) return 'Give the template a name.'
  const unnamedIndex = stages.findIndex(stage => !stage.name.trim())
  if (unnamedIndex >= 0) return `Stage ${pad2(unnamedIndex + 1)} needs a name.`
  // A linear draft may still carry a loop, and problems in it don't keep the draft from being
  // saved.
  return kind === 'loop' ? loopProblem(loop, stages) : null
}

function loopProblem(loop: TemplateLoop | null, stages: Stages): string | null {
  if (!loop?.phases.length) return 'Add at least one phase to the loop.'
  if (!stages.length) return 'A loop template needs at least one stage.'

  const idsInPhases = loop.phases.flatMap(phase => phase.stageIds)
  // Equal length and equal ids place by place rule out a missing, a repeated and a misplaced stage
  // in one go: phases with a, b, b against stages a, b, c fail at the third place. An empty phase
  // adds no id and passes here, so `phaseProblem` has to catch it.
  if (idsInPhases.length !== stages.length || stages.some(({ id }, index) => id !== idsInPhases[index])) {
    return 'Every stage must be in exactly one phase, in order.'
  }
  for (const [index, phase] of loop.phases.entries()) {
    const problem = phaseProblem(phase, index + 1, stages)
    if (problem) return problem
  }
  if (!idsInPhases.includes(loop.reentryStageId)) return 'Choose the stage the loop re-enters at.'

  const splitPair = splitPlanPair(loop, stages)
  if (!splitPair) return null
  const [features, plan] = splitPair.map(id => stageLabel(stages, id))
  return `${features} and ${plan} must run in the same iterations: mark both as first iteration only, or neither.`
}

function phaseProblem(phase: LoopPhase, number: number, stages: Stages): string | null {
  const name = phase.name.trim()
  if (!name) return `Phase ${number} needs a name.`
  if (!phase.stageIds.length) return `Phase “${name}” has no stages. Add one or remove the phase.`

  const { action, returnToStageId } = phase.onFailure
  if (action !== 'return') return null
  if (!returnToStageId) return `Choose the stage phase “${name}” returns to.`
  // Empty phases were refused above, which matters because `returnCandidates` would offer all
  // stages for one. The phase's own stages don't count as before it.
  const isBefore = returnCandidates(phase, stages).some(({ id }) => id === returnToStageId)
  return isBefore ? null : `Phase “${name}” must return to a stage before it.`
}
