// Chooses the release to work on: a new one, the one that has failed, or one that brings an earlier version back.

import { CONFIRM_WORD, ROUTE_STEPS } from '../../../../common/deployments'
import { ROLLBACK_DAYS } from '../../../core/bridge/release'
import type { Deployment, DeployStep, DeployStepKey, ReleaseOptions } from '../../../deploy/records'
import { createDeployment, finishDeployment, retryDeployment, rollback } from '../../../deploy/service'
import { dataOrThrow, stageRoute } from '../../common/deploying/deployments'
import type { Stage10Memory } from '../memory'
import { putDeployment } from '../record/deployments'
import { isLocked } from '../record/phase'
import type { ReleaseEntry, ReleaseImage, ReleaseMode } from '../records'
import { noteBegunHere } from '../setup/confirmed'
import type { ChosenRelease } from './context'
import { livePlace, newEntry, retryEntry, rollbackEntry } from './plan'

interface ReleaseChoice {
  mode: ReleaseMode
  options: ReleaseOptions | null
  /** The earlier release that it is about, as the user was shown it: another version may be live by now. Null: it is a new version. */
  target: Deployment | null
  /** For a new version: the one that the user was shown when they confirmed it. */
  image: ReleaseImage | null
}

const CHOICES: Record<ReleaseMode, (record: Stage10Memory, wanted: ReleaseChoice) => Promise<ChosenRelease>> =
  {
    async deploy(record, { options, image }) {
      if (!image) throw new Error('No image passed the test environment: deploy to test first.')
      const { name, version, commit } = image
      const deployment = await createRelease(record, version, commit, options)
      const entry = newEntry(record, deployment, { version, image: name, sha: commit })
      return { deployment, entry, mode: 'deploy' }
    },

    async redeploy(record, { options, target }) {
      const liveEntry = target && record.entries[target.id]
      if (!liveEntry) throw new Error('Nothing is in production to redeploy.')
      const { version, image, sha, hostname, tookOver } = liveEntry.plan
      const deployment = await createRelease(record, version, sha, options)
      const entry = newEntry(record, deployment, { version, image, sha }, { redeploy: true })
      // What stood at the address before the first release can still be given back.
      if (tookOver && entry.plan.hostname === hostname) entry.plan.tookOver = tookOver
      return { deployment, entry, mode: 'redeploy' }
    },

    async retry(record, { target }) {
      const [failed] = record.deployments
      if (failed?.id !== target?.id) {
        throw new Error('Somebody else has deployed since. Look at it, then go on.')
      }
      if (!failed) throw new Error('The latest deployment didn’t fail: there’s nothing to retry.')
      const entry = record.entries[failed.id] ?? lostRollbackEntry(record, failed)
      if (!entry) throw new Error('The release was cut off before it had begun: deploy anew.')
      const deployment = dataOrThrow(
        await retryDeployment(failed.id, retryFrom(failed, entry.plan.vercel?.projectId)),
        'retry the deployment',
      )
      putDeployment(record, deployment)
      // A rollback that is tried again is still a rollback.
      if (failed.rollbackTargetDeploymentId) return { deployment, entry, mode: 'rollback' }
      return { deployment, entry: retryEntry(record, entry), mode: entry.redeploy ? 'redeploy' : 'deploy' }
    },

    async rollback(record, { target }) {
      const targetEntry = target && record.entries[target.id]
      if (!targetEntry) {
        throw new Error(`There’s no earlier release to roll back to (the last ${ROLLBACK_DAYS} days).`)
      }
      const place = livePlace(record)
      const deployment = dataOrThrow(await rollback(record.project.id, 'production', target.id), 'roll back')
      putDeployment(record, deployment)
      return { deployment, entry: rollbackEntry(targetEntry, deployment.id, place), mode: 'rollback' }
    },
  }

/**
 * For a rollback that was interrupted before anything was written down for it: what it brings back is known from its
 * target. Undefined: the deployment is no rollback, or nothing is known of its target.
 */
function lostRollbackEntry(record: Stage10Memory, failed: Deployment): ReleaseEntry | undefined {
  const targetEntry = record.entries[failed.rollbackTargetDeploymentId ?? '']
  return targetEntry && rollbackEntry(targetEntry, failed.id, livePlace(record))
}

export const chooseRelease = (record: Stage10Memory, wanted: ReleaseChoice): Promise<ChosenRelease> =>
  CHOICES[wanted.mode](record, wanted)

async function createRelease(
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
  noteBegunHere(record, created.data.id)
  if (created.data.route === route) return created.data

  // A service that doesn't know the stage's route makes every release one with Docker.
  await finishDeployment(created.data.id, 'failed')
  throw new Error(
    'The Pipeline API doesn’t know this deploy route to production yet: update it, then deploy again.',
  )
}

/**
 * Why the service refuses a release. An older one asks for a validation even when the template has none: then the API has to be updated.
 */
function refusalOf(record: Stage10Memory, { code, message }: { code: string; message: string }): string {
  const failedKeys = (record.checklist?.items ?? []).flatMap(({ key, passed }) => (passed ? [] : key))
  const asksForValidation =
    code === 'gate_not_satisfied' &&
    failedKeys.length > 0 &&
    failedKeys.every(key => key === 'validation_approved' || key === 'migrations_reviewed')
  const hasNoValidation = record.upstream?.kind !== 'validation' && !isLocked(record)
  if (!asksForValidation || !hasNoValidation) return message
  return 'The Pipeline API still asks for a validation stage, and this project’s template has none: update the API, then deploy again.'
}

/**
 * The step that a retry begins with. Usually that is the one that has failed. But what was put back after the failure
 * has to be done again, so the retry may begin earlier. `projectId` is that of Vercel, once the release has one.
 */
function retryFrom(
  { route, steps }: Pick<Deployment, 'route' | 'steps'>,
  projectId: string | null | undefined,
): DeployStepKey {
  const keys = ROUTE_STEPS[route]
  const [first] = keys as [DeployStepKey]
  const keyWith = (status: DeployStep['status']) => steps.find(step => step.status === status)?.key
  const failed = keyWith('failed') ?? keyWith('running') ?? keyWith('pending') ?? first
  if (!keys.includes(failed)) return first

  const isAfter = (key: DeployStepKey) => keys.indexOf(failed) > keys.indexOf(key)
  if (route === 'docker') return isAfter('start_container') ? 'start_container' : failed
  if (route === 'github_actions') return failed
  if (isAfter('vercel_deploy')) return 'create_dns'
  return failed === 'vercel_deploy' && !projectId ? 'vercel_project' : failed
}
