/** What other screens need to know of a stage’s view, as it changes. */
import { useEffect, useEffectEvent, useState } from 'react'
import type { Result } from '../../main/core/result'
import { resolved } from '../projects/pipeline/requests'
import { ask, reuse, useApi } from '../ui/data'

interface StageBridge<View> {
  state: (projectId: string) => Promise<Result<View>>
  onState: (listener: (view: View) => void) => () => void
}

interface GlanceOptions<View, Seen> {
  look: (view: View) => Seen
  /** Null: the stage needn’t be asked. */
  projectId: string | null
  /** It is asked again whenever this changes. */
  asOf?: string
}

export function useGlance<View extends { projectId: string }, Seen extends object>(
  name: string,
  bridge: () => StageBridge<View>,
  { look, projectId, asOf }: GlanceOptions<View, Seen>,
) {
  const { data, loading } = useApi<Seen | null>(
    name,
    async () => {
      if (!projectId) return resolved(null)
      const answer = await bridge().state(projectId)
      return answer.ok ? { ok: true, data: look(answer.data) } : answer
    },
    [projectId],
    asOf,
  )
  const [held, setHeld] = useState({ data, seen: data })
  const current = held.data === data ? held : { data, seen: reuse(held.seen, data) }
  if (current !== held) setHeld(current)

  function show(view: View) {
    if (view.projectId !== projectId) return
    // Most of what a stage tells while it works is of no interest here.
    setHeld(last => {
      const seen = reuse(last.seen, look(view))
      return seen === last.seen ? last : { ...last, seen }
    })
  }
  const take = useEffectEvent(show)
  const follow = useEffectEvent(() => bridge().onState(view => take(view)))
  useEffect(() => (projectId ? follow() : undefined), [projectId])

  return {
    seen: current.seen,
    ready: !loading,
    /** For what other computers do, which nothing here tells. */
    async lookAgain() {
      if (!projectId) return
      const answer = await ask(() => bridge().state(projectId))
      if (answer.ok) show(answer.data)
    },
  }
}
