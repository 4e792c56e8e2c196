// The steps of a release on Vercel. They are those of the test deployment, with what production does differently.

import type { HttpCheckResult } from '../../../../deploy/checks/http-check'
import type { StepResult } from '../../../../deploy/steps/records'
import type { Pace } from '../../../../deploy/steps/retry'
import { assignAddress, vercelDns } from '../../../../deploy/vercel/address'
import { prepareProject } from '../../../../deploy/vercel/prepare-project'
import { smokeCauses, vercelSmokeTest } from '../../../../deploy/vercel/smoke-test'
import { appliedOf } from '../../setup/fingerprint'
import type { ReleaseContext, ReleaseStep } from '../records'
import { buildRelease } from './build'
import { bringCommit } from './commit'

/**
 * Gets the Vercel project ready for the build that buildRelease starts next. The commit is fetched
 * first, so a release that can't be built fails before the project's variables are changed.
 */
export async function prepareRelease(context: ReleaseContext, pace: Pace = {}): Promise<StepResult> {
  const { mode, notes, plan, setup, entry, add, savePlan } = context
  // The kept deployment already has its variables built in, so the project is left alone. A
  // rollback whose plan names no project goes the full way, and then needs a commit as well.
  if (mode === 'rollback' && plan.vercel?.projectId) {
    const { team, project } = plan.vercel
    return { skipped: true, detail: `${team} · ${project} · a rollback keeps its variables` }
  }
  await bringCommit(context)
  for (const note of notes) add(note)
  const result = await prepareProject(context, pace)
  // Null: Vercel publishes no port of a host.
  if (setup) entry.applied = appliedOf(setup, null)
  // Saved only after prepareProject has succeeded: if it throws, `entry.applied` keeps its earlier
  // value.
  await savePlan()
  return result
}

/** Likely causes when the smoke test fails on production, as sentences. `passed`: the test had a pass for Vercel's protection. */
export function releaseCauses(result: HttpCheckResult, passed: boolean, hostname: string): string[] {
  // The order matters: 404 and 5xx get causes that suit production, and the rest, such as a 401 or
  // no answer at all, goes to the causes shared with the test deployment. If those are empty, DNS
  // is named, so the list has at least one entry.
  const { url, status } = result
  const path = new URL(url).pathname
  if (status === 404) {
    return [
      `The app has no page at ${path} in this release (production setup → smoke paths).`,
      'The build’s output directory is wrong for the framework (Vercel’s project settings).',
    ]
  }
  if (status !== null && status >= 500) {
    return [
      `The app fails at ${path} in production: open the deployment’s runtime logs on Vercel.`,
      'A variable the app needs in production is missing.',
    ]
  }
  const causes = smokeCauses(result, passed, hostname)
  return causes.length ? causes : ['The production name doesn’t reach Vercel yet (DNS).']
}

/**
 * Each step is wrapped so that it gets the context alone and runs at its default pace. Tests call
 * the functions directly with a shorter one.
 */
export const VERCEL_STEPS = {
  vercel_project: context => prepareRelease(context),
  vercel_deploy: context => buildRelease(context),
  create_dns: context => vercelDns(context),
  vercel_domain: context => assignAddress(context),
  smoke_test: context => vercelSmokeTest(context, {}, releaseCauses),
} satisfies Record<string, ReleaseStep>
