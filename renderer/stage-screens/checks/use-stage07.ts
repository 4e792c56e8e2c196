/** Stage 07 as its screen sees it, and everything that can be asked of it. */
import type { StartOptions } from '../../../main/core/bridge/testing'
import type { Failure, Result } from '../../../main/core/result'
import type { CheckKey, OutputLine, Stage07View } from '../../../main/stages/checks/records'
import { ask } from '../../ui/data'
import { type Shown, type StageHandle, useStageView } from '../common'

/** For a dialog that says itself why it was refused: the refusal, or null. */
type Submit = Promise<Failure | null>

interface Stage07Handle extends StageHandle<Stage07View> {
  /** A new run of every check. */
  start: () => Promise<boolean>
  /** The same, with settings for this run only. */
  startWith: (options: StartOptions) => Submit
  /** Goes on with what was cut off. */
  resume: () => Promise<boolean>
  rerun: (check: CheckKey) => Promise<boolean>
  cancel: () => Promise<boolean>
  dismiss: (findings: readonly string[], reason: string) => Submit
  fix: (finding: string) => Promise<boolean>
  /** Without findings, all of the check that the agent can fix. */
  createFixTasks: (check: CheckKey, findings?: string[]) => Promise<boolean>
  stopFix: () => Promise<boolean>
  /** What the mark stands for. */
  approve: (note: string | null, mark: string) => Submit
  checkLog: (check: CheckKey) => Promise<Result<OutputLine[]>>
  /** Puts a summary of the run on the clipboard. */
  share: () => Promise<boolean>
  /** Shows a file of the checkout in the system’s file manager. */
  reveal: (path: string) => void
}

export function useStage07(projectId: string): Stage07Handle {
  const bridge = () => window.plovin!.stage07
  const { act, submit, tell, ...handle } = useStageView('testing', bridge, projectId)
  return {
    ...handle,
    start: () => act(() => bridge().start(projectId)),
    startWith: options =>
      submit(() => ask(() => bridge().start(projectId, options), 'Couldn’t start the run.')),
    resume: () => act(() => bridge().resume(projectId)),
    rerun: check => act(() => bridge().rerun(projectId, check)),
    cancel: () => act(() => bridge().cancel(projectId)),
    dismiss: ([first, ...more], reason) =>
      submit(() =>
        more.length
          ? ask(
              () => bridge().dismissMany(projectId, [first!, ...more], reason),
              'Couldn’t dismiss the findings.',
            )
          : ask(() => bridge().dismiss(projectId, first!, reason), 'Couldn’t dismiss the finding.'),
      ),
    fix: finding => act(() => bridge().fix(projectId, finding)),
    createFixTasks: (check, findings) => act(() => bridge().createFixTasks(projectId, check, findings)),
    stopFix: () => act(() => bridge().stopFix(projectId)),
    approve: (note, mark) =>
      submit(() => ask(() => bridge().approve(projectId, note, mark), 'Couldn’t approve the stage.')),
    checkLog: check => bridge().checkLog(projectId, check),
    async share() {
      const answer = await ask(() => bridge().share(projectId), 'Couldn’t copy the run summary.')
      if (!answer.ok) tell(answer.error)
      return answer.ok
    },
    reveal: path => void ask(() => bridge().reveal(projectId, path)),
  }
}

export type LoadedStage07 = Shown<Stage07Handle>
