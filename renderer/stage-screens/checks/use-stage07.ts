/** Stage 07 as its screen sees it, and everything that can be asked of it. */
import type { StartOptions } from '../../../main/core/bridge/testing'
import type { CheckKey } from '../../../main/stages/checks/records'
import { ask } from '../../ui/data'
import { type Shown, useStageView } from '../common'

export function useStage07(projectId: string) {
  const bridge = () => window.plovin!.stage07
  const { act, submit, showRefusal, ...handle } = useStageView('testing', bridge, projectId)
  return {
    ...handle,
    /** Runs every check in a new run. */
    start: () => act(() => bridge().start(projectId)),
    /** Starts a run with settings that hold for it alone. Answers with the refusal, or null. */
    startWith: (options: StartOptions) =>
      submit(() => ask(() => bridge().start(projectId, options), 'Couldn’t start the run.')),
    /** Goes on with an interrupted run. */
    resume: () => act(() => bridge().resume(projectId)),
    rerun: (check: CheckKey) => act(() => bridge().rerun(projectId, check)),
    cancel: () => act(() => bridge().cancel(projectId)),
    /** Answers with the refusal, or null. */
    dismiss: (findings: readonly string[], reason: string) =>
      submit(() => {
        if (findings.length > 1) {
          return ask(
            () => bridge().dismissMany(projectId, [...findings], reason),
            'Couldn’t dismiss the findings.',
          )
        }
        return ask(() => bridge().dismiss(projectId, findings[0]!, reason), 'Couldn’t dismiss the finding.')
      }),
    fix: (finding: string) => act(() => bridge().fix(projectId, finding)),
    /** Without `findings`, the agent gets a task for each finding of the check that it can fix. */
    createFixTasks: (check: CheckKey, findings?: string[]) =>
      act(() => bridge().createFixTasks(projectId, check, findings)),
    stopFix: () => act(() => bridge().stopFix(projectId)),
    /** `mark` stands for what the user saw. Answers with the refusal, as when there is something newer, or null. */
    approve: (note: string | null, mark: string, belonging: readonly string[]) =>
      submit(() =>
        ask(() => bridge().approve(projectId, note, mark, belonging), 'Couldn’t approve the stage.'),
      ),
    /** Answers with the refusal, or null. */
    pickFiles: (paths: readonly string[]) =>
      submit(() => ask(() => bridge().pickFiles(projectId, paths), 'Couldn’t run the checks again.')),
    checkLog: (check: CheckKey) => bridge().checkLog(projectId, check),
    /** Puts a summary of the run on the clipboard. */
    async share() {
      const answer = await ask(() => bridge().share(projectId), 'Couldn’t copy the run summary.')
      if (!answer.ok) showRefusal(answer.error)
      return answer.ok
    },
    /** Shows a file of the checkout in the system’s file manager. */
    reveal: (path: string) => void ask(() => bridge().reveal(projectId, path)),
  }
}

export type LoadedStage07 = Shown<ReturnType<typeof useStage07>>
