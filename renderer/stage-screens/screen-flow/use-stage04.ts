/** Stage 04 as its screen sees it, and everything that can be asked of it. */
import { useState } from 'react'
import type { ImportInput, ScreenScope } from '../../../main/stages/design/screen-flow/records'
import { ask, NO_ANSWER } from '../../ui/data'
import { type Shown, useStageView } from '../common'

export interface PickedPen {
  token: string
  name: string
}

export function useStage04(projectId: string) {
  const bridge = () => window.plovin!.stage04
  const { act, submit, ...handle } = useStageView('screen_flow', bridge, projectId)
  const [doing, setDoing] = useState<'sync' | 'open' | null>(null)
  return {
    ...handle,
    /** These three give the refusal, or null. */
    generate: (scope: ScreenScope) => submit(() => bridge().generate(projectId, scope)),
    importDesign: (input: ImportInput) => submit(() => bridge().importDesign(projectId, input)),
    approve: (acknowledgeGaps: boolean, mark: string) =>
      submit(() => bridge().approve(projectId, acknowledgeGaps, mark)),
    retry: () => act(() => bridge().retry(projectId)),
    /** Reads the screens from the design tool again. */
    async sync() {
      setDoing('sync')
      await act(() => bridge().sync(projectId))
      setDoing(null)
    },
    syncing: doing === 'sync',
    /** Opens the design in its tool. */
    async open() {
      handle.clearError()
      setDoing('open')
      const answer = await ask(() => bridge().open(projectId), NO_ANSWER)
      setDoing(null)
      if (!answer.ok) handle.showRefusal(answer.error)
    },
    opening: doing === 'open',
    /** Null when nothing was picked. */
    pickPen: () => ask(() => bridge().pickPen(), NO_ANSWER),
    cancel: () => void bridge().cancel(projectId),
  }
}

export type LoadedStage04 = Shown<ReturnType<typeof useStage04>>
