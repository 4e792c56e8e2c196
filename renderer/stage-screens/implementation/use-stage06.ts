/** Stage 06 as its screen sees it, and everything that can be asked of it. */
import type { Failure, Result } from '../../../main/core/result'
import type {
  PhaseApproval,
  Stage06Options,
  Stage06View,
  TaskMessageInput,
  TrackerLine,
} from '../../../main/stages/build/phases/records'
import { ask } from '../../ui/data'
import { type Shown, type StageHandle, useStageView } from '../common'

type Act = () => Promise<boolean>
/** For whoever says themselves why they were refused: the refusal, or null. */
type Ask = () => Promise<Failure | null>

interface Stage06Handle extends StageHandle<Stage06View> {
  /** Begins, or goes on from wherever the stage stopped. */
  start: Act
  /** After the task at work. */
  pause: Act
  /** At once. */
  stop: Act
  retry: Act
  skip: (phase: number, task: string) => Promise<boolean>
  setOptions: (options: Stage06Options) => Promise<boolean>
  /** What the mark stands for. */
  approvePhase: (input: PhaseApproval, mark: string) => Promise<Failure | null>
  refreshChecks: Ask
  rerunChecks: Ask
  fixPullRequest: Ask
  send: (message: TaskMessageInput) => Promise<Failure | null>
  /** What the agent wrote; nothing when it can’t be had. Without a task, of the phase’s plan. */
  taskLog: (phase: number, task: string | null) => Promise<Result<TrackerLine[]>>
}

export function useStage06(projectId: string): Stage06Handle {
  const bridge = () => window.plovin!.stage06
  const { act, submit, ...handle } = useStageView('implementation', bridge, projectId)
  return {
    ...handle,
    start: () => act(() => bridge().start(projectId)),
    pause: () => act(() => bridge().pause(projectId)),
    stop: () => act(() => bridge().stop(projectId)),
    retry: () => act(() => bridge().retry(projectId)),
    skip: (phase, task) => act(() => bridge().skip(projectId, phase, task)),
    setOptions: options => act(() => bridge().setOptions(projectId, options)),
    approvePhase: (input, mark) => submit(() => bridge().approvePhase(projectId, input, mark)),
    refreshChecks: () => submit(() => bridge().refreshChecks(projectId)),
    rerunChecks: () => submit(() => bridge().rerunChecks(projectId)),
    fixPullRequest: () => submit(() => bridge().fixPullRequest(projectId)),
    send: message => submit(() => ask(() => bridge().send(projectId, message), 'Couldn’t send the message.')),
    taskLog: (phase, task) => bridge().taskLog(projectId, phase, task),
  }
}

export type LoadedStage06 = Shown<Stage06Handle>
