/** Which merged phases can be looked at in the test environment, for the screen of the stage that builds them. */
import { useEffect, useState } from 'react'
import type { PhaseDeploy, Stage08View } from '../../../main/stages/test-deploy/records'
import { ask } from '../../ui/data'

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
  const [state, setState] = useState<Stage08View | null>(null)
  const [starting, setStarting] = useState<number | null>(null)

  useEffect(() => {
    if (!enabled) return
    let current = true
    const take = (view: Stage08View) => {
      if (current && view.projectId === projectId) setState(view)
    }
    const { state: read, onState } = window.plovin!.stage08
    void ask(() => read(projectId)).then(answer => answer.ok && take(answer.data))
    const leave = onState(take)
    return () => {
      current = false
      leave()
    }
  }, [projectId, enabled])

  const view = enabled && state?.projectId === projectId ? state : null
  return {
    deploys: new Map(view?.phaseDeploys.map(each => [each.phase, each])),
    busy: Boolean(view?.working),
    starting,
    async deploy(phase) {
      setStarting(phase)
      const answer = await ask(
        () => window.plovin!.stage08.deployPhase(projectId, phase),
        'Something went wrong talking to the executor.',
      )
      setStarting(null)
      if (answer.ok) {
        setState(answer.data)
        return { ok: true, setup: false, error: null }
      }
      const { code, message } = answer.error
      return { ok: false, setup: code === 'setup_required', error: message }
    },
  }
}
