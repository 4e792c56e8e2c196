/** Keeps a screen informed of a part of another stage’s view, as it changes. */
import type { Result } from '../../main/core/result'
import { type LoadOptions, useApi } from '../ui/data'

interface StageBridge<View> {
  state: (projectId: string) => Promise<Result<View>>
  onState: (listener: (view: View) => void) => () => void
}

interface GlanceOptions<View, Seen> extends Pick<LoadOptions<Seen>, 'asOf' | 'everyMs'> {
  /** Picks what the screen needs to know out of the stage's view. */
  extract: (view: View) => Seen
  /** Null when there is nothing to ask the stage. */
  projectId: string | null
}

/** `name` is the one under which the answer is cached, as "stage06.phases". */
export function useGlance<View extends { projectId: string }, Seen extends object>(
  name: string,
  bridge: () => StageBridge<View>,
  { extract, projectId, ...options }: GlanceOptions<View, Seen>,
) {
  const load = async (id: string): Promise<Result<Seen>> => {
    const answer = await bridge().state(id)
    return answer.ok ? { ok: true, data: extract(answer.data) } : answer
  }
  return useApi<Seen>(name, projectId && (() => load(projectId)), [projectId], {
    ...options,
    follow: onNews =>
      bridge().onState(view => {
        if (view.projectId === projectId) onNews(extract(view))
      }),
  })
}
