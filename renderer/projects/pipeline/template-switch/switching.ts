/** Which template is picked in the dialog, what moving the project to it would change, and the move itself. */
import { useState } from 'react'
import type { Project } from '../../../../main/session/records'
import { useAction, useConnectivity } from '../../../ui/data'
import { STALE_PLAN_CODES } from '../../changes'
import { TARGET_GONE_CODE, useSwitchPreview } from './preview'
import { switchDisabledReason } from './words'

interface TemplateSwitchOptions {
  project: Project
  initialTemplateId: string | null
  /** Has to load the templates again, since the picked one can't be used any more. */
  onTemplateGone: () => void
  onClose: () => void
  /** Has to load the project again. */
  onChanged: () => void
}

export function useTemplateSwitch({
  project,
  initialTemplateId,
  onTemplateGone,
  onClose,
  onChanged,
}: TemplateSwitchOptions) {
  const { online } = useConnectivity()
  const [pickedId, setPickedId] = useState(initialTemplateId)
  const [error, setError] = useState<string | null>(null)
  const { busy, run } = useAction<'switch'>()

  const dropPicked = (message: string) => {
    setError(message)
    setPickedId(null)
    onTemplateGone()
  }
  const { reload: reloadPreview, ...previewState } = useSwitchPreview(project.id, pickedId, dropPicked)
  const { preview } = previewState

  const pick = (templateId: string) => {
    setError(null)
    setPickedId(templateId)
  }

  const apply = async () => {
    if (!pickedId || !preview) return
    setError(null)
    const result = await run(
      'switch',
      () => window.plovin!.pipeline.applyTemplateSwitch(project.id, pickedId, preview.toVersion),
      'Couldn’t change the pipeline.',
    )
    if (result.ok) {
      onClose()
      return onChanged()
    }

    if (result.error.code === TARGET_GONE_CODE) return dropPicked(result.error.message)
    setError(result.error.message)
    if (STALE_PLAN_CODES.has(result.error.code)) {
      reloadPreview()
      onChanged()
    }
  }

  return {
    pickedId,
    pick,
    preview,
    previewError: previewState.error,
    reloadPreview,
    /** Why the move can't be made now. Undefined when it can. */
    disabledReason: switchDisabledReason(online, previewState),
    apply,
    isApplying: busy !== null,
    error,
  }
}
