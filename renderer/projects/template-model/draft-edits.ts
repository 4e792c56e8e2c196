/** What the template editor does to a draft. Each edit answers a new draft, or the same one when there is nothing to do. */
import { PHASE_DEFAULT_ATTEMPTS } from '../../../common/pipelines'
import type { TemplateLoop, TemplateStage } from '../../../main/session/records'
import { copyStage, type TemplateDraft } from './draft'
import { returnCandidates } from './draft-problem'
import { defaultLoopFor, type LoopPhase, newPhase, newPhaseId, normalizeLoop } from './loop'
import { newStageId } from './stage-catalog'

type Stages = readonly TemplateStage[]

/** A draft of a new template. The stages are copied and get new ids, which the loop then refers to. */
export function newDraft(
  name: string,
  description: string,
  stages: Stages,
  loop: TemplateLoop | null = null,
): TemplateDraft {
  const newIds = new Map(stages.map(({ id }) => [id, newStageId()]))
  const copies = stages.map(stage => ({ ...copyStage(stage), id: newIds.get(stage.id)! }))
  return {
    id: null,
    name,
    description,
    isDefault: false,
    kind: loop ? 'loop' : 'linear',
    loop: loop && normalizeLoop(withNewIds(loop, newIds), copies),
    stages: copies,
  }
}

/** `newIds` leads from the stages' old ids to their new ones. */
function withNewIds(loop: TemplateLoop, newIds: ReadonlyMap<string, string>): TemplateLoop {
  const renewAll = (ids: readonly string[]) => ids.flatMap(id => newIds.get(id) ?? [])
  return {
    ...loop,
    reentryStageId: newIds.get(loop.reentryStageId) ?? '',
    firstIterationStageIds: loop.firstIterationStageIds && renewAll(loop.firstIterationStageIds),
    phases: loop.phases.map(phase => ({
      id: newPhaseId(),
      name: phase.name,
      stageIds: renewAll(phase.stageIds),
      onFailure: {
        ...phase.onFailure,
        returnToStageId: newIds.get(phase.onFailure.returnToStageId ?? '') ?? null,
      },
    })),
  }
}

/** The draft with other phases, and where `stages` are given with other stages, too. */
const withPhases = (draft: TemplateDraft, phases: LoopPhase[], stages = draft.stages): TemplateDraft => ({
  ...draft,
  stages,
  loop: normalizeLoop({ ...draft.loop!, phases }, stages),
})

/** Negative when the draft has no such phase. */
const indexOfPhase = (draft: TemplateDraft, phaseId: string) =>
  draft.loop?.phases.findIndex(({ id }) => id === phaseId) ?? -1

export function moveStageToPhase(draft: TemplateDraft, stageId: string, phaseId: string): TemplateDraft {
  const phaseIndex = indexOfPhase(draft, phaseId)
  const stage = draft.stages.find(({ id }) => id === stageId)
  if (phaseIndex < 0 || !stage || draft.loop!.phases[phaseIndex]!.stageIds.includes(stageId)) return draft

  const phases = draft.loop!.phases.map(phase => ({
    ...phase,
    stageIds: phase.stageIds.filter(id => id !== stageId),
  }))
  const targetPhase = phases[phaseIndex]!

  // The stage goes after the phase's last one. In an empty phase, it goes after all stages of the phases before.
  const otherStages = draft.stages.filter(other => other !== stage)
  const precedingIds = targetPhase.stageIds.length
    ? targetPhase.stageIds
    : phases.slice(0, phaseIndex).flatMap(phase => phase.stageIds)
  const precedingIndex = otherStages.findLastIndex(({ id }) => precedingIds.includes(id))

  targetPhase.stageIds = [...targetPhase.stageIds, stageId]
  return withPhases(draft, phases, otherStages.toSpliced(precedingIndex + 1, 0, stage))
}

/** Takes what the user types and picks as it is. Saving the template tells what is wrong with it. */
export function patchPhase(
  draft: TemplateDraft,
  phaseId: string,
  patch: Partial<Pick<LoopPhase, 'name' | 'onFailure'>>,
): TemplateDraft {
  if (indexOfPhase(draft, phaseId) < 0) return draft
  const phases = draft.loop!.phases.map(phase => (phase.id === phaseId ? { ...phase, ...patch } : phase))
  return { ...draft, loop: { ...draft.loop!, phases } }
}

/** Lets the phase return to the stage just before it when it fails. Without such a stage, nothing changes. */
export function addReturnPath(draft: TemplateDraft, phase: LoopPhase): TemplateDraft {
  const target = phase.stageIds.length ? returnCandidates(phase, draft.stages).at(-1) : undefined
  if (!target) return draft
  return patchPhase(draft, phase.id, {
    onFailure: { action: 'return', returnToStageId: target.id, maxAttempts: PHASE_DEFAULT_ATTEMPTS },
  })
}

/** Adds an empty phase: after the one that is given, or at the end. */
export function addPhase(draft: TemplateDraft, afterPhaseId: string | null = null) {
  const loop = draft.loop ?? defaultLoopFor(draft.stages)
  const phase = newPhase(`Phase ${loop.phases.length + 1}`)
  const precedingIndex = loop.phases.findIndex(({ id }) => id === afterPhaseId)
  const newIndex = precedingIndex < 0 ? loop.phases.length : precedingIndex + 1
  const phases = loop.phases.toSpliced(newIndex, 0, phase)
  return {
    draft: { ...draft, kind: 'loop', loop: { ...loop, phases } } satisfies TemplateDraft,
    phaseId: phase.id,
  }
}

/** The phase's stages go to the phase before it, and those of the first phase to the second. The last one left stays. */
export function removePhase(draft: TemplateDraft, phaseId: string): TemplateDraft {
  const phaseIndex = indexOfPhase(draft, phaseId)
  const phases = draft.loop?.phases ?? []
  if (phaseIndex < 0 || phases.length === 1) return draft

  const isFirst = phaseIndex === 0
  const removed = phases[phaseIndex]!
  const heir = isFirst ? phases[1]! : phases[phaseIndex - 1]!
  const stageIds = isFirst ? [...removed.stageIds, ...heir.stageIds] : [...heir.stageIds, ...removed.stageIds]
  const remainingPhases = phases.filter(phase => phase !== removed)
  return withPhases(
    draft,
    remainingPhases.map(phase => (phase === heir ? { ...heir, stageIds } : phase)),
  )
}

/** The copy comes right after the phase, with copies of its stages. */
export function copyPhase(draft: TemplateDraft, phaseId: string): TemplateDraft {
  const phaseIndex = indexOfPhase(draft, phaseId)
  if (phaseIndex < 0) return draft

  const phase = draft.loop!.phases[phaseIndex]!
  const originals = phase.stageIds.flatMap(id => draft.stages.find(stage => stage.id === id) ?? [])
  const copies = originals.map(stage => ({
    ...copyStage(stage),
    id: newStageId(),
    name: `${stage.name} copy`,
  }))
  const phaseCopy: LoopPhase = {
    id: newPhaseId(),
    name: `${phase.name} copy`,
    stageIds: copies.map(({ id }) => id),
    onFailure: { ...phase.onFailure },
  }

  const lastStageIndex = draft.stages.findLastIndex(({ id }) => phase.stageIds.includes(id))
  return withPhases(
    draft,
    draft.loop!.phases.toSpliced(phaseIndex + 1, 0, phaseCopy),
    draft.stages.toSpliced(lastStageIndex + 1, 0, ...copies),
  )
}

/** Moves a phase with its stages one place up (-1) or down (1). */
export function movePhase(draft: TemplateDraft, phaseId: string, delta: -1 | 1): TemplateDraft {
  const phaseIndex = indexOfPhase(draft, phaseId)
  const phase = draft.loop?.phases[phaseIndex]
  const neighbour = draft.loop?.phases[phaseIndex + delta]
  if (!phase || !neighbour) return draft

  const phases = draft.loop!.phases.with(phaseIndex + delta, phase).with(phaseIndex, neighbour)
  const stageIdsInOrder = phases.flatMap(({ stageIds }) => stageIds)
  const placeOf = ({ id }: TemplateStage) => stageIdsInOrder.indexOf(id)
  return withPhases(
    draft,
    phases,
    draft.stages.toSorted((a, b) => placeOf(a) - placeOf(b)),
  )
}
