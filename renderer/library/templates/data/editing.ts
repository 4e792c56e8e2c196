/** Everything that is done to the template in the editor: changing, saving, publishing and exporting it. */
import { useEffect, useState } from 'react'
import type { Failure } from '../../../../main/core/result'
import type { PipelineTemplate } from '../../../../main/session/records'
import { draftProblem, type TemplateDraft, templateInputOf } from '../../../projects/template-model'
import { ask, useSaving, useStable } from '../../../ui/data'
import type { useTemplates } from './templates'
import { refusalWords } from './words'
import { useWork } from './work'

export interface Notice {
  tone: 'success' | 'warning' | 'danger'
  text: string
  /** Whether somebody else has saved the template meanwhile. The notice then offers to load their version. */
  conflict?: boolean
}

const CONFLICT: Notice = {
  tone: 'danger',
  text: 'Someone saved this template after you opened it. Reload to see their version (your changes here are discarded), or copy your changes first.',
  conflict: true,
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
  const [busy, setBusy] = useState<'save' | 'publish' | null>(null)
  const current = useWork({ templates, canManage, isBusy: busy !== null })
  // `base` is the template as it is stored, `work` what the user has changed in it, and `draft` what the editor shows.
  const { base, work, draft, dirty, setWork, setPickedId } = current
  // Each template that comes into the editor gets an editor of its own. A new one keeps it when it is saved and gets an id.
  const [editorKey, setEditorKey] = useState(0)

  const { notice, setNotice, showNotice, showFailure, exporting } = useNotice()

  // While the stored version is loaded again, the changes stay: they go only once there is something in their place.
  const [isStartingOver, setStartingOver] = useState(false)
  useEffect(() => {
    if (!isStartingOver || refreshing) return
    setStartingOver(false)
    if (error) setNotice({ tone: 'danger', text: error })
    else setWork(null)
  }, [isStartingOver, refreshing, error, setNotice, setWork])

  // The user is told once of each newer version.
  const [announcedVersion, setAnnouncedVersion] = useState('')
  const storedVersion = base ? `${base.id}:${base.version}` : ''
  const isAnnounced = storedVersion === announcedVersion
  if (base && current.hasNewerVersion && !isAnnounced && !isStartingOver && !busy) {
    setAnnouncedVersion(storedVersion)
    setNotice(current.isStoredAlready ? savedNotice(base) : CONFLICT)
  }

  const change = useStable((newDraft: TemplateDraft) =>
    setWork({ draft: newDraft, from: work ? work.from : base }),
  )

  /** Brings a stored template into the editor. What was changed in the one before is lost. */
  function openStored(id: string) {
    setPickedId(id)
    setWork(null)
    setEditorKey(editorKey + 1)
    showNotice(null)
  }

  /** Brings a new template into the editor. What was changed in the one before is lost. */
  function openNew(newDraft: TemplateDraft, newNotice: Notice | null = null) {
    setWork({ draft: newDraft, from: null })
    setEditorKey(editorKey + 1)
    showNotice(newNotice)
  }

  /** Takes over what was saved. Meanwhile, the user may have opened another template, or typed on in this one. */
  const takeSaved = useStable((template: PipelineTemplate, savedDraft: TemplateDraft, savedKey: number) => {
    store(template)
    if (savedKey !== editorKey) return
    setPickedId(template.id)
    const hasTypedOn = work && work.draft !== savedDraft
    setWork(hasTypedOn ? { draft: { ...work.draft, id: template.id }, from: template } : null)
    showNotice(savedNotice(template))
  })

  async function save(): Promise<PipelineTemplate | null> {
    if (!draft) return null
    const problem = draftProblem(draft)
    if (problem) {
      showNotice({ tone: 'danger', text: problem })
      return null
    }

    setBusy('save')
    showNotice(null)
    const answer = await ask(() => storeDraft(draft, work?.from ?? base), 'Couldn’t save the template.')
    setBusy(null)
    if (!answer.ok) {
      showFailure(answer.error)
      return null
    }
    takeSaved(answer.data, draft, editorKey)
    return answer.data
  }

  async function publish() {
    const template = dirty ? await save() : base
    if (!template) return

    setBusy('publish')
    showNotice(null)
    const answer = await ask(
      () => bridge().publish(template.id, template.version),
      'Couldn’t publish the template.',
    )
    setBusy(null)
    if (!answer.ok) return showFailure(answer.error)
    store(answer.data)
    showNotice({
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
    editorKey,
    selectedId: current.selectedId,
    base,
    draft,
    dirty,
    busy: busy ?? exporting.busy,
    notice,
    showNotice,
    change,
    openStored,
    openNew,
    discard: () => setWork(null),
    save: () => void save(),
    publish: () => void publish(),
    exportYaml: () => void exportYaml(),
    /** Shows what is stored in place of the changes. */
    startOver() {
      showNotice(null)
      setStartingOver(true)
      reload()
    },
  }
}

/** What was last said of the template: an export has its own notice, and any other takes that away. */
function useNotice() {
  const [notice, setNotice] = useState<Notice | null>(null)
  const exporting = useSaving<'export'>()

  function showNotice(newNotice: Notice | null) {
    exporting.setNotice(null)
    setNotice(newNotice)
  }
  function showFailure(failure: Failure) {
    const isConflict = failure.code === 'precondition_failed'
    showNotice(isConflict ? CONFLICT : { tone: 'danger', text: refusalWords(failure) })
  }

  return { notice: notice ?? exporting.notice, setNotice, showNotice, showFailure, exporting }
}

/** `from` is the stored template that the draft was made from. Null for a new one. */
function storeDraft(draft: TemplateDraft, from: PipelineTemplate | null) {
  const input = templateInputOf(draft)
  if (!from) return bridge().create(input)
  return bridge().update(from.id, from.version, {
    ...input,
    changesDefault: input.isDefault !== from.isDefault,
  })
}
