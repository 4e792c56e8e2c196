/** Stage 10 as its screen sees it, and everything that can be asked of it. */
import type { Failure, Result } from '../../../main/core/result'
import type { DeployStepKey, ReleaseOptions, StepLine } from '../../../main/deploy/records'
import type { ProductionSetupInput, Stage10View } from '../../../main/stages/release/records'
import { ask } from '../../ui/data'
import { type Shown, type StageHandle, useStageView } from '../common'

/** For a dialog that says itself why it was refused: the refusal, or null. */
type Submit = Promise<Failure | null>

interface Stage10Handle extends StageHandle<Stage10View> {
  saveSetup: (setup: ProductionSetupInput) => Submit
  saveNotes: (version: string | null, body: string) => Submit
  draftNotes: () => Promise<boolean>
  /** What the mark stands for, and nothing that came later. */
  deploy: (word: string, options: ReleaseOptions, mark: string) => Submit
  /** The deployment that was shown as the live one. */
  redeploy: (word: string, options: ReleaseOptions, shown: string) => Submit
  schedule: (at: string, word: string, options: ReleaseOptions, mark: string) => Submit
  cancelSchedule: () => Promise<boolean>
  /** Now, though its time has passed. */
  runScheduled: () => Promise<boolean>
  /** To the deployment whose version was offered. */
  rollback: (shown: string) => Submit
  retry: () => Promise<boolean>
  /** What a row of the checklist holds the release for is meant so. */
  confirm: (asks: string) => Promise<boolean>
  /** Stops a release that runs, and puts back what one has changed that was cut off. */
  cancel: () => Promise<boolean>
  /** After a colleague's release was taken over. */
  goOn: () => Promise<unknown>
  /** All of a step's log; null when it can't be had. */
  stepLog: (step: DeployStepKey) => Promise<Result<StepLine[]>>
  openTest: () => void
  openProduction: () => void
}

export type LoadedStage10 = Shown<Stage10Handle>

export function useStage10(projectId: string): Stage10Handle {
  const bridge = () => window.plovin!.stage10
  const {
    act,
    submit,
    tell: _,
    ...handle
  } = useStageView('deploy_production', bridge, projectId, {
    fresh: true,
  })
  const send = (request: () => Promise<Result<Stage10View>>, failure: string) =>
    submit(() => ask(request, failure))
  const retry = () => act(() => bridge().retry(projectId))

  return {
    ...handle,
    saveSetup: setup => send(() => bridge().saveSetup(projectId, setup), 'Couldn’t save the setup.'),
    saveNotes: (version, body) =>
      send(() => bridge().saveNotes(projectId, { version, body }), 'Couldn’t save the release notes.'),
    draftNotes: () => act(() => bridge().draftNotes(projectId)),
    deploy: (word, options, mark) =>
      send(() => bridge().deploy(projectId, word, options, mark), 'Couldn’t start the deployment.'),
    redeploy: (word, options, shown) =>
      send(() => bridge().redeploy(projectId, word, options, shown), 'Couldn’t start the redeploy.'),
    schedule: (at, word, options, mark) =>
      send(() => bridge().schedule(projectId, at, word, options, mark), 'Couldn’t schedule the deployment.'),
    cancelSchedule: () => act(() => bridge().cancelSchedule(projectId)),
    runScheduled: () => act(() => bridge().runScheduled(projectId)),
    rollback: shown => send(() => bridge().rollback(projectId, shown), 'Couldn’t roll back.'),
    retry,
    confirm: asks => act(() => bridge().confirm(projectId, asks)),
    cancel: () => act(() => bridge().cancel(projectId)),
    async goOn() {
      // One that has ended by itself meanwhile isn't started anew by whoever wanted to go on with it.
      if ((await handle.reload())?.phase === 'interrupted') await retry()
    },
    stepLog: step => bridge().stepLog(projectId, step),
    openTest: () => void ask(() => bridge().openTest(projectId)),
    openProduction: () => void ask(() => bridge().openProduction(projectId)),
  }
}
