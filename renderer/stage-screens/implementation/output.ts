/** Reads what the agent has written on a task or a plan. The view itself has only the output of the newest work. */
import type { TrackerLine } from '../../../main/stages/build/phases/records'
import { type StageAgent, useStageAgent, useStoredLines } from '../common'
import type { LoadedStage06 } from './use-stage06'

/** The names of the agents’ programs, for the terminal’s title. */
const PROGRAM_NAME: Record<StageAgent['id'], string> = {
  claude_code: 'claude-code',
  opencode: 'opencode',
  gemini: 'gemini',
}

export const useProgramName = () => PROGRAM_NAME[useStageAgent().id]

interface WorkInPhase {
  phase: number
  /** The task’s id. Null for the planning of the phase. */
  task: string | null
  /** The output is read again when the status changes. */
  status: string
}

/** Null: the view has the output already, and nothing is read. */
export const useOutput = (handle: Pick<LoadedStage06, 'taskLog'>, work: WorkInPhase | null) =>
  useStoredLines<TrackerLine>(work && JSON.stringify([work.phase, work.task, work.status]), () =>
    handle.taskLog(work!.phase, work!.task),
  )
