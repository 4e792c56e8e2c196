// Makes the setup that the steps of a release work with. They know only setups like the test environment's, so production's is brought into
// that form.

import type { DeploySetup } from '../../../../common/deploy-setup'
import { httpsOnly } from '../../../deploy/publish/https-only'
import type { DeployRoute } from '../../../deploy/records'
import { stageRoute } from '../../common/deploying/deployments'
import { makingPart, releasedPart } from '../../common/deploying/setup/fields'
import type { Stage10Memory } from '../memory'
import { liveRelease } from '../record/versions'
import type { ReleaseEntry } from '../records'
import { type ProductionVariables, productionVariables } from './variables'

/** Addresses that mean the computer itself. When a service runs the product, nothing is there. */
const THIS_COMPUTER = /(?<!\w)(?:localhost|127\.0\.0\.1|0\.0\.0\.0|host\.docker\.internal)(?!\w)/i

/** Whether visitors reach production over HTTPS, as far as that is known before a release. */
const productionHttps = (record: Stage10Memory, entry?: ReleaseEntry): boolean =>
  Boolean(
    (record.config && (record.config.proxied || httpsOnly(record.config.hostname))) ||
      entry?.plan.https ||
      liveRelease(record)?.entry?.plan.https,
  )

interface ReleaseVariables extends ProductionVariables {
  /** Names of the test environment's variables that don't go to production, since a hosting service has no use for them. */
  left: string[]
}

/** The variables of a release. `https`: visitors use HTTPS, so addresses in the variables begin with it. */
export function variablesFor(
  record: Stage10Memory,
  route: DeployRoute,
  https = productionHttps(record),
): ReleaseVariables {
  const { config, testSetup, setup } = record
  const productionEnv = setup?.env ?? {}
  // Only what the application has worked out itself is left out. What the user has set is meant.
  const isLeftOut = ([name, value]: [string, string]) =>
    route === 'vercel' &&
    !Object.hasOwn(productionEnv, name) &&
    testSetup?.derived?.includes(name) === true &&
    THIS_COMPUTER.test(value)
  const testVariables = Object.entries(testSetup?.env ?? {})
  const leftOutNames = testVariables.filter(isLeftOut).map(([name]) => name)
  const testEnv = Object.fromEntries(testVariables.filter(variable => !isLeftOut(variable)))

  if (!config) {
    const inherited = Object.keys(testEnv).filter(name => !Object.hasOwn(productionEnv, name))
    return {
      env: { ...testEnv, ...productionEnv },
      adapted: [],
      changes: [],
      inherited,
      left: leftOutNames,
    }
  }

  const isDocker = route === 'docker'
  const sides = {
    test: {
      hostname: testSetup?.hostname || null,
      containerPort: isDocker ? (testSetup?.containerPort ?? null) : null,
    },
    production: {
      hostname: config.hostname,
      containerPort: isDocker ? config.containerPort : null,
      https: https || route === 'vercel',
    },
  }
  return { ...productionVariables(testEnv, sides, productionEnv), left: leftOutNames }
}

/** `entry` is that of the release when it goes on: it may know more about the address than the setup. */
export function setupForSteps(record: Stage10Memory, entry?: ReleaseEntry): DeploySetup {
  const { config, testSetup, setup } = record
  if (!config) throw new Error('Set up the production address first.')
  const { env, inherited } = variablesFor(record, stageRoute(record), productionHttps(record, entry))
  const isInherited = (name: string) => inherited.includes(name)
  return {
    // A version is built as for the test environment, and deployed as production's own setup says.
    ...makingPart(testSetup ?? { dockerfile: null }),
    ...releasedPart(config),
    // Production runs the application's own container, also where the test environment is a stack of several.
    compose: null,
    env,
    derived: (testSetup?.derived ?? []).filter(isInherited),
    // Secrets that were replaced in the test environment count, too: production may have been started with them.
    former: [...(testSetup?.former ?? []), ...(setup?.former ?? [])],
  }
}

/** Lines for the log that say how the test environment's variables were changed for production, and which of them were left out. */
export function variableNotes(record: Stage10Memory): string[] {
  const { changes, left: leftOut } = variablesFor(record, stageRoute(record))
  return [
    ...leftOut.map(
      name =>
        `Left out ${name}: Plovin filled it for the Docker stack (it points at localhost). Set it in the test environment’s setup if the app needs it on Vercel.`,
    ),
    ...changes.map(change => `Production variables: ${change}`),
  ]
}
