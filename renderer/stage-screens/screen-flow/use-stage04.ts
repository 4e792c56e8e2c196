/** Stage 04 as its screen sees it, and everything that can be asked of it. */
import { useState } from 'react'
import type { Failure, Result } from '../../../main/core/result'
import type { ImportInput, ScreenScope, Stage04View } from '../../../main/stages/design/screen-flow/records'
import { ask, NO_ANSWER } from '../../ui/data'
import { type Shown, type StageHandle, useStageView } from '../common'

export interface PickedPen {
  token: string
  name: string
}

interface Stage04Handle extends StageHandle<Stage04View> {
  /** These three give the refusal, or null. */
  generate: (scope: ScreenScope) => Promise<Failure | null>
  importDesign: (input: ImportInput) => Promise<Failure | null>
  approve: (acknowledgeGaps: boolean, mark: string) => Promise<Failure | null>
  /** Has the screen say a refusal. */
  tell: (refusal: Failure) => void
  retry: () => Promise<boolean>
  /** Reads the screens from the design tool again. */
  sync: () => Promise<void>
  syncing: boolean
  /** Opens the design in its tool. */
  open: () => Promise<void>
  opening: boolean
  /** Null when nothing was picked. */
  pickPen: () => Promise<Result<PickedPen | null>>
  cancel: () => void
}

export function useStage04(projectId: string): Stage04Handle {
  const bridge = () => window.plovin!.stage04
  const { act, submit, ...handle } = useStageView('screen_flow', bridge, projectId)
  const [doing, setDoing] = useState<'sync' | 'open' | null>(null)
  return {
    ...handle,
    generate: scope => submit(() => bridge().generate(projectId, scope)),
    importDesign: input => submit(() => bridge().importDesign(projectId, input)),
    approve: (acknowledge, mark) => submit(() => bridge().approve(projectId, acknowledge, mark)),
    retry: () => act(() => bridge().retry(projectId)),
    async sync() {
      setDoing('sync')
      await act(() => bridge().sync(projectId))
      setDoing(null)
    },
    syncing: doing === 'sync',
    async open() {
      handle.clearError()
      setDoing('open')
      const answer = await ask(() => bridge().open(projectId), NO_ANSWER)
      setDoing(null)
      if (!answer.ok) handle.tell(answer.error)
    },
    opening: doing === 'open',
    pickPen: () => ask(() => bridge().pickPen(), NO_ANSWER),
    cancel: () => void bridge().cancel(projectId),
  }
}

export type LoadedStage04 = Shown<Stage04Handle>
