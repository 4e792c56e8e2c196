/** A project and what it has produced, kept up to date. */
import { useEffect, useEffectEvent, useRef } from 'react'
import type { StageView } from '../../../main/core/bridge/stage-view'
import { useArtifacts, useOnReturn, useProject } from '../../ui/data'

const LIVE_POLL_MS = 15_000

export function useLiveProject(id: string) {
  // Also while nothing is at work: a colleague may approve a stage, or begin one.
  const loaded = useProject(id, { everyMs: LIVE_POLL_MS })
  const project = loaded.data
  useStageNews(id, loaded.reload)
  useOnReturn(loaded.look)

  const artifacts = useArtifacts(id, { asOf: project?.lastActivity })
  return { loaded, artifacts }
}

const STAGES = [
  ...(['stage01', 'stage02', 'stage03', 'stage04', 'stage05'] as const),
  ...(['stage06', 'stage07', 'stage08', 'stage09', 'stage10'] as const),
]

/** A teammate or another program may have got a stage further, or the user has answered a question about it. */
function useStageNews(projectId: string, changed: () => void) {
  const known = useRef(new Map<string, string>())
  const hear = useEffectEvent(({ projectId: id, stage }: StageView) => {
    if (id !== projectId) return
    const before = known.current.get(stage.kind)
    known.current.set(stage.kind, stage.status)
    if (before !== stage.status) changed()
  })
  useEffect(() => {
    const stops = STAGES.map(stage => window.plovin?.[stage]?.onState(view => hear(view)))
    return () => {
      for (const stop of stops) stop?.()
    }
  }, [])
}
