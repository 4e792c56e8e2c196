/** A project's pipeline without one of its stages, as a template of its own. */
import { kindOf } from '../../../../common/stage-kinds'
import type { Result } from '../../../../main/core/result'
import type { PipelineTemplate, Project, Stage } from '../../../../main/session/records'
import { draftOf, draftProblem, removeStage, TEMPLATE_NAME_MAX, templateInputOf } from '../../template-model'

/** The copy's id, once it is published. One that was made before is taken again. Null: there is nothing to copy. */
export async function publishWithout(
  { templateId }: Pick<Project, 'templateId'>,
  stage: Pick<Stage, 'number' | 'kind' | 'name'>,
): Promise<Result<string | null>> {
  const { templates } = window.plovin!
  const listed = await templates.list()
  if (!listed.ok) return listed
  const followed = listed.data.find(({ id }) => id === templateId)
  const own = followed && stageIn(followed, stage)
  if (!own) return { ok: true, data: null }
  const joint = followed.name.includes(' without ') ? 'and' : 'without'
  const name = `${followed.name} ${joint} ${own.name}`.slice(0, TEMPLATE_NAME_MAX).trimEnd()
  const draft = { ...removeStage(draftOf(followed), own.id), id: null, name, isDefault: false }
  if (draftProblem(draft)) return { ok: true, data: null }
  const ids = (stages: PipelineTemplate['stages']) => stages.map(({ id }) => id).join()
  const known = listed.data.find(
    template =>
      template.name === name && template.status === 'published' && ids(template.stages) === ids(draft.stages),
  )
  if (known) return { ok: true, data: known.id }
  const created = await templates.create(templateInputOf(draft))
  if (!created.ok) return created
  const published = await templates.publish(created.data.id)
  return published.ok ? { ok: true, data: published.data.id } : published
}

/** The template may have changed since the project was made. */
function stageIn({ stages }: PipelineTemplate, stage: Pick<Stage, 'number' | 'kind'>) {
  const kind = kindOf(stage)
  const there = stages[stage.number - 1]
  return there?.kind === kind ? there : stages.find(each => each.kind === kind)
}
