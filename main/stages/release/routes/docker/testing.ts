// For the tests of releases onto a host: a version that has passed the test environment, and what its release is given.

import { buildImage } from '../../../../deploy/host/build-image'
import { keepPassed } from '../../../../deploy/host/passed'
import type { DeployStepKey } from '../../../../deploy/records'
import { portPair } from '../../../../deploy/steps/names'
import { ROUTE_STEPS } from '../../../../deploy/steps/table'
import { type TestStep, testSetup, testStep } from '../../../../deploy/steps/testing'
import { keepChanges } from '../../../../deploy/way-back/undo'
import type { GitProject } from '../../../../git/testing'
import type { ReleaseEntry } from '../../records'
import type { ReleaseContext } from '../records'
import { DOCKER_STEPS } from '.'

export type TestRelease = TestStep & ReleaseContext

type Given = Partial<Parameters<typeof testStep>[0]>

export function testRelease(
  given: Parameters<typeof testStep>[0],
  over: Partial<Pick<ReleaseContext, 'mode' | 'migrationCommand' | 'notes'>> = {},
  known?: ReleaseEntry,
): TestRelease {
  const step = testStep({ ...given, environment: 'production' })
  const { plan, project, setup } = step
  const { hostname, containerPort, ports = [], extraHosts = [], smokePaths } = setup ?? testSetup()
  const entry: ReleaseEntry = {
    ...{ applied: null, redeploy: false },
    config: {
      ...{ hostname, dnsTarget: '127.0.0.1', dnsTargetFrom: 'proxy', defaultDnsTarget: null, proxied: false },
      ...{ smokePaths: [...smokePaths], migrationCommand: null, extraHosts: [...extraHosts] },
      ...{ containerPort: containerPort ?? 0, ports: [...ports] },
      autoHostPorts: portPair(project.id, 'production'),
    },
    ...known,
    plan,
  }
  return Object.assign(step, {
    ...{ environment: 'production' as const, mode: 'deploy' as const, migrationCommand: null, notes: [] },
    ...over,
    entry,
  })
}

/** Builds the version and has it pass the test environment. */
export async function passedVersion(shop: GitProject, content: string, given: Given): Promise<string> {
  shop.commit('server.js', content)
  const sha = shop.git('rev-parse', 'HEAD')
  const tested = testStep({ host: null, checkout: shop.checkout, ...given, sha })
  await buildImage(tested)
  await keepPassed(tested)
  return sha
}

export async function release(step: TestRelease, from: DeployStepKey = 'build_image'): Promise<string[]> {
  const keys = ROUTE_STEPS.docker
  const details = []
  for (const key of keys.slice(keys.indexOf(from))) details.push((await DOCKER_STEPS[key]!(step)).detail)
  await keepChanges(step)
  return details
}

/** As another computer makes it, which has read the release's entry in the log and knows nothing else. */
export function wayBack(to: TestRelease, now: TestRelease): TestRelease {
  const entry: ReleaseEntry = structuredClone({ ...to.entry, plan: to.saved })
  const { deploymentId: _, previous: __, changes: ___, ...plan } = entry.plan
  const { host, checkout, liveVersion } = now
  return testRelease(
    {
      host,
      checkout,
      liveVersion,
      sha: plan.sha,
      setup: testSetup({ env: { KEY: 'of another one' } }),
      plan,
    },
    { mode: 'rollback' },
    entry,
  )
}
