/** Which merged phases can be looked at in the test environment, for the screen of the stage that builds them. */
import { useState } from 'react'
import type { PhaseDeploy } from '../../../main/stages/test-deploy/records'
import { ask, NO_ANSWER, useApi } from '../../ui/data'

export interface PhaseDeploys {
  /** By the phase’s number. */
  deploys: ReadonlyMap<number, PhaseDeploy>
  /** Something is being deployed. */
  busy: boolean
  /** The phase whose deployment is being asked for. */
  starting: number | null
  /** `setup`: it waits for the test environment to be set up, which is no failure. */
  deploy: (phase: number) => Promise<{ ok: boolean; setup: boolean; error: string | null }>
}

/** Without a test deployment in the pipeline it isn’t `enabled`, and asks for nothing. */
export function usePhaseDeploys(projectId: string, enabled: boolean): PhaseDeploys {
  const { stage08 } = window.plovin!
  const [starting, setStarting] = useState<number | null>(null)
  const { data: view, set } = useApi(
    'stage08.state',
    enabled && (() => stage08.state(projectId)),
    [projectId],
    {
      keep: false,
      follow: take => stage08.onState(pushed => pushed.projectId === projectId && take(pushed)),
    },
  )
  return {
    deploys: new Map(view?.phaseDeploys.map(each => [each.phase, each])),
    busy: Boolean(view?.working),
    starting,
    async deploy(phase) {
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
