import { useEffect, useEffectEvent, useRef } from 'react'
import type { StageView } from '../../../main/core/bridge/stage-view'

const STAGES = [
  ...(['stage01', 'stage02', 'stage03', 'stage04', 'stage05'] as const),
  ...(['stage06', 'stage07', 'stage08', 'stage09', 'stage10'] as const),
]

/**
 * Calls back when a stage on this computer has another status. The user may have approved it, or a teammate or another program have got
 * it further.
 */
export function useStageNews(changed: (projectId: string) => unknown) {
  const known = useRef(new Map<string, string>())
  const hear = useEffectEvent(({ projectId, stage }: StageView) => {
    const key = `${projectId} ${stage.kind}`
    const before = known.current.get(key)
    known.current.set(key, stage.status)
    if (before !== stage.status) changed(projectId)
  })
  useEffect(() => {
    const stops = STAGES.map(stage => window.plovin?.[stage]?.onState(view => hear(view)))
    return () => {
      for (const stop of stops) stop?.()
    }
  }, [])
}
