/** Stage 03 as its screen sees it, and everything that can be asked of it. */
import type { Result } from '../../../main/core/result'
import type { IdentityDecision, IdentityRequest } from '../../../main/stages/design/identity/records'
import { ask } from '../../ui/data'
import { type Shown, useStageView } from '../common'

export type LoadedStage03 = Shown<ReturnType<typeof useStage03>>

export function useStage03(projectId: string) {
  const bridge = () => window.plovin!.stage03
  const { act, submit, showRefusal, ...handle } = useStageView('visual_identity', bridge, projectId)

  async function get<T>(request: () => Promise<Result<T | null>>, failure: string): Promise<T | null> {
    handle.clearError()
    const answer = await ask(request, failure)
    if (answer.ok) return answer.data
    showRefusal(answer.error)
    return null
  }

  return {
    ...handle,
    showRefusal,
    generate: (request: IdentityRequest) => act(() => bridge().generate(projectId, request)),
    /** For the dialog: why it couldn’t begin, or null. */
    regenerate: (request: IdentityRequest) => submit(() => bridge().generate(projectId, request)),
    /** The screen shows the decision at once, and takes it back when it can’t be kept. */
    decide: (decision: IdentityDecision) => act(() => bridge().decide(projectId, decision), { quiet: true }),
    /** For the dialog: why the decision was refused, or null. */
    save: (decision: IdentityDecision) => submit(() => bridge().decide(projectId, decision), { quiet: true }),
    retry: () => act(() => bridge().retry(projectId)),
    /** What the mark stands for. */
    approve: (mark: string) => act(() => bridge().approve(projectId, mark)),
    /** The folder that the files were saved in; null when they weren’t. */
    download: () => get(() => bridge().download(projectId), 'Couldn’t save the files.'),
    /** Null when the user has picked none, or one that can’t be used. */
    pickLogo: (onDark?: boolean) => get(() => bridge().pickLogo(onDark), 'Couldn’t read the logo.'),
    cancel: () => void bridge().cancel(projectId),
  }
}
