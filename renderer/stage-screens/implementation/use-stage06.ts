/** Stage 06 as its screen sees it, and everything that can be asked of it. */
import type {
  PhaseApproval,
  Stage06Options,
  TaskMessageInput,
} from '../../../main/stages/build/phases/records'
import { ask } from '../../ui/data'
import { type Shown, useStageView } from '../common'

export function useStage06(projectId: string) {
  const bridge = () => window.plovin!.stage06
  const { act, submit, ...handle } = useStageView('implementation', bridge, projectId)
  return {
    ...handle,
    /** Begins, or goes on from wherever the stage stopped. */
    start: () => act(() => bridge().start(projectId)),
    /** Stops the work once the current task is done. */
    pause: () => act(() => bridge().pause(projectId)),
    /** Stops the work at once, in the middle of a task. */
    stop: () => act(() => bridge().stop(projectId)),
    retry: () => act(() => bridge().retry(projectId)),
    skip: (phase: number, task: string) => act(() => bridge().skip(projectId, phase, task)),
    setOptions: (options: Stage06Options) => act(() => bridge().setOptions(projectId, options)),

    // The following answer with the refusal, or null: whoever calls them says why they were refused.
    /** `mark` stands for what the user saw: when there is something newer, the approval is refused. */
    approvePhase: (input: PhaseApproval, mark: string) =>
      submit(() => bridge().approvePhase(projectId, input, mark)),
    refreshChecks: () => submit(() => bridge().refreshChecks(projectId)),
    rerunChecks: () => submit(() => bridge().rerunChecks(projectId)),
    fixPullRequest: () => submit(() => bridge().fixPullRequest(projectId)),
    /** Commits files that the user has changed, or goes on with the fixes that they belong to. */
    takeFiles: (paths: readonly string[]) => submit(() => bridge().takeFiles(projectId, paths)),
    leaveOutFiles: (paths: readonly string[]) => submit(() => bridge().leaveOutFiles(projectId, paths)),
    send: (message: TaskMessageInput) =>
      submit(() => ask(() => bridge().send(projectId, message), 'Couldn’t send the message.')),

    /** What the agent has written on a task, or, without one, on the phase’s plan. */
    taskLog: (phase: number, task: string | null) => bridge().taskLog(projectId, phase, task),
  }
}

export type LoadedStage06 = Shown<ReturnType<typeof useStage06>>
