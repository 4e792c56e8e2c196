/** Saves the template that the user has chosen in the welcome: a changed one of the workspace, or one made of a preset. */
import type { Result } from '../../../main/core/result'
import type { PipelineTemplate, TemplateInput, TemplateStage } from '../../../main/session/records'
import { withSaved } from '../../library/templates/data/templates'
import { ask, NO_ANSWER_FROM_APP, readApiCache, useDraft, writeApiCache } from '../../ui/data'
import { CUSTOM, DESCRIPTION_IN_TEMPLATES, freeName, LEAN, type Preset } from './presets'
import { TEMPLATES_KEY } from './wizard-templates'

interface TemplateChanges {
  stages: TemplateStage[]
  /** Whether new projects start from it unless somebody picks another. */
  isDefault: boolean
}

export function useTemplateSaving(allTemplates: readonly PipelineTemplate[]) {
  /** What was stored for a preset and couldn't be published: the next try goes on with it. */
  const [drafts, setDrafts] = useDraft<Partial<Record<Preset, PipelineTemplate>> | null>(
    'welcome.templates',
    null,
  )

  /** Saves, and puts the answer into the list that the next steps read: they see the template at once. */
  async function save(request: () => Promise<Result<PipelineTemplate>>) {
    const saved = await ask(request, NO_ANSWER_FROM_APP)
    if (saved.ok) {
      const listed = readApiCache<PipelineTemplate[]>(TEMPLATES_KEY) ?? allTemplates
      writeApiCache(TEMPLATES_KEY, withSaved(listed, saved.data))
    }
    return saved
  }

  function updateTemplate(template: PipelineTemplate, { stages, isDefault }: TemplateChanges) {
    const { id, version, name, description, kind, loop } = template
    return save(() =>
      window.plovin!.templates.update(id, version, {
        name,
        description: description ?? '',
        kind,
        loop,
        isDefault,
        stages,
      }),
    )
  }

  /** Stores the template as a draft, in the place of an earlier try's if there is one. */
  async function saveDraft(
    draft: PipelineTemplate | undefined,
    input: TemplateInput,
  ): Promise<Result<PipelineTemplate>> {
    const bridge = window.plovin!.templates
    if (draft) {
      const updated = await save(() => bridge.update(draft.id, draft.version, input))
      const wasDeleted = !updated.ok && updated.error.code === 'not_found'
      if (!wasDeleted) return updated
    }
    return save(() => bridge.create(input))
  }

  async function publishPreset(
    preset: Preset,
    { stages, isDefault }: TemplateChanges,
  ): Promise<Result<PipelineTemplate>> {
    const bridge = window.plovin!.templates
    // The list may have a newer version of the draft.
    const draft = allTemplates.find(({ id }) => id === drafts?.[preset]?.id) ?? drafts?.[preset]
    const input: TemplateInput = {
      name: preset === 'lean' ? LEAN.name : (draft?.name ?? freeName(CUSTOM.name, allTemplates)),
      description: DESCRIPTION_IN_TEMPLATES[preset],
      isDefault: false,
      kind: 'linear',
      loop: null,
      stages,
    }
    const saved = await saveDraft(draft, input)
    if (!saved.ok) return saved
    setDrafts({ ...drafts, [preset]: saved.data })

    const { id, version } = saved.data
    const published = await save(() => bridge.publish(id, version))
    if (!published.ok) {
      const message = `${input.name} was saved as a draft but couldn’t be published: ${published.error.message}`
      return { ok: false, error: { ...published.error, message } }
    }

    if (isDefault) {
      const asDefault = await save(() => bridge.update(id, published.data.version, { ...input, isDefault }))
      if (!asDefault.ok) {
        const message = `${input.name} is published, but couldn’t become the default: ${asDefault.error.message} “Continue” tries that again.`
        return { ok: false, error: { ...asDefault.error, message } }
      }
    }
    setDrafts(null)
    return published
  }

  return { drafts, updateTemplate, publishPreset }
}
