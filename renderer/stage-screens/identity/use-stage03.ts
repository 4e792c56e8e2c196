/** Stage 03 as its screen sees it, and everything that can be asked of it. */
import type { Result } from '../../../main/core/result'
import type { IdentityDecision, IdentityRequest } from '../../../main/stages/design/identity/records'
import { ask } from '../../ui/data'
import { type Shown, useStageView } from '../common'

export type LoadedStage03 = Shown<ReturnType<typeof useStage03>>

export function useStage03(projectId: string) {
  const bridge = () => window.plovin!.stage03
  const { act, submit, showRefusal, ...handle } = useStageView('visual_identity', bridge, projectId)

  /** For what doesn’t change the stage. Null after a failure, which the screen then shows. */
  async function request<T>(send: () => Promise<Result<T | null>>, failure: string): Promise<T | null> {
    handle.clearError()
    const answer = await ask(send, failure)
    if (answer.ok) return answer.data
    showRefusal(answer.error)
    return null
  }

  return {
    ...handle,
    showRefusal,
    generate: (request: IdentityRequest) => act(() => bridge().generate(projectId, request)),
    /** As `generate`, but for a dialog, which shows a refusal itself: answers why the run couldn’t begin, or null. */
    regenerate: (request: IdentityRequest) => submit(() => bridge().generate(projectId, request)),
    /** Only an approval waits until the decision is saved, and nothing else on the screen. */
    decide: (decision: IdentityDecision) => act(() => bridge().decide(projectId, decision), { quiet: true }),
    /** As `decide`, but for a dialog: answers why the decision was refused, or null. */
    save: (decision: IdentityDecision) => submit(() => bridge().decide(projectId, decision), { quiet: true }),
    retry: () => act(() => bridge().retry(projectId)),
    /** Approves what the user was shown, which the mark stands for. */
    approve: (mark: string) => act(() => bridge().approve(projectId, mark)),
    /** Saves the files, and answers the folder that they are in now; null when they weren’t saved. */
    download: () => request(() => bridge().download(projectId), 'Couldn’t save the files.'),
    /** Lets the user pick a file. Null when they have picked none, or one that can’t be used. */
    pickLogo: (onDark?: boolean) => request(() => bridge().pickLogo(onDark), 'Couldn’t read the logo.'),
    cancel: () => void bridge().cancel(projectId),
  }
}
