/** Stage 09 as its screen sees it, and everything that can be asked of it. */
import type { ValidationOptions, WaiverTarget } from '../../../main/core/bridge/validation'
import type { Failure, Result } from '../../../main/core/result'
import type { Stage09View, TestAccount } from '../../../main/stages/validation/records'
import { ask } from '../../ui/data'
import { type Shown, type StageHandle, useStageView } from '../common'

/** For a dialog that says itself why it was refused: the refusal, or null. */
type Submit = Promise<Failure | null>

interface Stage09Handle extends StageHandle<Stage09View> {
  /** A new run, with the last plan while that still fits. */
  start: () => Promise<boolean>
  /** The same, with settings for this run only. */
  startWith: (options: ValidationOptions) => Submit
  /** A new run with a new plan. */
  replan: () => Promise<boolean>
  cancel: () => Promise<boolean>
  /** What the mark stands for. */
  approve: (mark: string) => Promise<boolean>
  /** The picture’s address; null when it isn’t here. */
  screenshot: (scenario: string) => Promise<Result<string | null>>
  /** Saves the report where the user says. */
  downloadReport: () => Promise<void>
  /** Shows what the run has written in the system’s file manager. */
  reveal: (what: 'report' | 'screenshots' | 'traces') => void
  /** The agent mends what fails. */
  fix: () => Promise<boolean>
  /** What the agent has asked, for it to go on. */
  answerFix: (answer: string) => Submit
  setAutoFix: (enabled: boolean) => Promise<boolean>
  stopAutoFix: () => Promise<boolean>
  ignore: (target: WaiverTarget, note: string) => Submit
  stopIgnoring: (target: WaiverTarget) => Promise<boolean>
  saveTestAccount: (account: TestAccount) => Submit
  forgetTestAccount: () => Promise<boolean>
}

export type LoadedStage09 = Shown<Stage09Handle>

export function useStage09(projectId: string): Stage09Handle {
  const bridge = () => window.plovin!.stage09
  const { act, submit, tell, ...handle } = useStageView('validation', bridge, projectId, { fresh: true })
  return {
    ...handle,
    start: () => act(() => bridge().start(projectId)),
    startWith: options =>
      submit(() => ask(() => bridge().start(projectId, options), 'Couldn’t start the run.')),
    replan: () => act(() => bridge().start(projectId, { replan: true })),
    cancel: () => act(() => bridge().cancel(projectId)),
    approve: mark => act(() => bridge().approve(projectId, null, mark)),
    screenshot: scenario => bridge().screenshot(projectId, scenario),
    async downloadReport() {
      const answer = await ask(() => bridge().downloadReport(projectId), 'Couldn’t save the report.')
      if (!answer.ok) tell(answer.error)
    },
    reveal: what => void ask(() => bridge().reveal(projectId, what)),
    fix: () => act(() => bridge().fix(projectId)),
    answerFix: answer =>
      submit(() => ask(() => bridge().fix(projectId, answer), 'Couldn’t send the answer.')),
    setAutoFix: enabled => act(() => bridge().setAutoFix(projectId, enabled)),
    stopAutoFix: () => act(() => bridge().stopAutoFix(projectId)),
    ignore: (target, note) => submit(() => bridge().ignore(projectId, target, note)),
    stopIgnoring: target => act(() => bridge().ignore(projectId, target, null)),
    saveTestAccount: account => submit(() => bridge().setTestAccount(projectId, account)),
    forgetTestAccount: () => act(() => bridge().setTestAccount(projectId, null)),
  }
}
