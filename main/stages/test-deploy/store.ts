// Loads and keeps the record of the test deployment stage. Deployments and their environment come from the pipeline service,
// the setup comes from this computer, and what happened comes from the logs of the runs that worked on the newest deployment.

import { endsOfLogs } from '../common/deploying/journey'
import { stillSeen } from '../common/deploying/looks'
import { stagesMark } from '../common/deploying/watched'
import { upstreamOf } from '../common/record'
import { stageStore } from '../common/store'
import { AFTER_LOAD_MS } from '../common/store-showing'
import type { StageStore } from '../common/store-types'
import type { Stage08Memory } from './memory'
import { keepFacts } from './record/facts'
import { fold } from './record/fold'
import { blank, inputOf, load, loadSlowParts, refresh } from './record/load'
import { gateReasons, whatStageWaitsFor } from './record/phase'
import { versionOf } from './record/versions'
import { view } from './view/view'

/** What a click on "Approve" stands for: the newest deployment, once all conditions are met. */
function approves(record: Stage08Memory): { what: string; pieces: unknown } | null {
  const [deployment] = record.deployments
  if (!deployment || gateReasons(record).length) return null
  return { what: versionOf(record, deployment), pieces: [deployment.id, deployment.finishedAt] }
}

/** The screens get a new view of the stage this often at most. */
const PACE_MS = 300

export const store: StageStore<'deploy_test', Stage08Memory> = stageStore<'deploy_test', Stage08Memory>({
  kind: 'deploy_test',
  name: 'Deploy to test environment',
  busy: 'A deployment is running.',
  blank,
  takeArtifacts(record, artifacts) {
    record.upstream = upstreamOf(record, 'testing')
    record.input = inputOf(record.upstream, artifacts)
  },
  load,
  refresh,
  fold,
  // Which logs tell of the newest deployment is known only after the deployments are read, so `load` reads the logs itself.
  logs: () => ({ runs: [], only: 'system' }),
  activityOf: stagesMark('deploy_test'),
  keepOnReload: (old, { deployments, facts, lines }) => ({
    facts: keepFacts(old.facts, facts),
    autoTried: old.autoTried,
    phaseRequest: old.phaseRequest,
    retryAt: old.retryAt,
    composeModel: old.composeModel,
    // What this computer has seen of the newest deployment counts until there is a newer one.
    ...(deployments[0]?.id === old.deployments[0]?.id && {
      lines: new Map([...old.lines, ...lines]),
      diagnosis: old.diagnosis,
      live: stillSeen(old, { deployments }),
    }),
  }),
  onLoaded: record => void loadSlowParts(record).then(() => store.emit(record, AFTER_LOAD_MS)),
  paceMs: PACE_MS,
  view,
  waits: whatStageWaitsFor,
  localLogs: endsOfLogs,
  approves,
})
