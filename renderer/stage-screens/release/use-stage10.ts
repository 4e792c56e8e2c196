/** Stage 10 as its screen sees it, and everything that can be asked of it. */
import type { Result } from '../../../main/core/result'
import type { DeployStepKey, ReleaseOptions } from '../../../main/deploy/records'
import type { ProductionSetupInput, Stage10View } from '../../../main/stages/release/records'
import { ask } from '../../ui/data'
import { type Shown, useStageView } from '../common'

export type LoadedStage10 = Shown<ReturnType<typeof useStage10>>

export function useStage10(projectId: string) {
  const bridge = () => window.plovin!.stage10
  const { act, submit, ...handle } = useStageView('deploy_production', bridge, projectId, { fresh: true })
  /** For a dialog that says itself why it was refused: the refusal, or null. */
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
    /** What the mark stands for, and nothing that came later. */
    deploy: (word: string, options: ReleaseOptions, mark: string) =>
      send(() => bridge().deploy(projectId, word, options, mark), 'Couldn’t start the deployment.'),
    /** The deployment that was shown as the live one. */
    redeploy: (word: string, options: ReleaseOptions, shown: string) =>
      send(() => bridge().redeploy(projectId, word, options, shown), 'Couldn’t start the redeploy.'),
    schedule: (at: string, word: string, options: ReleaseOptions, mark: string) =>
      send(() => bridge().schedule(projectId, at, word, options, mark), 'Couldn’t schedule the deployment.'),
    cancelSchedule: () => act(() => bridge().cancelSchedule(projectId)),
    /** Now, though its time has passed. */
    runScheduled: () => act(() => bridge().runScheduled(projectId)),
    /** To the deployment whose version was offered. */
    rollback: (shown: string) => send(() => bridge().rollback(projectId, shown), 'Couldn’t roll back.'),
    retry,
    /** What a row of the checklist holds the release for is meant so. */
    confirm: (asks: string) => act(() => bridge().confirm(projectId, asks)),
    /** Stops a release that runs, and puts back what one has changed that was cut off. */
    cancel: () => act(() => bridge().cancel(projectId)),
    /** After a colleague's release was taken over. */
    async goOn() {
      // One that has ended by itself meanwhile isn't started anew by whoever wanted to go on with it.
      if ((await handle.reload())?.phase === 'interrupted') await retry()
    },
    /** All of a step's log; null when it can't be had. */
    stepLog: (step: DeployStepKey) => bridge().stepLog(projectId, step),
    openTest: () => void ask(() => bridge().openTest(projectId)),
    openProduction: () => void ask(() => bridge().openProduction(projectId)),
  }
}
