// Loads and keeps the record of the release stage. Releases and their environment come from the pipeline service, the setups of test and
// production from this computer, and what happened from the logs of the runs in which the releases were made.

import { stageOfKind } from '../../../common/stage-kinds'
import { endsOfLogs } from '../common/deploying/journey'
import { stillSeen } from '../common/deploying/looks'
import { stagesMark } from '../common/deploying/watched'
import { upstreamOf } from '../common/record'
import { stageStore } from '../common/store'
import { AFTER_LOAD_MS } from '../common/store-showing'
import type { StageStore } from '../common/store-types'
import { featuresDocTitle, featuresDocument } from '../definition'
import { approves } from './approves'
import type { Stage10Memory } from './memory'
import { fold } from './record/fold'
import { blank, load, placeConfig, readSlowParts, refresh } from './record/load'
import { phaseOf } from './record/phase'
import { view } from './view/view'

/** The shortest time between two views that the screens get. */
const PACE_MS = 250

export const store: StageStore<'deploy_production', Stage10Memory> = stageStore<
  'deploy_production',
  Stage10Memory
>({
  kind: 'deploy_production',
  name: 'Deploy to production',
  busy: 'A deployment is running.',
  blank,
  takeArtifacts(record, artifacts) {
    record.upstream = upstreamOf(record, 'validation')
    const features = stageOfKind(record.project.stages, 'features')
    if (features) record.featuresDoc = featuresDocTitle(featuresDocument(artifacts, features), features)
    placeConfig(record)
  },
  load,
  async refresh(record) {
    // Asking the host takes seconds, and a release that ends is read several times: while work goes on, nobody asks.
    const isAtRest = record.working === null || record.working.harmless === true
    await refresh(record, isAtRest)
    if (isAtRest) void lookAgain(record, { isLiveRead: true })
  },
  fold,
  // A release's log may be that of an earlier iteration: `load` finds out which ones tell of those that matter.
  logs: () => ({ runs: [], only: 'system' }),
  // Other activity of the project is no reason to read the record again.
  activityOf: stagesMark('deploy_production'),
  keepOnReload: (old, { deployments, local, postValidation, notes, error }) => ({
    live: stillSeen(old, { deployments }),
    runningVariables: old.runningVariables,
    goneTarget: old.goneTarget,
    summary: old.summary,
    lastRollback: old.lastRollback,
    local: Object.keys(local).length ? local : old.local,
    checking: old.checking,
    notesError: old.notesError,
    notesTried: old.notesTried,
    ...(!notes && { notes: old.notes, drafted: old.drafted }),
    // These tell of the newest release, and count only while that is the same one.
    ...(deployments[0]?.id === old.deployments[0]?.id && {
      lines: old.lines,
      // It may say why a scheduled release didn't begin, and that stands nowhere else.
      error: error ?? old.error,
      postValidation: postValidation ?? old.postValidation,
    }),
  }),
  onLoaded: record => void lookAgain(record),
  paceMs: PACE_MS,
  view,
  waits,
  localLogs: endsOfLogs,
  approves,
})

/** The screens get a view after each part that was read. */
const lookAgain = (record: Stage10Memory, { isLiveRead = false } = {}): Promise<unknown> =>
  readSlowParts(record, () => store.emit(record, AFTER_LOAD_MS), { isLiveRead })

/** What the stage waits for, as a thing that a person does: nothing is ever released by itself. */
function waits(record: Stage10Memory): string | null {
  const phase = phaseOf(record)
  if (phase === 'setup') return 'Your setup of production'
  return phase === 'ready' || phase === 'blocked' ? 'Your release to production' : null
}
