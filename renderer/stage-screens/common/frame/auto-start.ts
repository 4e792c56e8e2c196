/**
 * Starts a stage whose screen was opened to start it, so that nobody has to press a second button. Once there is a view of the stage,
 * the wish is taken out of the address's state, whether or not the stage could start: going back or reloading starts nothing.
 */
import { useEffect, useEffectEvent, useRef } from 'react'
import { useLocation, useNavigate } from 'react-router'
import type { StageView } from '../../../../main/core/bridge/stage-view'
import { wantsAutoStart } from '../../../ui/format'
import type { StageHandle } from './stage-view'

export function useAutoStart<View extends StageView>(
  { state, remembered }: Pick<StageHandle<View>, 'state' | 'remembered'>,
  canStart: (view: View) => boolean,
  start: (view: View) => unknown,
) {
  const view = remembered ? null : state
  const location = useLocation()
  const navigate = useNavigate()
  const isStartWanted = useRef(wantsAutoStart(location.state))
  const decideAtFirstView = useEffectEvent(() => {
    if (!view || !isStartWanted.current) return
    isStartWanted.current = false
    void navigate(location.pathname, { replace: true, state: null })
    if (!view.working && !view.elsewhere && canStart(view)) start(view)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first view decides
  useEffect(() => decideAtFirstView(), [view])
}
