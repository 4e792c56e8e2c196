// Deployments as they are stored, and which of them is live.

import type { Selectable } from 'kysely'
import { deployRouteOf as routeOfTools } from '../../common/deployments'
import type { DeployEnvironment, Deployment, DeployRoute, EnvironmentRecord } from '../../main/deploy/records'
import type { ListedFeature } from '../../main/session/records'
import { type House, newId } from '../house'
import type { Db, Tx } from '../storage/records'
import { isWaiting, newSteps } from './deployment-steps'
import type { DeliveryTables } from './tables'

/**
 * Starts a deployment with the steps of its route, each pending, and an empty list of runs.
 * `values` is spread last, so what it holds wins over the defaults, and an optional column that is
 * left out isn't part of the insert. Given a transaction as `db`, the new row stands or falls with
 * it.
 */
export function createDeployment(
  db: Db,
  house: House,
  values: {
    project_id: string
    environment: DeployEnvironment
    route: DeployRoute
    /**
     * Null while nobody has said which version it is, as in a deployment that waits for an
     * application.
     */
    image_tag: string | null
    commit_sha: string | null
    triggered_by: string | null
    /**
     * JSON text. `featuresOfVersion` in the routes looks for earlier rows where this is null, to
     * pass over previews of a phase.
     */
    source?: string | null
    options?: string | null
    /**
     * The id of the deployment that is brought back. Once this one succeeds, the versions between
     * the two are marked as rolled back.
     */
    rollback_target?: string
    live_features?: string | null
  },
) {
  return db
    .insertInto('deployments')
    .values({
      id: newId('dep'),
      steps: JSON.stringify(newSteps(values.route)),
      result: 'in_progress',
      run_ids: '[]',
      created_at: house.now().toISOString(),
      ...values,
    })
    .returningAll()
    .executeTakeFirstOrThrow()
}

/**
 * Adds the deployment to the test environment that follows by itself once the stage before it is complete. An
 * application finds it waiting, says which version it is, and carries it out.
 */
export async function createWaitingTestDeployment(
  tx: Tx,
  house: House,
  projectId: string,
  stageTools: readonly string[],
): Promise<void> {
  // Several can be in progress at once, since an unfinished deployment doesn't block the next.
  const unfinished = await tx
    .selectFrom('deployments')
    .select('steps')
    .where('project_id', '=', projectId)
    .where('environment', '=', 'test')
    .where('result', '=', 'in_progress')
    .execute()
  // One that has begun doesn't count: with steps `succeeded, pending, pending` it is no longer
  // waiting, and another is added.
  if (unfinished.some(row => isWaiting(JSON.parse(row.steps)))) return
  await createDeployment(tx, house, {
    project_id: projectId,
    environment: 'test',
    route: routeOfTools(stageTools),
    image_tag: null,
    commit_sha: null,
    triggered_by: null,
  })
}

/** The deployment whose version an environment runs now. Undefined: there was none yet. */
export const liveDeployment = (db: Db, projectId: string, environment: DeployEnvironment) =>
  db
    .selectFrom('deployments')
    .selectAll()
    .where('project_id', '=', projectId)
    .where('environment', '=', environment)
    .where('result', '=', 'succeeded')
    .orderBy('finished_at', 'desc')
    .orderBy('serial', 'desc')
    .limit(1)
    .executeTakeFirst()

/**
 * Joins the stored place with the live deployment. Without a stored place the fields are null and
 * the health is `unknown`, while the version can still be known.
 */
export async function environmentOf(
  db: Db,
  projectId: string,
  environment: DeployEnvironment,
): Promise<EnvironmentRecord> {
  const place = await db
    .selectFrom('environments')
    .select(['url', 'host', 'container', 'proxy', 'dns', 'health'])
    .where('project_id', '=', projectId)
    .where('environment', '=', environment)
    .executeTakeFirst()
  const live = await liveDeployment(db, projectId, environment)
  return {
    url: place?.url ?? null,
    host: place?.host ?? null,
    container: place?.container ?? null,
    proxy: place?.proxy ?? null,
    dns: place?.dns ?? null,
    health: place?.health ?? 'unknown',
    liveVersion: live?.image_tag ?? null,
    lastDeployedAt: live?.finished_at ?? null,
  }
}

export type DeploymentRow = Selectable<DeliveryTables['deployments']>

/** The names in the list of the newest iteration: the lists are in the order of the iterations. */
function newestFeatures({ live_features }: DeploymentRow): Pick<Deployment, 'features'> {
  // Null is read as no lists, which leaves `features` out of the record altogether.
  const lists: Record<string, ListedFeature[]> = JSON.parse(live_features ?? '{}')
  const newest = Object.values(lists).at(-1)
  // An empty newest list also leaves the field out; it doesn't fall back to an earlier iteration.
  return newest?.length ? { features: newest.map(({ name }) => name) } : {}
}

/**
 * Turns the JSON columns back into values. `source` and `options` may be null and are checked
 * before parsing, while `steps` and `run_ids` are filled from the start.
 */
export const deploymentRecord = (row: DeploymentRow): Deployment => ({
  id: row.id,
  environment: row.environment,
  route: row.route,
  imageTag: row.image_tag,
  commit: row.commit_sha,
  ...newestFeatures(row),
  source: row.source === null ? null : JSON.parse(row.source),
  steps: JSON.parse(row.steps),
  result: row.result,
  runIds: JSON.parse(row.run_ids),
  rollbackTargetDeploymentId: row.rollback_target,
  triggeredBy: row.triggered_by,
  options: row.options === null ? null : JSON.parse(row.options),
  createdAt: row.created_at,
  finishedAt: row.finished_at,
})
