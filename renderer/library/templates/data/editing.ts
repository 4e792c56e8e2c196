/**
 * The one template that is being edited: which it is, what has changed in it, and how that is saved. Changes outlive a
 * reload and a crash, and they keep the version that they were made from, so that nobody else's are overwritten.
 */
import { useEffect, useMemo, useState } from 'react'
import type { Failure } from '../../../../main/core/result'
import type { PipelineTemplate } from '../../../../main/session/records'
import {
  draftOf,
  draftProblem,
  isDirty,
  type TemplateDraft,
  templateInputOf,
} from '../../../projects/template-model'
import { ask, useDraft, useSaving, useStable } from '../../../ui/data'
import type { useTemplates } from './templates'
import { refusalWords } from './words'

export interface Notice {
  tone: 'success' | 'warning' | 'danger'
  text: string
  /** Somebody else has saved the template meanwhile. */
  conflict?: boolean
}

const CONFLICT: Notice = {
  tone: 'danger',
  text: 'Someone saved this template after you opened it. Reload to see their version (your changes here are discarded), or copy your changes first.',
  conflict: true,
}

interface Work {
  draft: TemplateDraft
  /** The template as it was when the changes began; null for a new one. */
  from: PipelineTemplate | null
}

const SAVED_DRAFT = 'Saved as a draft. Publish it to use it for new projects.'
const SAVED = 'Saved. New projects get these stages; existing ones can resync from their Pipeline.'

const savedNotice = ({ status }: PipelineTemplate): Notice => ({
  tone: 'success',
  text: status === 'draft' ? SAVED_DRAFT : SAVED,
})

const bridge = () => window.plovin!.templates

export function useEditing(
  { templates, store, reload, refreshing, error }: ReturnType<typeof useTemplates>,
  canManage: boolean,
) {
  const [kept, setWork] = useDraft<Work | null>('template', null)
  const [picked, setPicked] = useState<string | null>(null)
  /** Counts the templates that have come into the editor: a new one stays the same when it is stored. */
  const [round, setRound] = useState(0)
  const [busy, setBusy] = useState<'save' | 'publish' | null>(null)
  const [notice, setNotice] = useState<Notice | null>(null)
  const [warnedOf, setWarnedOf] = useState('')
  const [reloading, setReloading] = useState(false)
  const exporting = useSaving<'export'>()

  const stored = (id: string | null) => templates.find(template => template.id === id) ?? null
  const own = canManage && kept && (kept.draft.id === null || stored(kept.draft.id)) ? kept : null
  // Whatever ends the changes, the same template stays in the editor.
  const last = own?.draft.id ?? (stored(picked) ?? templates[0])?.id ?? null
  if (last !== picked) setPicked(last)
  const selectedId = own ? own.draft.id : last
  const base = stored(selectedId)
  const changed = own !== null && isDirty(own.draft, own.from)
  const newer = base && own?.from && base.version > own.from.version
  // Only the answer was lost: what is stored by now is what was typed here.
  const arrived = changed && newer && !busy && !isDirty(own.draft, base)
  const dirty = changed && !arrived
  // What has no changes gives way to a newer version.
  const work = dirty || own?.from?.version === base?.version ? own : null
  const untouched = useMemo(() => base && draftOf(base), [base])
  const draft = work?.draft ?? untouched

  const newest = base ? `${base.id}:${base.version}` : ''
  if (changed && newer && newest !== warnedOf && !reloading && !busy) {
    setWarnedOf(newest)
    setNotice(arrived ? savedNotice(base) : CONFLICT)
  }
  useEffect(() => {
    if (arrived) setWork(null)
  }, [arrived, setWork])

  // The changes go only once there is something in their place.
  useEffect(() => {
    if (!reloading || refreshing) return
    setReloading(false)
    if (error) setNotice({ tone: 'danger', text: error })
    else setWork(null)
  }, [reloading, refreshing, error, setWork])

  function say(next: Notice | null) {
    exporting.setNotice(null)
    setNotice(next)
  }
  const failed = (failure: Failure) =>
    say(failure.code === 'precondition_failed' ? CONFLICT : { tone: 'danger', text: refusalWords(failure) })

  const change = useStable((next: TemplateDraft) => setWork({ draft: next, from: work ? work.from : base }))

  /** Another template comes into the editor, and what was changed in this one goes. */
  function open(next: string | TemplateDraft, said: Notice | null = null) {
    if (typeof next === 'string') setPicked(next)
    setWork(typeof next === 'string' ? null : { draft: next, from: null })
    setRound(round + 1)
    say(said)
  }

  const saved = useStable((template: PipelineTemplate, sent: TemplateDraft, sentIn: number) => {
    store(template)
    if (sentIn !== round) return
    setPicked(template.id)
    // What was typed meanwhile isn't stored yet.
    const more = work && work.draft !== sent
    setWork(more ? { draft: { ...work.draft, id: template.id }, from: template } : null)
    say(savedNotice(template))
  })

  async function save(): Promise<PipelineTemplate | null> {
    if (!draft) return null
    const problem = draftProblem(draft)
    if (problem) {
      say({ tone: 'danger', text: problem })
      return null
    }
    setBusy('save')
    say(null)
    const input = templateInputOf(draft)
    const from = work?.from ?? base
    const answer = await ask(
      () =>
        from
          ? bridge().update(from.id, from.version, {
              ...input,
              changesDefault: input.isDefault !== from.isDefault,
            })
          : bridge().create(input),
      'Couldn’t save the template.',
    )
    setBusy(null)
    if (!answer.ok) {
      failed(answer.error)
      return null
    }
    saved(answer.data, draft, round)
    return answer.data
  }

  async function publish() {
    const target = dirty ? await save() : base
    if (!target) return
    setBusy('publish')
    say(null)
    const answer = await ask(
      () => bridge().publish(target.id, target.version),
      'Couldn’t publish the template.',
    )
    setBusy(null)
    if (!answer.ok) return failed(answer.error)
    store(answer.data)
    say({
      tone: 'success',
      text: `${answer.data.name} is published and can be picked for new projects.`,
    })
  }

  async function exportYaml() {
    if (!base) return
    setNotice(null)
    await exporting.save('export', () => bridge().exportYaml(base.id, base.name), {
      saved: path =>
        dirty
          ? `Exported the saved version to ${path}. Your unsaved changes aren’t in it.`
          : `Exported to ${path}.`,
      failed: 'Couldn’t export the template.',
    })
  }

  return {
    round,
    selectedId,
    base,
    draft,
    dirty,
    busy: busy ?? exporting.busy,
    notice: notice ?? exporting.notice,
    say,
    change,
    open,
    discard: () => setWork(null),
    save: () => void save(),
    publish: () => void publish(),
    exportYaml: () => void exportYaml(),
    /** Shows what is stored in place of the changes. */
    startOver() {
      say(null)
      setReloading(true)
      reload()
    },
  }
}
