/** What moving to the picked template would change in the project. */
import { useEffect, useEffectEvent } from 'react'
import { useApi } from '../../../ui/data'

/** The template was removed, or is published no more. */
export const TARGET_GONE_CODE = 'validation_failed'

/** `onGone` gets a message when the picked template can't be used any more. */
export function useSwitchPreview(
  projectId: string,
  templateId: string | null,
  onGone: (message: string) => void,
) {
  const { data, error, errorCode, loading, refreshing, reload } = useApi(
    'pipeline.getTemplateSwitch',
    templateId && (() => window.plovin!.pipeline.getTemplateSwitch(projectId, templateId)),
    [projectId, templateId],
    // Not kept on disk for the next visit: the project may have changed by then.
    { keep: false },
  )

  const goneMessage = errorCode === TARGET_GONE_CODE ? error : null
  const reportGone = useEffectEvent(onGone)
  useEffect(() => {
    if (goneMessage) reportGone(goneMessage)
  }, [goneMessage])

  // After a template is gone, another one is picked, or none: so the error isn't shown as one of the preview.
  const isPending = loading || refreshing || goneMessage !== null
  return {
    preview: isPending ? null : data,
    error: error === null || goneMessage ? null : { code: errorCode!, message: error },
    loading: isPending,
    reload,
  }
}
