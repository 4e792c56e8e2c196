// What the steps of a release are given. Whatever must be put back after a failure is written down first: on this computer, for its
// next start, and in the run's log, for everybody else's.

import type { StepContext } from '../../../deploy/steps/records'
import type { Checkout } from '../../../git'
import type { Journey as AnyJourney } from '../../common/deploying/journey'
import { mustBeOurs } from '../../common/deploying/ours'
import { markOf } from '../../common/deploying/setup/fields'
import { masker, secretsOf, secretsOfCommand } from '../../common/deploying/setup/secrets'
import { unfinishedDeployments } from '../../common/deploying/unfinished'
import { tellSoon } from '../../common/runs'
import type { Stage10Memory } from '../memory'
import { remember } from '../record/index-file'
import type { ReleaseEntry } from '../records'
import type { ReleaseContext } from '../routes/records'
import { setupForSteps, variableNotes } from '../setup/for-steps'
import { store } from '../store'
import { setupOf } from './plan'
import type { Releasing } from './take-run'

/** A release on its way. */
export interface Journey extends AnyJourney {
  record: Stage10Memory
  run: Releasing
  context: ReleaseContext
}

export const { note: noteUnfinished, lookAt: lookAtUnfinished } =
  unfinishedDeployments('stage10/releasing.json')

/** How long a colleague may have to wait until they can put back what this computer is about to change. */
const TOLD_MS = 3000
/** So long the answer counts that a release is still this computer's. */
const AGED_MS = 1000
/** The application ends only when production is as it was. */
const WIND_DOWN_MS = 120_000

/** No step on a host reads the code, and a way back doesn't wait for a clone. */
const NO_CHECKOUT: Checkout = { path: '', display: '' }

export interface Released {
  deployment: StepContext['deployment']
  entry: ReleaseEntry
  mode: ReleaseContext['mode']
}

export function journeyOf(
  record: Stage10Memory,
  run: Releasing,
  { deployment, entry, mode }: Released,
): Journey {
  const { plan } = entry
  // Another computer's setup isn't needed to go back, nor for putting anything back.
  const isAsItWas = mode === 'rollback' || !record.config
  const setup = isAsItWas ? setupOf(entry) : setupForSteps(record, entry)
  const savePlan = async () => {
    noteUnfinished(record, true)
    run.tell({ type: 'release', deploymentId: deployment.id, entry })
    remember(record, deployment.id, entry)
  }
  const context: ReleaseContext = {
    project: record.project,
    environment: 'production',
    deployment,
    tools: record.stage.tools,
    plan,
    entry,
    mode,
    checkout: record.checkout ?? NO_CHECKOUT,
    host: record.host,
    env: run.env,
    signal: run.signal,
    setup,
    setupMark: markOf(setup, 'container'),
    migrationCommand: (mode === 'deploy' && record.config?.migrationCommand) || null,
    notes: isAsItWas ? [] : variableNotes(record),
    testPorts: (record.testSetup?.ports ?? []).map(port => port.host),
    liveVersion: record.live?.version ?? record.environment?.liveVersion ?? null,
    add: () => {},
    activity: run.say,
    savePlan,
    async before(change) {
      await mustBeOurs(journey)
      const since = Date.now()
      plan.changes.push(change)
      if (record.working) record.working = { ...record.working, windDownMs: WIND_DOWN_MS }
      await savePlan()
      await tellSoon(store, record, TOLD_MS)
      // The computer may have slept over it, and what was live then isn't any more.
      if (Date.now() - since > AGED_MS) await mustBeOurs(journey)
    },
  }
  // Programs repeat what they were called with.
  const secrets = [...secretsOf(setup), ...secretsOfCommand(record.config?.migrationCommand ?? '')]
  const journey: Journey = { record, store, run, context, mask: masker(secrets) }
  return journey
}
