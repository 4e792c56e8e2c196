/** Stage 09 as its screen sees it, and everything that can be asked of it. */
import type { ValidationOptions, WaiverTarget } from '../../../main/core/bridge/validation'
import type { TestAccount } from '../../../main/stages/validation/records'
import { ask } from '../../ui/data'
import { type Shown, useStageView } from '../common'

export type LoadedStage09 = Shown<ReturnType<typeof useStage09>>

export function useStage09(projectId: string) {
  const bridge = () => window.plovin!.stage09
  const { act, submit, showRefusal, ...handle } = useStageView('validation', bridge, projectId, {
    fresh: true,
  })
  return {
    ...handle,
    /** A new run, with the last plan while that still fits. */
    start: () => act(() => bridge().start(projectId)),
    /** The same, with settings for this run only. The refusal, or null. */
    startWith: (options: ValidationOptions) =>
      submit(() => ask(() => bridge().start(projectId, options), 'Couldn’t start the run.')),
    /** A new run with a new plan. */
    replan: () => act(() => bridge().start(projectId, { replan: true })),
    cancel: () => act(() => bridge().cancel(projectId)),
    /** What the mark stands for. */
    approve: (mark: string) => act(() => bridge().approve(projectId, null, mark)),
    /** The picture’s address; null when it isn’t here. */
    screenshot: (scenario: string) => bridge().screenshot(projectId, scenario),
    /** Saves the report where the user says. */
    async downloadReport() {
      const answer = await ask(() => bridge().downloadReport(projectId), 'Couldn’t save the report.')
      if (!answer.ok) showRefusal(answer.error)
    },
    /** Shows what the run has written in the system’s file manager. */
    reveal: (what: 'report' | 'screenshots' | 'traces') => void ask(() => bridge().reveal(projectId, what)),
    /** The agent mends what fails. */
    fix: () => act(() => bridge().fix(projectId)),
    /** What the agent has asked, for it to go on. The refusal, or null. */
    answerFix: (answer: string) =>
      submit(() => ask(() => bridge().fix(projectId, answer), 'Couldn’t send the answer.')),
    setAutoFix: (enabled: boolean) => act(() => bridge().setAutoFix(projectId, enabled)),
    stopAutoFix: () => act(() => bridge().stopAutoFix(projectId)),
    ignore: (target: WaiverTarget, note: string) => submit(() => bridge().ignore(projectId, target, note)),
    stopIgnoring: (target: WaiverTarget) => act(() => bridge().ignore(projectId, target, null)),
    saveTestAccount: (account: TestAccount) => submit(() => bridge().setTestAccount(projectId, account)),
    forgetTestAccount: () => act(() => bridge().setTestAccount(projectId, null)),
  }
}
