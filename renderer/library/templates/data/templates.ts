/** The workspace's templates as the screen shows them, with what was just saved here already in place. */
import { useMemo, useState } from 'react'
import type { Result } from '../../../../main/core/result'
import type { PipelineTemplate } from '../../../../main/session/records'
import { BUILT_IN_STANDARD } from '../../../projects/template-model'
import { useApi, useOnReturn, useStable } from '../../../ui/data'

interface Shelf {
  /** Whether the service stores templates at all. */
  supported: boolean
  templates: PipelineTemplate[]
}

export async function loadTemplates(): Promise<Result<Shelf>> {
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
  const { data, reload, ...rest } = useApi('templates.shelf', loadTemplates)
  useOnReturn(reload)
  /** Holds until the service has answered anew. */
  const [changed, setChanged] = useState<{ since: Shelf | null; templates: PipelineTemplate[] } | null>(null)
  const own = changed && changed.since === data ? changed.templates : null
  const templates = useMemo(() => own ?? defaultFirst(data?.templates ?? []), [own, data])

  const store = useStable((saved: PipelineTemplate) => {
    setChanged({ since: data, templates: withSaved(templates, saved) })
    // An answer that is on its way may not know of it.
    reload()
  })
  return { ...rest, templates, supported: data?.supported ?? true, loaded: data !== null, store, reload }
}
