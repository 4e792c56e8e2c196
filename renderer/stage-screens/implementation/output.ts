/** What the agent wrote on the work on show, when that isn’t what the view brings along. */
import type { TrackerLine } from '../../../main/stages/build/phases/records'
import { type StageAgent, useStageAgent, useStoredLines } from '../common'
import type { LoadedStage06 } from './use-stage06'

/** The agent as its program is called. */
const CLI: Record<StageAgent['id'], string> = {
  claude_code: 'claude-code',
  opencode: 'opencode',
  gemini: 'gemini',
}
export const useCli = () => CLI[useStageAgent().id]

interface Work {
  phase: number
  /** Without a task, the phase’s plan. */
  task: string | null
  /** A change means that there is more to read. */
  status: string
}

/** Asks for nothing without work. */
export const useOutput = (handle: Pick<LoadedStage06, 'taskLog'>, work: Work | null) =>
  useStoredLines<TrackerLine>(work && JSON.stringify([work.phase, work.task, work.status]), () =>
    handle.taskLog(work!.phase, work!.task),
  )
