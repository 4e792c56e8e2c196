// The routes of deployments, which bring versions of a project onto its servers. The application that carries one out
// may vanish at any moment, so an unfinished deployment never stands in the way of the next. `asDriver` refuses what comes
// from work on a run that another computer has taken over.

import type { Updateable } from 'kysely'
import { z } from 'zod'
import { CONFIRM_WORD, DEPLOY_ROUTES, STEP_STATUSES } from '../../common/deployments'
import type { DeployEnvironment, Deployment, DeployStep } from '../../main/deploy/records'
import type { House } from '../house'
import { answer } from '../http/answers'
import { queryNumber, readBody, Time } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import { builtFeatures, setLiveFeatures } from '../pipeline/feature-lists'
import { noteListChange } from '../pipeline/project-lists'
import { afterAnotherVersion } from '../pipeline/rules/completing'
import type { ProjectState } from '../pipeline/rules/project-state'
import { asDriver, inProject, projectFor, runFor, saveProject } from '../pipeline/store'
import type { Db, Tx } from '../storage/records'
import { createDeployment, type DeploymentRow, deploymentRecord, liveDeployment } from './deployment-records'
import { changeStep, retrySteps } from './deployment-steps'
import { preflightOf } from './preflight'
import type { DeliveryTables } from './tables'

const Route = z.enum(DEPLOY_ROUTES).default('docker')
const Commit = z.string().regex(/^[0-9a-f]{7,40}$/i, 'This is not a commit.')
const NewDeployment = z.discriminatedUnion('environment', [
  z.object({
    environment: z.literal('test'),
    imageTag: z.string().min(1).max(200),
    commit: Commit.nullish(),
    route: Route,
    source: z
      .object({
        kind: z.literal('phase'),
        stageNumber: z.int(),
        phaseId: z.string(),
        phaseNumber: z.int(),
        phaseName: z.string(),
      })
      .nullish(),
  }),
  z.object({
    environment: z.literal('production'),
    imageTag: z.string().min(1).max(200),
    commit: Commit.nullish(),
    route: Route,
    confirmation: z.literal(CONFIRM_WORD, `Type ${CONFIRM_WORD} to confirm the release.`),
    options: z
      .object({
        postReleaseNotes: z.boolean().optional(),
        runFullValidation: z.boolean().optional(),
        keepOldContainer24h: z.boolean().optional(),
      })
      .nullish(),
  }),
])
const Change = z.union([
  z.object({ runId: z.string() }),
  z.object({
    result: z.enum(['succeeded', 'failed']),
    finishedAt: Time.optional(),
    // What the release is called. A name that can't be kept is left out: the end of the
    // deployment must be noted in any case.
    called: z.string().min(1).max(200).optional().catch(undefined),
  }),
  z.object({ imageTag: z.string().min(1).max(200), commit: Commit.nullish() }),
])
const StepChange = z.object({
  status: z.enum(STEP_STATUSES),
  error: z.string().nullish(),
  likelyCauses: z.array(z.string()).optional(),
})
const Retry = z.object({ fromStep: z.string() })
const Rollback = z.object({ toDeploymentId: z.string() })

export function deploymentRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/projects/:id/deployments', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    const environment = c.req.query('environment')
    const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 20 })
    let deployments = db.selectFrom('deployments').selectAll().where('project_id', '=', project.id)
    if (environment) deployments = deployments.where('environment', '=', environment as DeployEnvironment)
    const rows = await deployments.orderBy('serial', 'desc').limit(limit).execute()
    return answer(c, rows.map(deploymentRecord))
  })

  app.post('/projects/:id/deployments', allowed('canDeploy'), async c => {
    const caller = c.get('caller')
    const project = await projectFor(db, caller, c.req.param('id'))
    const deployment = await readBody(c, NewDeployment)
    if (deployment.environment === 'production' && !(await isLive(db, project.id, deployment))) {
      const { items } = await preflightOf(db, project)
      const problems = items.filter(item => !item.passed).map(item => item.detail)
      if (problems.length) throw new Refusal('gate_not_satisfied', problems.join(' '))
    }

    const row = await asDriver(house, caller, async tx =>
      createDeployment(tx, house, {
        project_id: project.id,
        environment: deployment.environment,
        live_features: await featuresOfVersion(tx, project, deployment),
        route: deployment.route,
        image_tag: deployment.imageTag,
        commit_sha: deployment.commit ?? null,
        triggered_by: caller.memberId,
        source: 'source' in deployment && deployment.source ? JSON.stringify(deployment.source) : null,
        options: 'options' in deployment && deployment.options ? JSON.stringify(deployment.options) : null,
      }),
    )
    return answer(c, deploymentRecord(row), 201)
  })

  app.post('/projects/:id/environments/:environment/rollback', allowed('canDeploy'), async c => {
    const caller = c.get('caller')
    const project = await projectFor(db, caller, c.req.param('id'))
    const { toDeploymentId } = await readBody(c, Rollback)
    const target = await db
      .selectFrom('deployments')
      .selectAll()
      .where('id', '=', toDeploymentId)
      .where('project_id', '=', project.id)
      .executeTakeFirst()
    if (!target) throw notFound('deployment')

    // On the test environment, people can also return to a version that they have left by going back to an earlier one.
    const canReturnTo = target.result === 'rolled_back' && target.environment === 'test'
    const hasSucceeded = target.result === 'succeeded' || canReturnTo
    if (target.environment !== c.req.param('environment') || !hasSucceeded) {
      throw new Refusal('invalid_state', 'Only a deployment that succeeded here can be brought back.')
    }

    const row = await asDriver(house, caller, tx =>
      createDeployment(tx, house, {
        project_id: project.id,
        environment: target.environment,
        route: target.route,
        image_tag: target.image_tag,
        commit_sha: target.commit_sha,
        rollback_target: target.id,
        triggered_by: caller.memberId,
        // Says whether the version was the preview of a phase. It stays one, since it was never tested.
        source: target.source,
        live_features: target.live_features,
      }),
    )
    return answer(c, deploymentRecord(row), 201)
  })

  app.patch('/deployments/:id', allowed('canDeploy'), async c => {
    const caller = c.get('caller')
    const change = await readBody(c, Change)
    const deployment = await changeDeployment(house, caller, c.req.param('id'), (tx, row) =>
      changedColumns(tx, house, caller, row, change),
    )
    return answer(c, deployment)
  })

  app.patch('/deployments/:id/steps/:key', allowed('canDeploy'), async c => {
    const change = await readBody(c, StepChange)
    const key = c.req.param('key')
    const { steps } = await changeDeployment(house, c.get('caller'), c.req.param('id'), async (_tx, row) => {
      const currentSteps: DeployStep[] = JSON.parse(row.steps)
      if (!currentSteps.some(step => step.key === key)) throw noSuchStep()
      const now = house.now().toISOString()
      const changedSteps = currentSteps.map(step => (step.key === key ? changeStep(step, change, now) : step))
      return { steps: JSON.stringify(changedSteps) }
    })
    return answer(
      c,
      steps.find(step => step.key === key),
    )
  })

  app.post('/deployments/:id/retry', allowed('canDeploy'), async c => {
    const { fromStep } = await readBody(c, Retry)
    const deployment = await changeDeployment(house, c.get('caller'), c.req.param('id'), async (_tx, row) => {
      if (row.result !== 'failed') {
        throw new Refusal('invalid_state', 'This deployment didn’t fail: there’s nothing to retry.')
      }
      const steps = retrySteps(JSON.parse(row.steps), fromStep)
      if (!steps) throw noSuchStep()
      return { steps: JSON.stringify(steps), result: 'in_progress', finished_at: null }
    })
    return answer(c, deployment)
  })
}

/** What a report on a deployment changes in its row. The end of one may have consequences for the whole project. */
async function changedColumns(
  tx: Tx,
  house: House,
  caller: Caller,
  row: DeploymentRow,
  change: z.infer<typeof Change>,
): Promise<Updateable<DeliveryTables['deployments']>> {
  if ('runId' in change) {
    const run = await runFor(tx, caller, change.runId)
    const runIds: string[] = JSON.parse(row.run_ids)
    return runIds.includes(run.id) ? {} : { run_ids: JSON.stringify([...runIds, run.id]) }
  }
  if ('imageTag' in change) {
    const project = await projectFor(tx, caller, row.project_id)
    const live_features = await featuresOfVersion(tx, project, change)
    return { image_tag: change.imageTag, commit_sha: change.commit ?? null, live_features }
  }

  // An application whose answer got lost reports the end once more. If the version was
  // rolled back meanwhile, it stays so.
  if (row.result === 'rolled_back') return {}
  const finished_at = endOf(house, row, change)
  if (change.result === 'succeeded' && row.result !== 'succeeded') {
    await outdateValidation(tx, house, caller, row)
    await markLaterRolledBack(tx, caller, row, finished_at)
  }
  if (change.result === 'failed' && row.result === 'succeeded') await takeOffline(tx, row)
  return { result: change.result, finished_at, ...(change.called && { called: change.called }) }
}

/** The first release has given its address back to the site that stood there before: nothing of the product is live any more. */
async function takeOffline(tx: Tx, row: DeploymentRow): Promise<void> {
  if (row.environment !== 'production') return
  const otherVersions = await tx
    .selectFrom('deployments')
    .select('id')
    .where('project_id', '=', row.project_id)
    .where('environment', '=', 'production')
    .where('result', '=', 'succeeded')
    .where('image_tag', '<>', row.image_tag ?? '')
    .execute()
  if (!otherVersions.length) await setLiveFeatures(tx, row.project_id, '{}')
}

/**
 * When the deployment has ended. Its computer says so, maybe much later, and may have a wrong clock: which version is
 * live follows from these times, so none lies before the deployment's beginning or in the future.
 */
function endOf(
  house: House,
  row: DeploymentRow,
  { finishedAt }: { finishedAt?: string | undefined },
): string {
  const now = house.now().toISOString()
  if (!finishedAt || finishedAt > now) return now
  return finishedAt < row.created_at ? row.created_at : finishedAt
}

interface Version {
  imageTag: string
  commit?: string | null | undefined
}

/** Whether production runs this version already. It may go there once more, however far the next version is. */
async function isLive(db: Db, projectId: string, { imageTag, commit = null }: Version): Promise<boolean> {
  const live = await liveDeployment(db, projectId, 'production')
  return live?.image_tag === imageTag && live.commit_sha === commit
}

/**
 * What the version has, as `builtFeatures` answers it. One that was deployed before still has the same, whatever is
 * built since: people may have gone back to it on the test environment, and release it now.
 */
async function featuresOfVersion(
  tx: Tx,
  project: ProjectState,
  { imageTag, commit = null }: Version,
): Promise<string> {
  const earlier = await tx
    .selectFrom('deployments')
    .select('live_features')
    .where('project_id', '=', project.id)
    .where('image_tag', '=', imageTag)
    .where('commit_sha', commit === null ? 'is' : '=', commit)
    .where('live_features', 'is not', null)
    // The preview of the last phase may have the same commit, and came before the build was done.
    .where('source', 'is', null)
    .orderBy('serial', 'desc')
    .limit(1)
    .executeTakeFirst()
  return earlier?.live_features ?? (await builtFeatures(tx, project))
}

async function deploymentFor(db: Db, caller: Caller, id: string): Promise<DeploymentRow> {
  const row = await db.selectFrom('deployments').selectAll().where('id', '=', id).executeTakeFirst()
  if (!row) throw notFound('deployment')
  await projectFor(db, caller, row.project_id)
  return row
}

/**
 * Stores the columns that `change` answers. The project is locked meanwhile: two changes of one deployment run one
 * after the other, since both write its list of steps, and what a change means for the project is stored with it.
 */
async function changeDeployment(
  house: House,
  caller: Caller,
  id: string,
  change: (tx: Tx, row: DeploymentRow) => Promise<Updateable<DeliveryTables['deployments']>>,
): Promise<Deployment> {
  const { project_id } = await deploymentFor(house.db, caller, id)
  const changedRow = await inProject(house, caller, project_id, async tx => {
    const row = await deploymentFor(tx, caller, id)
    return tx
      .updateTable('deployments')
      .set({ id, ...(await change(tx, row)) })
      .where('id', '=', id)
      .returningAll()
      .executeTakeFirstOrThrow()
  })
  await noteListChange(house.db, project_id)
  return deploymentRecord(changedRow)
}

/**
 * A deployment to the test environment has succeeded: with another version there, the validation
 * of the earlier one is out of date.
 */
async function outdateValidation(tx: Tx, house: House, caller: Caller, row: DeploymentRow): Promise<void> {
  if (row.environment !== 'test') return
  const live = await liveDeployment(tx, row.project_id, 'test')
  if (live && live.image_tag === row.image_tag && live.commit_sha === row.commit_sha) return
  const project = await projectFor(tx, caller, row.project_id)
  const outdated = afterAnotherVersion(project)
  if (outdated) await saveProject(tx, house, project, outdated)
}

/**
 * A rollback has succeeded: all versions that came after its target are marked as rolled back. Production doesn't offer
 * to go back to them any more, and the test environment not as the first choice. Does nothing for other deployments.
 */
async function markLaterRolledBack(
  tx: Tx,
  caller: Caller,
  rollback: DeploymentRow,
  finishedAt: string,
): Promise<void> {
  if (!rollback.rollback_target) return
  const target = await tx
    .selectFrom('deployments')
    .select(['serial', 'live_features'])
    .where('id', '=', rollback.rollback_target)
    .executeTakeFirstOrThrow()
  const liveUntilNow = await liveDeployment(tx, rollback.project_id, rollback.environment)
  await tx
    .updateTable('deployments')
    .set({ result: 'rolled_back' })
    .where('project_id', '=', rollback.project_id)
    .where('environment', '=', rollback.environment)
    .where('result', '=', 'succeeded')
    .where('serial', '>', target.serial)
    .where('serial', '<', rollback.serial)
    .execute()

  if (rollback.environment !== 'production') return
  if (target.live_features !== null) await setLiveFeatures(tx, rollback.project_id, target.live_features)
  await tx
    .insertInto('audit_events')
    .values({
      project_id: rollback.project_id,
      action: 'deployment_rolled_back',
      target_id: liveUntilNow?.id ?? rollback.rollback_target,
      metadata: JSON.stringify({ toDeploymentId: rollback.rollback_target }),
      actor: caller.displayName,
      at: finishedAt,
    })
    .execute()
}

const noSuchStep = () => new Refusal('validation_failed', 'This deployment has no such step.')
