/** What moving to the picked template would change in the project. */
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import type { Result } from '../../../../main/core/result'
import type { TemplatePlan } from '../../../../main/session/records'
import { ask } from '../../../ui/data'

/** The template was removed, or is published no more. */
export const TARGET_GONE_CODE = 'validation_failed'

export function useSwitchPreview(
  projectId: string,
  templateId: string | null,
  onGone: (message: string) => void,
) {
  const [round, setRound] = useState(0)
  const wanted = templateId && `${projectId} ${templateId} ${round}`
  const [answer, setAnswer] = useState<{ to: string; result: Result<TemplatePlan> } | null>(null)
  const take = useEffectEvent((to: string, result: Result<TemplatePlan>) => {
    if (!result.ok && result.error.code === TARGET_GONE_CODE) onGone(result.error.message)
    else setAnswer({ to, result })
  })

  useEffect(() => {
    if (!templateId || !wanted) return
    let current = true
    void ask(() => window.plovin!.pipeline.getTemplateSwitch(projectId, templateId)).then(result => {
      if (current) take(wanted, result)
    })
    return () => {
      current = false
    }
  }, [projectId, templateId, wanted])

  const result = answer?.to === wanted ? answer?.result : null
  return {
    preview: result?.ok ? result.data : null,
    error: result && !result.ok ? result.error : null,
    loading: wanted !== null && !result,
    reload: useCallback(() => setRound(last => last + 1), []),
  }
}
