/** What the screen of stage 09 shows, and everything that it can ask of the stage. */
import type { ValidationOptions, WaiverTarget } from '../../../main/core/bridge/validation'
import type { TestAccount } from '../../../main/stages/validation/records'
import { ask } from '../../ui/data'
import { type Shown, useStageView } from '../common'

export type LoadedStage09 = Shown<ReturnType<typeof useStage09>>

export function useStage09(projectId: string) {
  const bridge = () => window.plovin!.stage09
  const { act, submit, showRefusal, ...handle } = useStageView('validation', bridge, projectId, {
    // The test environment may have got another version meanwhile, so the stage is read anew whenever its screen opens.
    fresh: true,
  })
  return {
    ...handle,
    /** Begins a new run. It uses the last plan of scenarios as long as the features document hasn't changed. */
    start: () => act(() => bridge().start(projectId)),
    /** Begins a run with settings that count for this run only. Answers why it was refused, or null. */
    startWith: (options: ValidationOptions) =>
      submit(() => ask(() => bridge().start(projectId, options), 'Couldn’t start the run.')),
    /** Begins a new run for which the agent plans the scenarios anew. */
    replan: () => act(() => bridge().start(projectId, { replan: true })),
    cancel: () => act(() => bridge().cancel(projectId)),
    /** `mark` stands for what the user was shown. The approval is refused when there is something newer. */
    approve: (mark: string) => act(() => bridge().approve(projectId, null, mark)),
    /** Answers the address of the scenario's screenshot, or null when this computer doesn't have it. */
    screenshot: (scenario: string) => bridge().screenshot(projectId, scenario),
    /** Saves the report to a file that the user picks. */
    async downloadReport() {
      const answer = await ask(() => bridge().downloadReport(projectId), 'Couldn’t save the report.')
      if (!answer.ok) showRefusal(answer.error)
    },
    /** Shows an output of the run in the system’s file manager. */
    reveal: (output: 'report' | 'screenshots' | 'traces') =>
      void ask(() => bridge().reveal(projectId, output)),
    /** Has the agent fix what fails. */
    fix: () => act(() => bridge().fix(projectId)),
    /** Answers the question that the agent has stopped on, and so has it go on. Answers why that was refused, or null. */
    answerFix: (answer: string) =>
      submit(() => ask(() => bridge().fix(projectId, answer), 'Couldn’t send the answer.')),
    setAutoFix: (enabled: boolean) => act(() => bridge().setAutoFix(projectId, enabled)),
    stopAutoFix: () => act(() => bridge().stopAutoFix(projectId)),
    /** Takes a failed scenario or requirement out of what holds up the approval. The approval keeps the note. */
    ignore: (target: WaiverTarget, note: string) => submit(() => bridge().ignore(projectId, target, note)),
    stopIgnoring: (target: WaiverTarget) => act(() => bridge().ignore(projectId, target, null)),
    saveTestAccount: (account: TestAccount) => submit(() => bridge().setTestAccount(projectId, account)),
    forgetTestAccount: () => act(() => bridge().setTestAccount(projectId, null)),
  }
}
