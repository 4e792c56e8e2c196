/** A project's pipeline without one of its stages, as a template of its own. */
import { kindOf } from '../../../../common/stage-kinds'
import type { Result } from '../../../../main/core/result'
import type { PipelineTemplate, Project, Stage } from '../../../../main/session/records'
import { draftOf, draftProblem, removeStage, TEMPLATE_NAME_MAX, templateInputOf } from '../../template-model'

/**
 * Publishes a copy of the project's template without the stage, and answers the copy's id. A copy that was published before
 * is used again. Null when the project follows no template with that stage, or when nothing sound would be left of it.
 */
export async function publishWithoutStage(
  { templateId }: Pick<Project, 'templateId'>,
  stage: Pick<Stage, 'number' | 'kind' | 'name'>,
): Promise<Result<string | null>> {
  const { templates } = window.plovin!
  const listed = await templates.list()
  if (!listed.ok) return listed

  const original = listed.data.find(({ id }) => id === templateId)
  const templateStage = original && stageIn(original, stage)
  if (!templateStage) return { ok: true, data: null }

  // "Standard MVP without Validation", and of that copy "Standard MVP without Validation and Testing"
  const conjunction = original.name.includes(' without ') ? 'and' : 'without'
  const name = `${original.name} ${conjunction} ${templateStage.name}`.slice(0, TEMPLATE_NAME_MAX).trimEnd()
  const draft = { ...removeStage(draftOf(original), templateStage.id), id: null, name, isDefault: false }
  if (draftProblem(draft)) return { ok: true, data: null }

  const joinedIds = (stages: PipelineTemplate['stages']) => stages.map(({ id }) => id).join()
  const earlierCopy = listed.data.find(
    template =>
      template.name === name &&
      template.status === 'published' &&
      joinedIds(template.stages) === joinedIds(draft.stages),
  )
  if (earlierCopy) return { ok: true, data: earlierCopy.id }

  const created = await templates.create(templateInputOf(draft))
  if (!created.ok) return created
  const published = await templates.publish(created.data.id)
  return published.ok ? { ok: true, data: published.data.id } : published
}

/** The project's stage in its template. It may stand at another place there, when the template has changed since. */
function stageIn({ stages }: PipelineTemplate, stage: Pick<Stage, 'number' | 'kind'>) {
  const kind = kindOf(stage)
  const atSamePlace = stages[stage.number - 1]
  return atSamePlace?.kind === kind ? atSamePlace : stages.find(candidate => candidate.kind === kind)
}
