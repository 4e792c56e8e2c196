// Puts together what the steps of a release work with: the plan, the setup, the host, and where their messages go. Before a step changes
// anything, the change is written down, so that it can be put back after a crash: in a file for the next start of this computer, and in the
// run's log for all others.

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

/** A release under way, with the run that its log is written into. */
export interface Journey extends AnyJourney {
  record: Stage10Memory
  run: Releasing
  context: ReleaseContext
}

export const { note: noteUnfinished, lookAt: lookAtUnfinished } =
  unfinishedDeployments('stage10/releasing.json')

/**
 * Before each change, the service should know what is about to be changed: then a colleague can put it back if this computer goes
 * away. After so many milliseconds the step goes on all the same.
 */
const TELL_OTHERS_MS = 3000
/** After so many milliseconds, it has to be asked again whether the release is still this computer's. */
const CLAIM_COUNTS_MS = 1000
/** How long the application may take to quit: production is put back first. */
const WIND_DOWN_MS = 120_000

/** For releases that don't read the code, and shouldn't wait for a clone. Only a new one on Vercel does, and gets its checkout later. */
const NO_CHECKOUT: Checkout = { path: '', display: '' }

/** The release to work on, and all that is known of it. */
export interface ChosenRelease {
  deployment: StepContext['deployment']
  entry: ReleaseEntry
  mode: ReleaseContext['mode']
}

export function journeyOf(
  record: Stage10Memory,
  run: Releasing,
  { deployment, entry, mode }: ChosenRelease,
): Journey {
  const { plan } = entry

  // To go back, or to put something back, the setup of today isn't needed. It may be on another computer.
  const usesReleasedSetup = mode === 'rollback' || !record.config
  const setup = usesReleasedSetup ? setupOf(entry) : setupForSteps(record, entry)

  const savePlan = async () => {
    noteUnfinished(record, { isUnfinished: true })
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
    notes: usesReleasedSetup ? [] : variableNotes(record),
    testPorts: (record.testSetup?.ports ?? []).map(port => port.host),
    liveVersion: record.live?.version ?? record.environment?.liveVersion ?? null,
    // Each step gets a function of its own in place of this one, which adds lines to the step's log.
    add: () => {},
    activity: run.say,
    savePlan,
    async before(change) {
      await mustBeOurs(journey)
      const since = Date.now()
      plan.changes.push(change)
      if (record.working) record.working = { ...record.working, windDownMs: WIND_DOWN_MS }
      await savePlan()
      await tellSoon(store, record, TELL_OTHERS_MS)
      // The computer may have slept meanwhile, and somebody else may have gone on with the release.
      if (Date.now() - since > CLAIM_COUNTS_MS) await mustBeOurs(journey)
    },
  }

  // Programs print the command that they were started with, so its secrets are masked, too.
  const secrets = [...secretsOf(setup), ...secretsOfCommand(record.config?.migrationCommand ?? '')]
  const journey: Journey = { record, store, run, context, mask: masker(secrets) }
  return journey
}
