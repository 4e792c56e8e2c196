/**
 * The template in the editor, with what the user has changed in it. Changes outlive a reload and a crash. They keep the
 * version that they were made from, so that nobody else's are overwritten.
 */
import { useEffect, useMemo, useState } from 'react'
import type { PipelineTemplate } from '../../../../main/session/records'
import { draftOf, isDirty, type TemplateDraft } from '../../../projects/template-model'
import { useDraft } from '../../../ui/data'

/** Kept on this computer until the changes are saved or discarded. */
interface Work {
  draft: TemplateDraft
  /** The template as it was when the changes began. Null for a new one. */
  from: PipelineTemplate | null
}

interface WorkOptions {
  templates: readonly PipelineTemplate[]
  canManage: boolean
  /** Whether the template is being saved or published right now. */
  isBusy: boolean
}

export function useWork({ templates, canManage, isBusy }: WorkOptions) {
  const [keptWork, setWork] = useDraft<Work | null>('template', null)
  const [pickedId, setPickedId] = useState<string | null>(null)
  const storedTemplate = (id: string | null) => templates.find(template => template.id === id) ?? null

  // Changes don't count when their template was deleted, or when the user may not manage templates any more.
  const hasTemplate = ({ draft }: Work) => draft.id === null || storedTemplate(draft.id) !== null
  const ownWork = canManage && keptWork && hasTemplate(keptWork) ? keptWork : null

  // The template with the changes is picked, too, so that it stays in the editor when they end.
  const currentId = ownWork?.draft.id ?? (storedTemplate(pickedId) ?? templates[0])?.id ?? null
  if (currentId !== pickedId) setPickedId(currentId)
  const selectedId = ownWork ? ownWork.draft.id : currentId
  const base = storedTemplate(selectedId)

  const hasChanges = ownWork !== null && isDirty(ownWork.draft, ownWork.from)
  const hasNewerVersion =
    hasChanges && ownWork.from !== null && base !== null && base.version > ownWork.from.version
  // When the answer to a save was lost, the newer version is the one that was typed here.
  const isStoredAlready = hasNewerVersion && !isBusy && !isDirty(ownWork.draft, base)
  useEffect(() => {
    if (isStoredAlready) setWork(null)
  }, [isStoredAlready, setWork])

  const dirty = hasChanges && !isStoredAlready
  // A draft without changes gives way to a newer version of its template.
  const work = dirty || ownWork?.from?.version === base?.version ? ownWork : null
  const unchangedDraft = useMemo(() => base && draftOf(base), [base])

  return {
    /** Null for a new template. */
    selectedId,
    /** The template as it is stored. Null for a new one. */
    base,
    work,
    draft: work?.draft ?? unchangedDraft,
    dirty,
    /** Whether the template was saved by somebody since the changes began. */
    hasNewerVersion,
    /** Whether that newer version has the same changes. */
    isStoredAlready,
    setWork,
    setPickedId,
  }
}
