/** A template while it is edited, and its ways from and to the template that is stored. */
import type {
  PipelineTemplate,
  TemplateInput,
  TemplateLoop,
  TemplateStage,
} from '../../../main/session/records'
import { withFirstIteration } from './first-iteration'
import { defaultLoopFor, normalizeLoop } from './loop'

/** A linear draft may keep a loop, so that nothing is lost when the user changes their mind. */
export interface TemplateDraft extends TemplateInput {
  /** Null until the template is stored. */
  id: string | null
}

export const copyStage = (stage: TemplateStage): TemplateStage => ({ ...stage, tools: [...stage.tools] })

const cloneLoop = (loop: TemplateLoop): TemplateLoop => structuredClone(loop)

/**
 * The draft with which editing a stored template begins. A stored loop may lack the list of stages that run in the first iteration
 * only: `withFirstIteration` writes it out.
 */
export function draftOf({
  id,
  name,
  description,
  isDefault,
  kind,
  loop,
  stages,
}: PipelineTemplate): TemplateDraft {
  return {
    id,
    name,
    description: description ?? '',
    isDefault,
    kind: kind === 'loop' ? 'loop' : 'linear',
    loop: kind === 'loop' && loop ? withFirstIteration(cloneLoop(loop), stages) : null,
    stages: stages.map(copyStage),
  }
}

/** What is sent to store the draft. */
export const templateInputOf = ({ id, kind, loop, ...draft }: TemplateDraft): TemplateInput => ({
  ...draft,
  kind,
  loop: kind === 'loop' && loop ? withFirstIteration(loop, draft.stages) : null,
})

export const toLoopDraft = (draft: TemplateDraft): TemplateDraft => ({
  ...draft,
  kind: 'loop',
  loop: draft.loop ? normalizeLoop(draft.loop, draft.stages) : defaultLoopFor(draft.stages),
})

export const toLinearDraft = (draft: TemplateDraft): TemplateDraft => ({ ...draft, kind: 'linear' })

/** The draft with other stages. Its loop is adapted to them. */
export function withStages(draft: TemplateDraft, stages: TemplateStage[]): TemplateDraft {
  if (draft.loop) return { ...draft, stages, loop: normalizeLoop(draft.loop, stages) }
  return { ...draft, stages, loop: draft.kind === 'loop' ? defaultLoopFor(stages) : null }
}

/** Whether leaving the draft would lose something. */
export const isDirty = (draft: TemplateDraft, stored: PipelineTemplate | null | undefined) =>
  draft.id === null || !stored || !sameValue(templateInputOf(draft), templateInputOf(draftOf(stored)))

/** Whether two values of JSON are equal. In which order a record has its fields doesn't count, nor do unset fields. */
function sameValue(a: unknown, b: unknown): boolean {
  if (a == null || b == null || typeof a !== 'object' || typeof b !== 'object') {
    return (a ?? null) === (b ?? null)
  }
  const keys = new Set([...Object.keys(a), ...Object.keys(b)])
  return (
    Array.isArray(a) === Array.isArray(b) &&
    [...keys].every(key => sameValue(a[key as keyof typeof a], b[key as keyof typeof b]))
  )
}
