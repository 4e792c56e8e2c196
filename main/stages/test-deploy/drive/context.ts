// Puts together what the steps of a deployment work with: the plan, the setup, the host, and where their messages go.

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

/** A deployment under way, with the run that its log is written into. */
export interface Journey extends AnyJourney {
  record: Stage08Memory
  run: Deploying
}

/**
 * Before each change, the service should know what is about to be changed: then a colleague can put it back if this computer goes
 * away. After so many milliseconds the step goes on all the same.
 */
const TELL_OTHERS_MS = 3000
/** How long the application may take to quit, once the live version is stopped: it is started again first. */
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
    noteStopped(record, { isUnfinished: plan.changes.some(({ kind }) => kind === 'container') })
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
    // By this digest, a container that was started with another setup is recognised and replaced.
    setupMark: record.setup ? markOf(record.setup, 'container') : '',
    liveVersion: record.live?.version ?? record.environment?.liveVersion ?? null,
    // Each step gets a function of its own in place of this one, which adds lines to the step's log.
    add: () => {},
    activity: run.say,
    savePlan,
    async before(change) {
      plan.changes.push(change)
      if (change.kind === 'container' && record.working) {
        record.working = { ...record.working, windDownMs: WIND_DOWN_MS }
      }
      await savePlan()
      await tellSoon(store, record, TELL_OTHERS_MS)
    },
  }
  return { record, store, run, context, mask: masker(record.setup ? secretsOf(record.setup) : []) }
}
