/** Stage 10 as its screen sees it, and everything that can be asked of it. */
import type { Result } from '../../../main/core/result'
import type { DeployStepKey, ReleaseOptions } from '../../../main/deploy/records'
import type { ProductionSetupInput, Stage10View } from '../../../main/stages/release/records'
import { ask } from '../../ui/data'
import { type Shown, useStageView } from '../common'

export type LoadedStage10 = Shown<ReturnType<typeof useStage10>>

export function useStage10(projectId: string) {
  const bridge = () => window.plovin!.stage10
  // `fresh`: production changes outside the pipeline, so it is looked at anew whenever the screen opens.
  const { act, submit, ...handle } = useStageView('deploy_production', bridge, projectId, { fresh: true })
  /** For dialogs, which say themselves why they were refused: answers with the refusal, or null. */
  const send = (request: () => Promise<Result<Stage10View>>, failure: string) =>
    submit(() => ask(request, failure))
  const retry = () => act(() => bridge().retry(projectId))

  return {
    ...handle,
    saveSetup: (setup: ProductionSetupInput) =>
      send(() => bridge().saveSetup(projectId, setup), 'Couldn’t save the setup.'),
    saveNotes: (version: string | null, body: string) =>
      send(() => bridge().saveNotes(projectId, { version, body }), 'Couldn’t save the release notes.'),
    draftNotes: () => act(() => bridge().draftNotes(projectId)),
    /**
     * `word` is what the user has typed to confirm the release, and `mark` stands for what they have confirmed: when there is
     * something newer, the release is refused.
     */
    deploy: (word: string, options: ReleaseOptions, mark: string) =>
      send(() => bridge().deploy(projectId, word, options, mark), 'Couldn’t start the deployment.'),
    /** `shown`: the id of the deployment that the user saw as the live one. */
    redeploy: (word: string, options: ReleaseOptions, shown: string) =>
      send(() => bridge().redeploy(projectId, word, options, shown), 'Couldn’t start the redeploy.'),
    schedule: (at: string, word: string, options: ReleaseOptions, mark: string) =>
      send(() => bridge().schedule(projectId, at, word, options, mark), 'Couldn’t schedule the deployment.'),
    cancelSchedule: () => act(() => bridge().cancelSchedule(projectId)),
    /** Starts the scheduled release that has missed its time. */
    runScheduled: () => act(() => bridge().runScheduled(projectId)),
    /** `shown`: the id of the deployment that the user was offered to go back to. */
    rollback: (shown: string) => send(() => bridge().rollback(projectId, shown), 'Couldn’t roll back.'),
    retry,
    /** Confirms what a row of the checklist asks about, so that it doesn’t hold up the release any more. */
    confirm: (asks: string) => act(() => bridge().confirm(projectId, asks)),
    /** Stops a running release, or undoes what an interrupted one has changed. */
    cancel: () => act(() => bridge().cancel(projectId)),
    /** Goes on with a colleague’s release after taking it over. If it has ended by itself meanwhile, nothing is started. */
    async goOn() {
      if ((await handle.reload())?.phase === 'interrupted') await retry()
    },
    /** The whole log of a step. */
    stepLog: (step: DeployStepKey) => bridge().stepLog(projectId, step),
    openTest: () => void ask(() => bridge().openTest(projectId)),
    openProduction: () => void ask(() => bridge().openProduction(projectId)),
  }
}
