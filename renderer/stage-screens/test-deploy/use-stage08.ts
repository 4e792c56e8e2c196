/** What the screen of stage 08 shows, and everything that it can ask of the stage. */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { DeployStepKey } from '../../../main/deploy/records'
import type { SetupInput } from '../../../main/stages/common/deploying/setup/records'
import type { SetupChanges, Stage08View } from '../../../main/stages/test-deploy/records'
import { notifyIntegrationsChanged } from '../../integrations/catalog'
import { ask } from '../../ui/data'
import { type Shown, type StageHandle, useStageView } from '../common'

/** How an action ended that changes nothing on the screen, as “Logs saved to …”. */
interface Notice {
  ok: boolean
  text: string
}

type StageRequest = () => Promise<Result<Stage08View>>

export type LoadedStage08 = Shown<ReturnType<typeof useStage08>>

export function useStage08(projectId: string) {
  const bridge = () => window.plovin!.stage08
  // `fresh`, since what answers at the test address can change without this application.
  const { act, submit, showRefusal, ...handle } = useStageView('deploy_test', bridge, projectId, {
    fresh: true,
  })
  const [notice, setNotice] = useState<Notice | null>(null)
  /** The tool whose connection is being tested. */
  const [testing, setTesting] = useState<string | null>(null)
  useToolNews(handle)

  /** Answers whether the request was taken. The page shows a refusal. */
  const begin = (request: StageRequest) => {
    setNotice(null)
    return act(request)
  }
  /**
   * For a form that shows a refusal itself: answers the refusal, or null. `failure` is the sentence for when the main process gives no
   * answer.
   */
  const send = (request: StageRequest, failure?: string) => {
    setNotice(null)
    return submit(failure ? () => ask(request, failure) : request)
  }

  const start = () => begin(() => bridge().start(projectId))
  const resume = () => begin(() => bridge().resume(projectId))
  const retry = () => begin(() => bridge().retry(projectId))

  /** Goes on with what another computer has left, once this one has taken it over. */
  async function goOn() {
    const phase = (await handle.reload())?.phase
    if (phase === 'interrupted') await resume()
    else if (phase === 'failed') await retry()
    else if (phase === 'waiting') await start()
  }

  /** Saves the logs to a file that the user picks. */
  async function downloadLogs() {
    setNotice(null)
    const answer = await ask(() => bridge().downloadLogs(projectId), 'Couldn’t save the logs.')
    if (!answer.ok) showRefusal(answer.error)
    else if (answer.data) setNotice({ ok: true, text: `Logs saved to ${answer.data}` })
  }

  async function testTool(toolId: string) {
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
  }

  /** Saves what an agent has suggested for the setup. Answers whether it was saved. */
  async function applySetupFix(changes: SetupChanges): Promise<boolean> {
    if (!handle.state?.config) return false
    const isSaved = await begin(() => bridge().saveSetup(projectId, changes))
    if (isSaved) setNotice({ ok: true, text: 'Setup updated. Retry the deployment to use it.' })
    return isSaved
  }

  return {
    ...handle,
    notice,
    clearNotice: () => setNotice(null),
    /** The tool whose connection is being tested. Null: none is. */
    testing,
    testTool,

    /** Fields that are left out keep their values. */
    saveSetup: (setup: SetupInput) =>
      send(() => bridge().saveSetup(projectId, setup), 'Couldn’t save the environment.'),

    /** Deploys the tested code anew. */
    start,
    /** Goes on with a deployment that was interrupted when the application quit. */
    resume,
    /** Tries a failed deployment again. */
    retry,
    goOn,
    /** Deploys a merged phase as a preview, before the whole product is tested. */
    deployPhase: (phase: number) => begin(() => bridge().deployPhase(projectId, phase)),
    cancel: () => begin(() => bridge().cancel(projectId)),
    /** Deploys the version of an earlier deployment again. */
    rollback: (deploymentId: string) =>
      send(() => bridge().rollback(projectId, deploymentId), 'Couldn’t roll back.'),
    /** `mark` stands for what the user was shown. The approval is refused when there is something newer. */
    approve: (note: string | null, mark: string) =>
      send(() => bridge().approve(projectId, note, mark), 'Couldn’t approve the stage.'),

    /** Reads the step’s whole log. */
    stepLog: (step: DeployStepKey) => bridge().stepLog(projectId, step),
    downloadLogs,

    /** Has an agent look for the cause of the failure. It changes nothing. */
    diagnose: () => begin(() => bridge().diagnose(projectId)),
    stopDiagnosis: () => begin(() => bridge().stopDiagnosis(projectId)),
    applySetupFix,

    /** Sends a message to the agent. */
    agentSend: (text: string) => send(() => bridge().agentSend(projectId, text)),
    /** Asks the agent to fix the failed deployment. `true` says so, for no colleague’s computer to pay for the same fix meanwhile. */
    agentMend: (request: string) => send(() => bridge().agentSend(projectId, request, true)),
    agentStop: () => begin(() => bridge().agentStop(projectId)),
    /** Saves the variables that the agent has asked for. It never gets to see their values. */
    agentSetVariables: (values: Record<string, string>) =>
      send(() => bridge().agentSetVariables(projectId, values)),
    /** Deploys what the conversation with the agent has changed. */
    agentDeploy: () => begin(() => bridge().agentDeploy(projectId)),

    setAutoFix: (enabled: boolean) => begin(() => bridge().setAutoFix(projectId, enabled)),
    stopAutoFix: () => begin(() => bridge().stopAutoFix(projectId)),
  }
}

/** Tells the other screens when a deployment has found out that a tool fails, or that it answers again. */
function useToolNews({ state, remembered }: Pick<StageHandle<Stage08View>, 'state' | 'remembered'>) {
  // A remembered view is from an earlier visit, so its statuses aren’t news.
  const statuses =
    state && !remembered ? state.tools.map(({ toolId, status }) => `${toolId}:${status}`).join() : null
  const lastStatuses = useRef(statuses)
  const compare = useEffectEvent(() => {
    if (lastStatuses.current && statuses && lastStatuses.current !== statuses) notifyIntegrationsChanged()
    lastStatuses.current = statuses ?? lastStatuses.current
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: only another status is news
  useEffect(() => compare(), [statuses])
}
