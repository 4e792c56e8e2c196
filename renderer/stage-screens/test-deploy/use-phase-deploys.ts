/** Which merged phases are deployed to the test environment. The screen of the stage that builds the phases shows and deploys them. */
import { useState } from 'react'
import { ask, NO_ANSWER, useApi } from '../../ui/data'

export type PhaseDeploys = ReturnType<typeof usePhaseDeploys>

/** `enabled` is false where the pipeline has no test deployment: then nothing is asked of the main process. */
export function usePhaseDeploys(projectId: string, enabled: boolean) {
  const { stage08 } = window.plovin!
  /** The number of the phase whose deployment has just been asked for. */
  const [starting, setStarting] = useState<number | null>(null)
  const { data: view, set } = useApi(
    'stage08.state',
    enabled && (() => stage08.state(projectId)),
    [projectId],
    {
      // Not kept on disk: a deployment of an earlier visit would be shown as if it were still there.
      keep: false,
      follow: take =>
        stage08.onState(pushedView => {
          if (pushedView.projectId === projectId) take(pushedView)
        }),
    },
  )

  async function deploy(phase: number) {
    setStarting(phase)
    const answer = await ask(() => stage08.deployPhase(projectId, phase), NO_ANSWER)
    setStarting(null)
    if (answer.ok) {
      set(answer.data)
      return { ok: true, setup: false, error: null }
    }
    // The deployment waits until the test environment is set up, which is no failure.
    const { code, message } = answer.error
    return { ok: false, setup: code === 'setup_required', error: message }
  }

  return {
    /** By the phase’s number. */
    deploys: new Map(view?.phaseDeploys.map(phaseDeploy => [phaseDeploy.phase, phaseDeploy])),
    /** The test environment is being deployed to, with this phase or another version. */
    busy: Boolean(view?.working),
    /** The number of the phase whose deployment has been asked for and isn’t accepted yet. */
    starting,
    deploy,
  }
}
