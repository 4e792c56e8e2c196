/** Stage 03 as its screen sees it, and everything that can be asked of it. */
import type { Failure, Result } from '../../../main/core/result'
import type {
  IdentityDecision,
  IdentityRequest,
  PickedLogo,
  Stage03View,
} from '../../../main/stages/design/identity/records'
import { ask } from '../../ui/data'
import { type Shown, type StageHandle, useStageView } from '../common'

interface Stage03Handle extends StageHandle<Stage03View> {
  generate: (request: IdentityRequest) => Promise<boolean>
  /** For the dialog: why it couldn’t begin, or null. */
  regenerate: (request: IdentityRequest) => Promise<Failure | null>
  /** The screen shows the decision at once, and takes it back when it can’t be kept. */
  decide: (decision: IdentityDecision) => Promise<boolean>
  /** For the dialog: why the decision was refused, or null. */
  save: (decision: IdentityDecision) => Promise<Failure | null>
  retry: () => Promise<boolean>
  /** What the mark stands for. */
  approve: (mark: string) => Promise<boolean>
  /** The folder that the files were saved in; null when they weren’t. */
  download: () => Promise<string | null>
  /** Null when the user has picked none, or one that can’t be used. */
  pickLogo: (onDark?: boolean) => Promise<{ token: string; logo: PickedLogo } | null>
  cancel: () => void
  /** Has the screen say a refusal that `regenerate` gave. */
  tell: (refusal: Failure) => void
}

export type LoadedStage03 = Shown<Stage03Handle>

export function useStage03(projectId: string): Stage03Handle {
  const bridge = () => window.plovin!.stage03
  const { act, submit, tell, ...handle } = useStageView('visual_identity', bridge, projectId)

  async function get<T>(request: () => Promise<Result<T | null>>, failure: string): Promise<T | null> {
    handle.clearError()
    const answer = await ask(request, failure)
    if (answer.ok) return answer.data
    tell(answer.error)
    return null
  }

  return {
    ...handle,
    tell,
    generate: request => act(() => bridge().generate(projectId, request)),
    regenerate: request => submit(() => bridge().generate(projectId, request)),
    decide: decision => act(() => bridge().decide(projectId, decision), true),
    save: decision => submit(() => bridge().decide(projectId, decision), true),
    retry: () => act(() => bridge().retry(projectId)),
    approve: mark => act(() => bridge().approve(projectId, mark)),
    download: () => get(() => bridge().download(projectId), 'Couldn’t save the files.'),
    pickLogo: onDark => get(() => bridge().pickLogo(onDark), 'Couldn’t read the logo.'),
    cancel: () => void bridge().cancel(projectId),
  }
}
