/** What the template editor does to single stages. When the template is a loop, its phases are adapted to the change. */
import type { TemplateStage } from '../../../main/session/records'
import { copyStage, type TemplateDraft, withStages } from './draft'
import { moveStageToPhase } from './draft-edits'
import { newStageId } from './stage-catalog'

export const patchStage = (draft: TemplateDraft, stageId: string, patch: Partial<TemplateStage>) =>
  withStages(
    draft,
    draft.stages.map(stage => (stage.id === stageId ? { ...stage, ...patch } : stage)),
  )

export const removeStage = (draft: TemplateDraft, stageId: string) =>
  withStages(
    draft,
    draft.stages.filter(({ id }) => id !== stageId),
  )

/** `from` and `to` are indexes. `to` is the one that the stage has afterwards. */
export function moveStage(draft: TemplateDraft, from: number, to: number): TemplateDraft {
  const stage = draft.stages[from]
  if (!stage || from === to || to < 0 || to >= draft.stages.length) return draft
  return withStages(draft, draft.stages.toSpliced(from, 1).toSpliced(to, 0, stage))
}

/** The copy stands right after the stage, and in the same phase. `stageId` is the copy's, or null when nothing was copied. */
export function duplicateStage(draft: TemplateDraft, stageId: string) {
  const index = draft.stages.findIndex(({ id }) => id === stageId)
  const stage = draft.stages[index]
  if (!stage) return { draft, stageId: null }
  const copy = { ...copyStage(stage), id: newStageId(), name: `${stage.name} copy` }
  return { draft: withStages(draft, draft.stages.toSpliced(index + 1, 0, copy)), stageId: copy.id }
}

/** Adds the stage at the end of the phase. */
export const addStageToPhase = (draft: TemplateDraft, stage: TemplateStage, phaseId: string) =>
  moveStageToPhase({ ...draft, stages: [...draft.stages, stage] }, stage.id, phaseId)
