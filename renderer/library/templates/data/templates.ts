/** The workspace's templates as the screen shows them, with what was just saved here already in place. */
import { useMemo } from 'react'
import type { Result } from '../../../../main/core/result'
import type { PipelineTemplate } from '../../../../main/session/records'
import { BUILT_IN_STANDARD } from '../../../projects/template-model'
import { useApi, useOnReturn, useStable } from '../../../ui/data'

interface LoadedTemplates {
  /** Whether the service stores templates at all. */
  supported: boolean
  templates: PipelineTemplate[]
}

async function loadTemplates(): Promise<Result<LoadedTemplates>> {
  const answer = await window.plovin!.templates.list()
  if (answer.ok) return { ok: true, data: { supported: true, templates: answer.data } }
  if (answer.error.code !== 'templates_unsupported') return answer
  return { ok: true, data: { supported: false, templates: [BUILT_IN_STANDARD] } }
}

const defaultFirst = (templates: readonly PipelineTemplate[]) =>
  templates.toSorted((a, b) => Number(b.isDefault) - Number(a.isDefault))

/**
 * The templates with one that was just saved: at its old place, or at the end when it is new. When it is the default now, no
 * other is any more.
 */
export function withSaved(templates: readonly PipelineTemplate[], saved: PipelineTemplate) {
  const isNew = !templates.some(({ id }) => id === saved.id)
  const updated = templates.map(template => {
    if (template.id === saved.id) return saved
    return saved.isDefault && template.isDefault ? { ...template, isDefault: false } : template
  })
  return defaultFirst(isNew ? [...updated, saved] : updated)
}

export function useTemplates() {
  const { data, reload, set, ...request } = useApi('templates.shelf', loadTemplates)
  useOnReturn(reload)
  const templates = useMemo(() => defaultFirst(data?.templates ?? []), [data])

  /** Shows a saved template at once, without waiting for the next answer of the service. */
  const store = useStable((saved: PipelineTemplate) => {
    set(last => ({ supported: true, templates: withSaved(last?.templates ?? [], saved) }))
    reload()
  })
  return {
    ...request,
    templates,
    supported: data?.supported ?? true,
    loaded: data !== null,
    store,
    reload,
  }
}
