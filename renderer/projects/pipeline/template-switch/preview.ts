/** What moving to the picked template would change in the project. */
import { useEffect, useEffectEvent } from 'react'
import { useApi } from '../../../ui/data'

/** The template was removed, or is published no more. */
export const TARGET_GONE_CODE = 'validation_failed'

export function useSwitchPreview(
  projectId: string,
  templateId: string | null,
  onGone: (message: string) => void,
) {
  const { data, error, errorCode, loading, refreshing, reload } = useApi(
    'pipeline.getTemplateSwitch',
    templateId && (() => window.plovin!.pipeline.getTemplateSwitch(projectId, templateId)),
    [projectId, templateId],
    { keep: false },
  )
  const gone = errorCode === TARGET_GONE_CODE ? error : null
  const tell = useEffectEvent(onGone)
  useEffect(() => {
    if (gone) tell(gone)
  }, [gone])
  const isOpen = loading || refreshing || gone !== null
  return {
    preview: isOpen ? null : data,
    error: error === null || gone ? null : { code: errorCode!, message: error },
    loading: isOpen,
    reload,
  }
}
