// What the steps of a deployment are given, and where their words go.

import type { DeployPlan, StepContext } from '../../../deploy/steps/records'
import type { Checkout } from '../../../git'
import type { Journey as AnyJourney } from '../../common/deploying/journey'
import { markOf } from '../../common/deploying/setup/fields'
import { masker, secretsOf } from '../../common/deploying/setup/secrets'
import { tellSoon } from '../../common/runs'
import type { Stage08Memory } from '../memory'
import { store } from '../store'
import { noteStopped } from './stopped'
import type { Deploying } from './take-run'

/** A deployment on its way. */
export interface Journey extends AnyJourney {
  record: Stage08Memory
  run: Deploying
}

/** How long a colleague may have to wait until they can put back what this computer is about to change. */
const TOLD_MS = 3000
/** A live version that was stopped is started again before the application ends. */
const WIND_DOWN_MS = 120_000

export function journeyOf(
  record: Stage08Memory,
  run: Deploying,
  deployment: StepContext['deployment'],
  plan: DeployPlan,
  checkout: Checkout,
): Journey {
  const savePlan = async () => {
    run.tell({ type: 'plan', plan })
    noteStopped(
      record,
      plan.changes.some(({ kind }) => kind === 'container'),
    )
  }
  const context: StepContext = {
    project: record.project,
    environment: 'test',
    deployment,
    tools: record.stage.tools,
    plan,
    checkout,
    setup: record.setup,
    host: record.host,
    env: run.env,
    signal: run.signal,
    setupMark: record.setup ? markOf(record.setup, 'container') : '',
    liveVersion: record.live?.version ?? record.environment?.liveVersion ?? null,
    add: () => {},
    activity: run.say,
    savePlan,
    async before(change) {
      plan.changes.push(change)
      if (change.kind === 'container' && record.working) {
        record.working = { ...record.working, windDownMs: WIND_DOWN_MS }
      }
      await savePlan()
      await tellSoon(store, record, TOLD_MS)
    },
  }
  return { record, store, run, context, mask: masker(record.setup ? secretsOf(record.setup) : []) }
}
