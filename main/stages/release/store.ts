// The record of the release stage: releases and production from the pipeline service, both setups from this computer, and what
// happened from the logs of the runs that the releases were made in.

import { stageOfKind } from '../../../common/stage-kinds'
import { endsOfLogs } from '../common/deploying/journey'
import { stillSeen } from '../common/deploying/looks'
import { stagesMark } from '../common/deploying/watched'
import { upstreamOf } from '../common/record'
import { stageStore } from '../common/store'
import type { StageStore } from '../common/store-types'
import { featuresDocTitle, featuresDocument } from '../definition'
import { approves } from './approves'
import type { Stage10Memory } from './memory'
import { fold } from './record/fold'
import { blank, load, lookAround, placeConfig, refresh } from './record/load'
import { phaseOf } from './record/phase'
import { view } from './view/view'

const PACE_MS = 250

export const store: StageStore<'deploy_production', Stage10Memory> = stageStore<
  'deploy_production',
  Stage10Memory
>({
  kind: 'deploy_production',
  name: 'Deploy to production',
  busy: 'A deployment is running.',
  blank,
  place(r, artifacts) {
    r.upstream = upstreamOf(r, 'validation')
    const features = stageOfKind(r.project.stages, 'features')
    if (features) r.featuresDoc = featuresDocTitle(featuresDocument(artifacts, features), features)
    placeConfig(r)
  },
  load,
  async refresh(r) {
    // Each look takes the host some seconds, and a release that ends is read several times.
    const isAtRest = r.working === null || r.working.harmless === true
    await refresh(r, isAtRest)
    if (isAtRest) void lookAgain(r, true)
  },
  fold,
  // A release's log may be that of an earlier iteration: `load` finds out which ones tell of those that matter.
  logs: () => ({ runs: [], only: 'system' }),
  watched: stagesMark('deploy_production'),
  keep: (old, { deployments, local, postValidation, notes, error }) => ({
    live: stillSeen(old, { deployments }),
    running: old.running,
    gone: old.gone,
    summary: old.summary,
    lastRollback: old.lastRollback,
    local: Object.keys(local).length ? local : old.local,
    checking: old.checking,
    notesError: old.notesError,
    notesTried: old.notesTried,
    ...(!notes && { notes: old.notes, drafted: old.drafted }),
    ...(deployments[0]?.id === old.deployments[0]?.id && {
      lines: old.lines,
      // Why a scheduled release didn't begin, say: nothing else tells.
      error: error ?? old.error,
      postValidation: postValidation ?? old.postValidation,
    }),
  }),
  loaded: r => void lookAgain(r),
  paceMs: PACE_MS,
  view,
  waits,
  localLogs: endsOfLogs,
  approves,
})

const lookAgain = (r: Stage10Memory, isLiveRead = false): Promise<unknown> =>
  lookAround(r, () => store.emit(r, 1), isLiveRead)

/** Nothing is ever released by itself. */
function waits(r: Stage10Memory): string | null {
  const phase = phaseOf(r)
  if (phase === 'setup') return 'Your setup of production'
  return phase === 'ready' || phase === 'blocked' ? 'Your release to production' : null
}
