/** Stage 08 as its screen sees it, and everything that can be asked of it. */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { DeployStepKey } from '../../../main/deploy/records'
import type { SetupInput } from '../../../main/stages/common/deploying/setup/records'
import type { SetupChanges, Stage08View } from '../../../main/stages/test-deploy/records'
import { notifyIntegrationsChanged } from '../../integrations/catalog'
import { ask } from '../../ui/data'
import { type Shown, type StageHandle, useStageView } from '../common'

/** How something ended that leaves no other trace on the screen. */
interface Notice {
  ok: boolean
  text: string
}

export type LoadedStage08 = Shown<ReturnType<typeof useStage08>>

export function useStage08(projectId: string) {
  const bridge = () => window.plovin!.stage08
  const { act, submit, showRefusal, ...handle } = useStageView('deploy_test', bridge, projectId, {
    fresh: true,
  })
  const [notice, setNotice] = useState<Notice | null>(null)
  /** The tool whose connection is being tested. */
  const [testing, setTesting] = useState<string | null>(null)
  useToolNews(handle)

  type Request = () => Promise<Result<Stage08View>>
  /** What was reported of the last action is over with the next. */
  const begin = (request: Request) => {
    setNotice(null)
    return act(request)
  }
  /** For a form that says itself why it was refused: the refusal, or null. */
  const send = (request: Request, failure?: string) => {
    setNotice(null)
    return submit(failure ? () => ask(request, failure) : request)
  }

  /** Goes on with what was cut off. */
  const resume = () => begin(() => bridge().resume(projectId))
  /** Goes on with what has failed. */
  const retry = () => begin(() => bridge().retry(projectId))
  /** A new deployment of the tested code. */
  const start = () => begin(() => bridge().start(projectId))

  return {
    ...handle,
    notice,
    testing,
    start,
    resume,
    retry,
    clearNotice: () => setNotice(null),
    /** What is left out keeps its value. */
    saveSetup: (setup: SetupInput) =>
      send(() => bridge().saveSetup(projectId, setup), 'Couldn’t save the environment.'),
    /** A merged phase, before the product is tested. */
    deployPhase: (phase: number) => begin(() => bridge().deployPhase(projectId, phase)),
    /** Whichever of these fits what a computer has left that was taken over. */
    async goOn() {
      const phase = (await handle.reload())?.phase
      if (phase === 'interrupted') await resume()
      else if (phase === 'failed') await retry()
      else if (phase === 'waiting') await start()
    },
    cancel: () => begin(() => bridge().cancel(projectId)),
    /** To the version of this deployment, which is the one that was offered. */
    rollback: (deploymentId: string) =>
      send(() => bridge().rollback(projectId, deploymentId), 'Couldn’t roll back.'),
    /** What the mark stands for. */
    approve: (note: string | null, mark: string) =>
      send(() => bridge().approve(projectId, note, mark), 'Couldn’t approve the stage.'),
    /** All of a step’s log; null when it can’t be had. */
    stepLog: (step: DeployStepKey) => bridge().stepLog(projectId, step),
    /** Saves the logs where the user says. */
    async downloadLogs() {
      setNotice(null)
      const answer = await ask(() => bridge().downloadLogs(projectId), 'Couldn’t save the logs.')
      if (!answer.ok) showRefusal(answer.error)
      else if (answer.data) setNotice({ ok: true, text: `Logs saved to ${answer.data}` })
    },
    async testTool(toolId: string) {
      setTesting(toolId)
      setNotice(null)
      handle.clearError()
      const answer = await ask(
        () => window.plovin!.integrations.testConnection(toolId),
        'Couldn’t run the connection test.',
      )
      setTesting(null)
      notifyIntegrationsChanged()
      await handle.reload()
      if (!answer.ok) return showRefusal(answer.error)
      const { ok, message } = answer.data
      setNotice({ ok, text: ok ? `Connection OK · ${message}` : message })
    },
    /** An agent looks for the reason of the failure. It changes nothing. */
    diagnose: () => begin(() => bridge().diagnose(projectId)),
    stopDiagnosis: () => begin(() => bridge().stopDiagnosis(projectId)),
    /** Takes over what an agent has suggested for the setup. */
    async applySetupFix(changes: SetupChanges) {
      if (!handle.state?.config) return false
      const saved = await begin(() => bridge().saveSetup(projectId, changes))
      if (saved) setNotice({ ok: true, text: 'Setup updated. Retry the deployment to use it.' })
      return saved
    },
    agentSend: (...request: [text: string, mends?: boolean]) =>
      send(() => bridge().agentSend(projectId, ...request)),
    agentStop: () => begin(() => bridge().agentStop(projectId)),
    agentSetVariables: (values: Record<string, string>) =>
      send(() => bridge().agentSetVariables(projectId, values)),
    /** Deploys what the conversation has changed. */
    agentDeploy: () => begin(() => bridge().agentDeploy(projectId)),
    setAutoFix: (enabled: boolean) => begin(() => bridge().setAutoFix(projectId, enabled)),
    stopAutoFix: () => begin(() => bridge().stopAutoFix(projectId)),
  }
}

/** A deployment finds out that a tool fails, or answers again: the other screens should know. */
function useToolNews({ state, remembered }: Pick<StageHandle<Stage08View>, 'state' | 'remembered'>) {
  const statuses =
    state && !remembered ? state.tools.map(({ toolId, status }) => `${toolId}:${status}`).join() : null
  const last = useRef(statuses)
  const compare = useEffectEvent(() => {
    if (last.current && statuses && last.current !== statuses) notifyIntegrationsChanged()
    last.current = statuses ?? last.current
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another status is news
  useEffect(() => compare(), [statuses])
}
