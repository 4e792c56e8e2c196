// The record of the test deployment stage: deployments and their environment from the pipeline service, the setup from this
// computer, and what happened from the logs of the runs that worked on the newest deployment.

import { endsOfLogs } from '../common/deploying/journey'
import { stillSeen } from '../common/deploying/looks'
import { stagesMark } from '../common/deploying/watched'
import { upstreamOf } from '../common/record'
import { stageStore } from '../common/store'
import type { StageStore } from '../common/store-types'
import type { Stage08Memory } from './memory'
import { keepFacts } from './record/facts'
import { fold } from './record/fold'
import { blank, inputOf, load, lookAround, refresh } from './record/load'
import { gateReasons, waits } from './record/phase'
import { versionOf } from './record/versions'
import { view } from './view/view'

/** A click on "Approve" approves this deployment, as it answers at the address now. */
function approves(record: Stage08Memory): { what: string; pieces: unknown } | null {
  const [deployment] = record.deployments
  if (!deployment || gateReasons(record).length) return null
  return { what: versionOf(record, deployment), pieces: [deployment.id, deployment.finishedAt] }
}

const PACE_MS = 300

export const store: StageStore<'deploy_test', Stage08Memory> = stageStore<'deploy_test', Stage08Memory>({
  kind: 'deploy_test',
  name: 'Deploy to test environment',
  busy: 'A deployment is running.',
  blank,
  place(record, artifacts) {
    record.upstream = upstreamOf(record, 'testing')
    record.input = inputOf(record.upstream, artifacts)
  },
  load,
  refresh,
  fold,
  // Which logs tell of the newest deployment is known only once it is: `load` reads them.
  logs: () => ({ runs: [], only: 'system' }),
  watched: stagesMark('deploy_test'),
  keep: (old, { deployments, facts, lines }) => ({
    facts: keepFacts(old.facts, facts),
    autoTried: old.autoTried,
    phaseRequest: old.phaseRequest,
    retryAt: old.retryAt,
    composeModel: old.composeModel,
    // What failed on this computer counts until somebody has deployed again.
    ...(deployments[0]?.id === old.deployments[0]?.id && {
      lines: new Map([...old.lines, ...lines]),
      diagnosis: old.diagnosis,
      live: stillSeen(old, { deployments }),
    }),
  }),
  loaded: record => void lookAround(record).then(() => store.emit(record, 1)),
  paceMs: PACE_MS,
  view,
  waits,
  localLogs: endsOfLogs,
  approves,
})
