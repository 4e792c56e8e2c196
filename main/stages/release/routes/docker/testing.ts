// For the tests of releases onto a host: versions that are released and brought back.

import type { DeployStepKey } from '../../../../deploy/records'
import { ROUTE_STEPS } from '../../../../deploy/steps/table'
import { keepChanges } from '../../../../deploy/way-back/undo'
import { entryBack, setupOf } from '../../drive/plan'
import { releaseStep, type TestRelease } from '../testing'
import { DOCKER_STEPS } from '.'

export async function release(step: TestRelease, from: DeployStepKey = 'build_image'): Promise<void> {
  const keys = ROUTE_STEPS.docker
  for (const key of keys.slice(keys.indexOf(from))) await DOCKER_STEPS[key]?.(step)
  await keepChanges(step)
}

/** As another computer makes it, which has read the release's entry in the log and knows nothing else. */
export function wayBack(to: TestRelease, now: TestRelease): TestRelease {
  const { host, checkout } = now
  const known = structuredClone({ ...to.entry, plan: to.saved })
  const { plan, ...entry } = entryBack(known, '', null)
  const { deploymentId: _, ...rest } = plan
  const step = releaseStep({
    ...{ host, checkout, liveVersion: now.plan.version, sha: plan.sha, mode: 'rollback' },
    ...{ setup: setupOf({ plan, ...entry }), plan: rest },
  })
  Object.assign(step.entry, entry)
  return step
}
