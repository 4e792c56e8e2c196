/** The entries of the list of templates. The one in the editor is listed with its changes. */
import { useDeferredValue, useMemo } from 'react'
import type { PipelineTemplate } from '../../../../main/session/records'
import { type TemplateDraft, usageSummary } from '../../../projects/template-model'
import { loopOf } from '../data/words'
import type { TemplateItem } from './template-list'

const itemOf = (template: PipelineTemplate, supported: boolean): TemplateItem => ({
  id: template.id,
  name: template.name,
  description: template.description ?? '',
  stages: template.stages,
  loop: loopOf(template),
  isDefault: template.isDefault,
  draft: template.status === 'draft',
  unsaved: false,
  usage: supported ? usageSummary(template) : 'Built in',
})

const withChanges = (item: TemplateItem, draft: TemplateDraft): TemplateItem => ({
  ...item,
  name: draft.name,
  description: draft.description,
  stages: draft.stages,
  loop: loopOf(draft),
})

const NEW_ITEM: TemplateItem = {
  id: null,
  name: '',
  description: '',
  stages: [],
  loop: null,
  isDefault: false,
  draft: true,
  unsaved: true,
  usage: 'Not used yet',
}

interface TemplateItemsOptions {
  templates: readonly PipelineTemplate[]
  /** Whether the service stores templates. */
  supported: boolean
  /** The template in the editor. */
  draft: TemplateDraft | null
  /** Whether the draft has changes that aren't saved. */
  dirty: boolean
}

export function useTemplateItems({ templates, supported, draft, dirty }: TemplateItemsOptions) {
  // The list follows when there is time: a letter that is typed is drawn first where it is typed.
  const listedDraft = useDeferredValue(draft)
  const storedItems = useMemo(
    () => templates.map(template => itemOf(template, supported)),
    [templates, supported],
  )
  return useMemo(() => {
    if (!listedDraft) return storedItems
    if (listedDraft.id === null) return [withChanges(NEW_ITEM, listedDraft), ...storedItems]
    return storedItems.map(item =>
      item.id === listedDraft.id ? { ...withChanges(item, listedDraft), unsaved: dirty } : item,
    )
  }, [storedItems, listedDraft, dirty])
}
