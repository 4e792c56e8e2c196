// Which release is worked on: a new one, the one that has failed, or one that brings an earlier version back.

import { CONFIRM_WORD, ROUTE_STEPS } from '../../../../common/deployments'
import { ROLLBACK_DAYS } from '../../../core/bridge/release'
import type { Deployment, DeployStepKey, ReleaseOptions } from '../../../deploy/records'
import { createDeployment, finishDeployment, retryDeployment, rollback } from '../../../deploy/service'
import { dataOrThrow, stageRoute } from '../../common/deploying/deployments'
import type { Stage10Memory } from '../memory'
import { putDeployment } from '../record/deployments'
import { isLocked } from '../record/phase'
import type { ReleaseImage, ReleaseMode } from '../records'
import { noteBegun } from '../setup/confirmed'
import type { Released } from './context'
import { entryAgain, entryBack, newEntry, placeNow } from './plan'

interface Wanted {
  mode: ReleaseMode
  options: ReleaseOptions | null
  /** What the user was shown: another version may be live by the time that the release begins. */
  target: Deployment | null
  /** For a new release: what its word was typed for. */
  image: ReleaseImage | null
}

const CHOICES: Record<ReleaseMode, (record: Stage10Memory, wanted: Wanted) => Promise<Released>> = {
  async deploy(record, { options, image }) {
    if (!image) throw new Error('No image passed the test environment: deploy to test first.')
    const { name, version, commit } = image
    const deployment = await create(record, version, commit, options)
    const entry = newEntry(record, deployment, { version, image: name, sha: commit })
    return { deployment, entry, mode: 'deploy' }
  },

  async redeploy(record, { options, target }) {
    const known = target && record.entries[target.id]
    if (!known) throw new Error('Nothing is in production to redeploy.')
    const { version, image, sha, hostname, tookOver } = known.plan
    const deployment = await create(record, version, sha, options)
    const entry = newEntry(record, deployment, { version, image, sha }, true)
    // What stood there before the first release is still the way back.
    if (tookOver && entry.plan.hostname === hostname) entry.plan.tookOver = tookOver
    return { deployment, entry, mode: 'redeploy' }
  },

  async retry(record, { target }) {
    const [failed] = record.deployments
    if (failed?.id !== target?.id) {
      throw new Error('Somebody else has deployed since. Look at it, then go on.')
    }
    if (!failed) throw new Error('The latest deployment didn’t fail: there’s nothing to retry.')
    // One that was cut off before anything was written down for it. Where a way back leads is known all the same.
    const origin = record.entries[failed.rollbackTargetDeploymentId ?? '']
    const known = record.entries[failed.id] ?? (origin && entryBack(origin, failed.id, placeNow(record)))
    if (!known) throw new Error('The release was cut off before it had begun: deploy anew.')
    const deployment = dataOrThrow(
      await retryDeployment(failed.id, retryFrom(failed, known.plan.vercel?.projectId)),
      'retry the deployment',
    )
    putDeployment(record, deployment)
    // A way back goes back, whatever it is called.
    if (failed.rollbackTargetDeploymentId) return { deployment, entry: known, mode: 'rollback' }
    return { deployment, entry: entryAgain(record, known), mode: known.redeploy ? 'redeploy' : 'deploy' }
  },

  async rollback(record, { target }) {
    const known = target && record.entries[target.id]
    if (!known) {
      throw new Error(`There’s no earlier release to roll back to (the last ${ROLLBACK_DAYS} days).`)
    }
    const place = placeNow(record)
    const deployment = dataOrThrow(await rollback(record.project.id, 'production', target.id), 'roll back')
    putDeployment(record, deployment)
    return { deployment, entry: entryBack(known, deployment.id, place), mode: 'rollback' }
  },
}

export const chooseRelease = (record: Stage10Memory, wanted: Wanted): Promise<Released> =>
  CHOICES[wanted.mode](record, wanted)

async function create(
  record: Stage10Memory,
  version: string,
  commit: string | null,
  options: ReleaseOptions | null,
): Promise<Deployment> {
  const route = stageRoute(record)
  const created = await createDeployment(record.project.id, {
    environment: 'production',
    route,
    imageTag: version,
    confirmation: CONFIRM_WORD,
    commit: /^[\da-f]{7,40}$/i.test(commit ?? '') ? commit : null,
    ...(options && { options }),
  })
  if (!created.ok) throw new Error(refusalOf(record, created.error))
  putDeployment(record, created.data)
  noteBegun(record, created.data.id)
  if (created.data.route === route) return created.data
  // A service that doesn't know the stage's way makes every release one with Docker.
  await finishDeployment(created.data.id, 'failed')
  throw new Error(
    'The Pipeline API doesn’t know this deploy route to production yet: update it, then deploy again.',
  )
}

/** An older service asks for a validation also where the template has none. */
function refusalOf(record: Stage10Memory, { code, message }: { code: string; message: string }): string {
  const failed = record.checklist?.items.filter(({ passed }) => !passed) ?? []
  const isAboutValidation = failed.every(
    ({ key }) => key === 'validation_approved' || key === 'migrations_reviewed',
  )
  const hasNone = record.upstream?.kind !== 'validation' && !isLocked(record)
  if (code !== 'gate_not_satisfied' || !hasNone || !failed.length || !isAboutValidation) return message
  return 'The Pipeline API still asks for a validation stage, and this project’s template has none: update the API, then deploy again.'
}

/** What was put back after the failure is done again. */
function retryFrom(
  { route, steps }: Pick<Deployment, 'route' | 'steps'>,
  projectId: string | null | undefined,
): DeployStepKey {
  const keys = ROUTE_STEPS[route]
  const [first] = keys as [DeployStepKey]
  const [failed = first] = ['failed', 'running', 'pending'].flatMap(
    wanted => steps.find(({ status }) => status === wanted)?.key ?? [],
  )
  if (!keys.includes(failed)) return first
  const isAfter = (key: DeployStepKey) => keys.indexOf(failed) > keys.indexOf(key)
  if (route === 'docker') return isAfter('start_container') ? 'start_container' : failed
  if (route === 'github_actions') return failed
  if (isAfter('vercel_deploy')) return 'create_dns'
  return failed === 'vercel_deploy' && !projectId ? 'vercel_project' : failed
}
