/** The workspace's templates as the screen shows them, with what was just saved here already in place. */
import { useMemo } from 'react'
import type { Result } from '../../../../main/core/result'
import type { PipelineTemplate } from '../../../../main/session/records'
import { BUILT_IN_STANDARD } from '../../../projects/template-model'
import { useApi, useOnReturn, useStable } from '../../../ui/data'

interface Shelf {
  /** Whether the service stores templates at all. */
  supported: boolean
  templates: PipelineTemplate[]
}

async function loadTemplates(): Promise<Result<Shelf>> {
  const answer = await window.plovin!.templates.list()
  if (answer.ok) return { ok: true, data: { supported: true, templates: answer.data } }
  if (answer.error.code !== 'templates_unsupported') return answer
  return { ok: true, data: { supported: false, templates: [BUILT_IN_STANDARD] } }
}

const defaultFirst = (templates: readonly PipelineTemplate[]) =>
  templates.toSorted((a, b) => Number(b.isDefault) - Number(a.isDefault))

/** At its old place, or as the last one; a new default is the only one. */
export function withSaved(templates: readonly PipelineTemplate[], saved: PipelineTemplate) {
  const known = templates.some(({ id }) => id === saved.id)
  const others = templates.map(template => {
    if (template.id === saved.id) return saved
    return saved.isDefault && template.isDefault ? { ...template, isDefault: false } : template
  })
  return defaultFirst(known ? others : [...others, saved])
}

export function useTemplates() {
  const { data, reload, set, ...rest } = useApi('templates.shelf', loadTemplates)
  useOnReturn(reload)
  const templates = useMemo(() => defaultFirst(data?.templates ?? []), [data])

  const store = useStable((saved: PipelineTemplate) => {
    set(last => ({ supported: true, templates: withSaved(last?.templates ?? [], saved) }))
    reload()
  })
  return { ...rest, templates, supported: data?.supported ?? true, loaded: data !== null, store, reload }
}
