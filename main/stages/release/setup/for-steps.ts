// What the steps of a release are given: the setup of production as they know setups, with the variables that it comes to.

import type { DeploySetup } from '../../../../common/deploy-setup'
import { httpsOnly } from '../../../deploy/publish/https-only'
import type { DeployRoute } from '../../../deploy/records'
import { stageRoute } from '../../common/deploying/deployments'
import { makingPart, releasedPart } from '../../common/deploying/setup/fields'
import type { Stage10Memory } from '../memory'
import { liveRelease } from '../record/versions'
import type { ReleaseEntry } from '../records'
import { type ProductionVariables, productionVariables } from './variables'

/** Leads nowhere from where a service runs the product. */
const THIS_COMPUTER = /(?<!\w)(?:localhost|127\.0\.0\.1|0\.0\.0\.0|host\.docker\.internal)(?!\w)/i

/** Whether visitors reach production over HTTPS, as far as that is known before a release. */
const productionHttps = (record: Stage10Memory, entry?: ReleaseEntry): boolean =>
  Boolean(
    (record.config && (record.config.proxied || httpsOnly(record.config.hostname))) ||
      entry?.plan.https ||
      liveRelease(record)?.entry?.plan.https,
  )

interface ReleaseVariables extends ProductionVariables {
  /** Those of the test environment that a hosting service has no use for. */
  left: string[]
}

export function variablesFor(
  record: Stage10Memory,
  route: DeployRoute,
  https = productionHttps(record),
): ReleaseVariables {
  const { config, testSetup, setup } = record
  const own = setup?.env ?? {}
  const isLeft = ([name, value]: [string, string]) =>
    route === 'vercel' &&
    !Object.hasOwn(own, name) &&
    testSetup?.derived?.includes(name) === true &&
    THIS_COMPUTER.test(value)
  const all = Object.entries(testSetup?.env ?? {})
  const left = all.filter(isLeft).map(([name]) => name)
  const given = Object.fromEntries(all.filter(variable => !isLeft(variable)))
  if (!config) {
    const inherited = Object.keys(given).filter(name => !Object.hasOwn(own, name))
    return { env: { ...given, ...own }, adapted: [], changes: [], inherited, left }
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
  return { ...productionVariables(given, sides, own), left }
}

export function setupForSteps(record: Stage10Memory, entry?: ReleaseEntry): DeploySetup {
  const { config, testSetup, setup } = record
  if (!config) throw new Error('Set up the production address first.')
  const { env, inherited } = variablesFor(record, stageRoute(record), productionHttps(record, entry))
  const isInherited = (name: string) => inherited.includes(name)
  return {
    ...makingPart(testSetup ?? { dockerfile: null }),
    ...releasedPart(config),
    compose: null,
    env,
    derived: (testSetup?.derived ?? []).filter(isInherited),
    // The test environment's too: a container may print what production had from there.
    former: [...(testSetup?.former ?? []), ...(setup?.former ?? [])],
  }
}

/** For the log: how the test environment's variables were changed for production, and which of them don't go there. */
export function variableNotes(record: Stage10Memory): string[] {
  const { changes, left } = variablesFor(record, stageRoute(record))
  return [
    ...left.map(
      name =>
        `Left out ${name}: Plovin filled it for the Docker stack (it points at localhost). Set it in the test environment’s setup if the app needs it on Vercel.`,
    ),
    ...changes.map(change => `Production variables: ${change}`),
  ]
}
