/** What the agent wrote on the work on show, when that isn’t what the view brings along. */
import { useEffect, useEffectEvent, useState } from 'react'
import type { TrackerLine } from '../../../main/stages/build/phases/records'
import { type StageAgent, useStageAgent } from '../common'
import type { LoadedStage06 } from './use-stage06'

/** The agent as its program is called. */
const CLI: Record<StageAgent['id'], string> = {
  claude_code: 'claude-code',
  opencode: 'opencode',
  gemini: 'gemini',
}
export const useCli = () => CLI[useStageAgent().id]

export interface Work {
  phase: number
  /** Without a task, the phase’s plan. */
  task: string | null
  /** A change means that there is more to read. */
  status: string
}

/** Asks for nothing without work. */
export function useOutput(s: Pick<LoadedStage06, 'taskLog'>, work: Work | null) {
  const key = work && JSON.stringify([work.phase, work.task, work.status])
  const [known, setKnown] = useState<{ key: string; lines: TrackerLine[] } | null>(null)
  const load = useEffectEvent(async (isCurrent: () => boolean) => {
    if (!work || !key) return
    const lines = await s.taskLog(work.phase, work.task)
    if (isCurrent()) setKnown({ key, lines })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another key is other work
  useEffect(() => {
    let current = true
    void load(() => current)
    return () => {
      current = false
    }
  }, [key])
  const there = known !== null && known.key === key
  return { lines: there ? known.lines : NONE, loading: key !== null && !there }
}

const NONE: TrackerLine[] = []
