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
  r: Stage08Memory
  run: Deploying
}

/** How long a colleague may have to wait until they can put back what this computer is about to change. */
const TOLD_MS = 3000
/** A live version that was stopped is started again before the application ends. */
const WIND_DOWN_MS = 120_000

export function journeyOf(
  r: Stage08Memory,
  run: Deploying,
  deployment: StepContext['deployment'],
  plan: DeployPlan,
  checkout: Checkout,
): Journey {
  const savePlan = async () => {
    run.tell({ type: 'plan', plan })
    noteStopped(
      r,
      plan.changes.some(({ kind }) => kind === 'container'),
    )
  }
  const context: StepContext = {
    project: r.project,
    environment: 'test',
    deployment,
    tools: r.stage.tools,
    plan,
    checkout,
    setup: r.setup,
    host: r.host,
    env: run.env,
    signal: run.signal,
    setupMark: r.setup ? markOf(r.setup, 'container') : '',
    liveVersion: r.live?.version ?? r.environment?.liveVersion ?? null,
    add: () => {},
    activity: run.say,
    savePlan,
    async before(change) {
      plan.changes.push(change)
      if (change.kind === 'container' && r.working) r.working = { ...r.working, windDownMs: WIND_DOWN_MS }
      await savePlan()
      await tellSoon(store, r, TOLD_MS)
    },
  }
  return { r, store, run, context, mask: masker(r.setup ? secretsOf(r.setup) : []) }
}
