/** Tells screens that a stage has got further, whoever has done it. */
import { useEffect, useEffectEvent, useRef } from 'react'
import type { StageView } from '../../../main/core/bridge/stage-view'

/** The bridges of all stages, by their names in `window.plovin`. */
const STAGES = [
  'stage01',
  'stage02',
  'stage03',
  'stage04',
  'stage05',
  'stage06',
  'stage07',
  'stage08',
  'stage09',
  'stage10',
] as const

/**
 * Calls back when a stage on this computer has another status, and at the first news of each stage. The user may have approved it, or a
 * teammate or another program have got it further.
 */
export function useStageNews(changed: (projectId: string) => unknown) {
  const lastStatuses = useRef(new Map<string, string>())
  const noteStatus = useEffectEvent(({ projectId, stage }: StageView) => {
    const key = `${projectId} ${stage.kind}`
    const lastStatus = lastStatuses.current.get(key)
    lastStatuses.current.set(key, stage.status)
    if (lastStatus !== stage.status) changed(projectId)
  })
  useEffect(() => {
    const stops = STAGES.map(stage => window.plovin?.[stage]?.onState(view => noteStatus(view)))
    return () => {
      for (const stop of stops) stop?.()
    }
  }, [])
}
