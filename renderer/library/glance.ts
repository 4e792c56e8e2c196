/** What other screens need to know of a stage’s view, as it changes. */
import type { Result } from '../../main/core/result'
import { type LoadOptions, useApi } from '../ui/data'

interface StageBridge<View> {
  state: (projectId: string) => Promise<Result<View>>
  onState: (listener: (view: View) => void) => () => void
}

interface GlanceOptions<View, Seen> extends Pick<LoadOptions<Seen>, 'asOf' | 'everyMs'> {
  look: (view: View) => Seen
  /** Null: the stage needn’t be asked. */
  projectId: string | null
}

export const useGlance = <View extends { projectId: string }, Seen extends object>(
  name: string,
  bridge: () => StageBridge<View>,
  { look, projectId, ...options }: GlanceOptions<View, Seen>,
) =>
  useApi<Seen>(
    name,
    projectId &&
      (async () => {
        const answer = await bridge().state(projectId)
        return answer.ok ? { ok: true, data: look(answer.data) } : answer
      }),
    [projectId],
    {
      ...options,
      follow: take =>
        bridge().onState(view => {
          if (view.projectId === projectId) take(look(view))
        }),
    },
  )
