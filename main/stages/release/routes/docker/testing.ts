// For the tests of releases onto a host: versions that have passed the test environment, released and brought back.

import { buildImage } from '../../../../deploy/host/build-image'
import { keepPassed } from '../../../../deploy/host/passed'
import type { DeployStepKey } from '../../../../deploy/records'
import { ROUTE_STEPS } from '../../../../deploy/steps/table'
import { testStep } from '../../../../deploy/steps/testing'
import { keepChanges } from '../../../../deploy/way-back/undo'
import type { GitProject } from '../../../../git/testing'
import { entryBack, setupOf } from '../../drive/plan'
import { releaseStep, type TestRelease } from '../testing'
import { DOCKER_STEPS } from '.'

/** Answers its commit. */
export async function passedVersion(
  shop: GitProject,
  content: string,
  { host }: Pick<TestRelease, 'host'>,
): Promise<string> {
  shop.commit('server.js', content)
  const sha = shop.git('rev-parse', 'HEAD')
  const tested = testStep({ host, checkout: shop.checkout, sha })
  await buildImage(tested)
  await keepPassed(tested)
  return sha
}

export async function release(step: TestRelease, from: DeployStepKey = 'build_image'): Promise<void> {
  const keys = ROUTE_STEPS.docker
  for (const key of keys.slice(keys.indexOf(from))) await DOCKER_STEPS[key]?.(step)
  await keepChanges(step)
}

/** As another computer makes it, which has read the release's entry in the log and knows nothing else. */
export function wayBack(to: TestRelease, now: TestRelease): TestRelease {
  const { host, checkout } = now
  const known = structuredClone({ ...to.entry, plan: to.saved })
  const { plan, ...entry } = entryBack(known, '')
  const { deploymentId: _, ...rest } = plan
  const step = releaseStep({
    ...{ host, checkout, liveVersion: now.plan.version, sha: plan.sha, mode: 'rollback' },
    ...{ setup: setupOf({ plan, ...entry }), plan: rest },
  })
  Object.assign(step.entry, entry)
  return step
}
