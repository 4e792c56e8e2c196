/** Stage 04 as its screen sees it, and everything that can be asked of it. */
import { useState } from 'react'
import type { ImportInput, ScreenScope } from '../../../main/stages/design/screen-flow/records'
import { ask, NO_ANSWER } from '../../ui/data'
import { type Shown, useStageView } from '../common'

/** A Pen.dev document that the user has picked. */
export interface PickedPen {
  /** Stands for the file in the main process. */
  token: string
  name: string
}

export function useStage04(projectId: string) {
  const bridge = () => window.plovin!.stage04
  const { act, submit, ...handle } = useStageView('screen_flow', bridge, projectId)
  const [toolAction, setToolAction] = useState<'sync' | 'open' | null>(null)

  return {
    ...handle,
    /** As `importDesign` and `approve`, answers why it was refused, or null. */
    generate: (scope: ScreenScope) => submit(() => bridge().generate(projectId, scope)),
    importDesign: (input: ImportInput) => submit(() => bridge().importDesign(projectId, input)),
    /** `mark` stands for the design that the user was shown: when there is a newer one, the approval is refused. */
    approve: (mark: string, { acknowledgeGaps }: { acknowledgeGaps: boolean }) =>
      submit(() => bridge().approve(projectId, acknowledgeGaps, mark)),
    retry: () => act(() => bridge().retry(projectId)),
    /** Reads the screens from the design tool again. */
    async sync() {
      setToolAction('sync')
      await act(() => bridge().sync(projectId))
      setToolAction(null)
    },
    syncing: toolAction === 'sync',
    /** Opens the design in its tool. */
    async open() {
      handle.clearError()
      setToolAction('open')
      const answer = await ask(() => bridge().open(projectId), NO_ANSWER)
      setToolAction(null)
      if (!answer.ok) handle.showRefusal(answer.error)
    },
    opening: toolAction === 'open',
    /** Lets the user pick a Pen.dev document. Null when they have picked none. */
    pickPen: () => ask(() => bridge().pickPen(), NO_ANSWER),
    cancel: () => void bridge().cancel(projectId),
  }
}

export type LoadedStage04 = Shown<ReturnType<typeof useStage04>>
