/** Which merged phases can be looked at in the test environment, for the screen of the stage that builds them. */
import { useState } from 'react'
import { ask, NO_ANSWER, useApi } from '../../ui/data'

export type PhaseDeploys = ReturnType<typeof usePhaseDeploys>

/** Without a test deployment in the pipeline it isn’t `enabled`, and asks for nothing. */
export function usePhaseDeploys(projectId: string, enabled: boolean) {
  const { stage08 } = window.plovin!
  const [starting, setStarting] = useState<number | null>(null)
  const { data: view, set } = useApi(
    'stage08.state',
    enabled && (() => stage08.state(projectId)),
    [projectId],
    {
      keep: false,
      follow: take =>
        stage08.onState(pushed => {
          if (pushed.projectId === projectId) take(pushed)
        }),
    },
  )
  return {
    /** By the phase’s number. */
    deploys: new Map(view?.phaseDeploys.map(each => [each.phase, each])),
    /** Something is being deployed. */
    busy: Boolean(view?.working),
    /** The phase whose deployment is being asked for. */
    starting,
    /** `setup`: it waits for the test environment to be set up, which is no failure. */
    async deploy(phase: number) {
      setStarting(phase)
      const answer = await ask(() => stage08.deployPhase(projectId, phase), NO_ANSWER)
      setStarting(null)
      if (answer.ok) {
        set(answer.data)
        return { ok: true, setup: false, error: null }
      }
      const { code, message } = answer.error
      return { ok: false, setup: code === 'setup_required', error: message }
    },
  }
}
