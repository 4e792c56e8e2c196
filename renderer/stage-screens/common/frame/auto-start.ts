/**
 * Whoever came here to start the stage needn’t press the button again. Going back or reloading starts nothing: the wish
 * is used up by the first view that there is, whatever it says.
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
  const wanted = useRef(wantsAutoStart(location.state))
  const arrive = useEffectEvent(() => {
    if (!view || !wanted.current) return
    wanted.current = false
    void navigate(location.pathname, { replace: true, state: null })
    if (!view.working && !view.elsewhere && canStart(view)) start(view)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first view decides
  useEffect(() => arrive(), [view])
}
