// The routes of runs: a run is started, reported on by the application that works on it, and ended. The status of its
// stage follows from each change.

import type { SelectQueryBuilder } from 'kysely'
import { z } from 'zod'
import type { SeenLines } from '../../common/edits'
import { isMadeOnce, resultIn } from '../../common/iterations'
import { isClosedRun, RUN_STATUSES } from '../../common/runs'
import type { Run, RunChange, RunError } from '../../main/session/records'
import { evidenceOf } from '../delivery/evidence'
import type { House } from '../house'
import { answer, answerPage } from '../http/answers'
import { Amount, queryCursor, queryNumber, readBody, Time } from '../http/body'
import { type App, allowed, type Caller, type Request } from '../http/caller'
import { Refusal, refused } from '../http/refusal'
import type { Tx } from '../storage/records'
import type { Tables } from '../storage/tables'
import { toolStatuses } from '../team/integrations'
import { teammateFor } from '../team/teammates'
import { Device, drivenElsewhereRefusal, isDrivenElsewhere, LONGEST_WAITS_FOR } from './drives'
import { withFeatures } from './feature-lists'
import { chooseFeatures, FeatureChoices } from './iteration-store'
import { readRun, runRecord, runRow } from './rows'
import { WAITING } from './rules/progress'
import { changeStage, type ProjectState, type RunState } from './rules/project-state'
import { afterRun, refusedStatus } from './rules/running'
import { refusedStart } from './rules/starting'
import { queueRun, settle } from './settle'
import { Commits } from './stages'
import { inProject, projectFor, quietMs, runFor, saveProject, stageInPath } from './store'

const Start = z.object({
  trigger: z.enum(['user', 'auto']),
  teammateId: z.string().nullish(),
  /** For an AI teammate: the newest run of the stage that its application knows of. */
  afterRunId: z.string().nullable().optional(),
  /** The computer that works on the run from its start, so that nobody else takes it in between. */
  device: Device.nullish(),
  inputs: z.object({ params: z.record(z.string(), z.unknown()).nullish() }).nullish(),
})
const Change = z.object({
  status: z.enum(RUN_STATUSES).optional(),
  finishedAt: Time.nullish(),
  durationMs: Amount.nullish(),
  error: z
    .object({
      code: z.string().nullish(),
      message: z.string(),
      // Newer applications may know more ways than this service.
      way: z
        .object({ open: z.string().max(40), toolId: z.string().max(80).optional() })
        .nullish() as z.ZodType<RunError['way']>,
    })
    .nullish(),
  cost: z
    .object({
      amount: z.number(),
      currency: z.literal('USD').default('USD'),
      inputTokens: z.number().nullable(),
      outputTokens: z.number().nullable(),
    })
    .nullish(),
  outputs: z.array(z.object({ artifactId: z.string(), version: z.int() })).optional(),
  /** What a person has to do before the run can begin. Counts only while nobody works on it. */
  waitsFor: z.string().max(LONGEST_WAITS_FOR).optional(),
  holdReasons: z.array(z.string()).optional(),
  /** The features that are chosen, and the commits that are approved, when the stage's gate opens by itself. */
  featureSelection: FeatureChoices.optional(),
  commits: Commits,
})
const Pause = z.object({ mode: z.enum(['immediate', 'after_current_task']) })

export function runRoutes(app: App, house: House): void {
  const { db } = house

  app.post('/projects/:id/stages/:number/runs', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const start = await readBody(c, Start)
    const run = await inProject(house, caller, c.req.param('id'), async (tx, project) => {
      const stage = stageInPath(project, c.req.param('number'))
      const newest = stage.last_run_id ? await runFor(tx, caller, stage.last_run_id) : null
      // Throws when the workspace has no such teammate.
      if (start.teammateId) await teammateFor(tx, caller, start.teammateId)
      const refusal = refusedStart(project, stage, {
        trigger: start.trigger,
        statuses: await toolStatuses(tx, caller.workspaceId),
        isUnderWay: newest?.status === 'queued' || newest?.status === 'running',
        teammate: start.teammateId ? { afterRunId: start.afterRunId } : null,
      })
      if (refusal) throw refused(refusal)
      if (newest && isDrivenElsewhere(newest, start.device)) throw drivenElsewhereRefusal(newest)

      const queued = await queueRun(tx, house, project, stage.number, {
        trigger: start.trigger,
        triggeredBy: caller.memberId,
        teammateId: start.teammateId,
        device: start.device,
        params: start.inputs?.params ?? undefined,
      })
      await saveProject(tx, house, project, queued.project)
      return queued.run
    })
    return answer(c, runRecord(run), 201)
  })

  app.get('/projects/:id/stages/:number/runs', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    const rows = db
      .selectFrom('runs')
      .selectAll()
      .select(quietMs(db))
      .where('project_id', '=', project.id)
      .where('stage_number', '=', stageInPath(project, c.req.param('number')).number)
    return answerNewestFirst(c, rows)
  })

  app.get('/runs', async c => {
    const rows = db
      .selectFrom('runs')
      .selectAll()
      .select(quietMs(db))
      .where('workspace_id', '=', c.get('caller').workspaceId)
    return answerNewestFirst(c, rows)
  })

  app.get('/runs/:id', async c => answer(c, runRecord(await runFor(db, c.get('caller'), c.req.param('id')))))

  app.patch('/runs/:id', allowed('canApproveDocuments'), async c => {
    const change = await readBody(c, Change)
    return answerChangedRun(c, run => changedColumns(run, change), change)
  })

  app.post('/runs/:id/cancel', allowed('canApproveDocuments'), c =>
    answerChangedRun(c, run => {
      if (isClosedRun(run)) throw alreadyEnded(run)
      return { status: 'canceled' }
    }),
  )

  // A paused run goes on being "running": the application that works on it decides where to stop.
  app.post('/runs/:id/pause', allowed('canApproveDocuments'), async c => {
    const { mode } = await readBody(c, Pause)
    return answerChangedRun(c, run => {
      if (isClosedRun(run)) throw alreadyEnded(run)
      return { pause_mode: mode }
    })
  })

  app.post('/runs/:id/resume', allowed('canApproveDocuments'), c =>
    answerChangedRun(c, () => ({ pause_mode: null })),
  )

  async function answerChangedRun(
    c: Request,
    change: (run: RunState) => Partial<RunState>,
    approvable?: Approvable,
  ) {
    return answer(c, await changeRun(house, c.get('caller'), c.req.param('id') ?? '', change, approvable))
  }
}

/** What is approved together with the run, if its new status opens the gate of its stage. */
type Approvable = Pick<RunChange, 'featureSelection' | 'commits'>

/** Changes a run. With another status, its stage changes too, and what follows from that happens at once. */
async function changeRun(
  house: House,
  caller: Caller,
  id: string,
  change: (run: RunState) => Partial<RunState>,
  { featureSelection: features = [], commits }: Approvable = {},
): Promise<Run> {
  const { project_id } = await runFor(house.db, caller, id)
  return inProject(house, caller, project_id, async (tx, project) => {
    const oldRun = await runFor(tx, caller, id)
    const now = house.now().toISOString()
    const changed = withTimes(oldRun, { ...oldRun, ...change(oldRun) }, now)
    const begins = changed.status === 'running' && oldRun.status !== 'running'
    // What the run works from may have been approved anew since it was queued.
    const inputs = begins
      ? await withFeatures(tx, project, oldRun.stage_number, oldRun.inputs)
      : oldRun.inputs
    const run = withoutDriver(caller, oldRun, { ...changed, inputs })
    // The number of log lines isn't written, since the log may grow meanwhile. Nor is the id, though it stays the same:
    // the database would look through the whole log, whose lines refer to it.
    const { id: _, serial: __, log_lines: ___, ...row } = runRow(run)
    await tx.updateTable('runs').set(row).where('id', '=', id).execute()

    if (run.status === oldRun.status) {
      // Lists of projects show what a run waits for, so the project's entry there is made anew.
      if (run.waits_for !== oldRun.waits_for) await saveProject(tx, house, project, project)
      return runRecord(run)
    }

    // When a run ends without a result, its stage may get back the one that it had before.
    const isWithoutResult = run.status === 'canceled' || run.status === 'failed'
    const earlier = isWithoutResult ? await runWithResult(tx, project, run) : null
    const outcome = afterRun(project, run, await evidenceOf(tx, id), now, earlier)

    const isAccepted = outcome.todo.some(todo => todo.do === 'accept run')
    if (isAccepted && features.length) await chooseFeatures(tx, project, features)
    const approved = isAccepted
      ? {
          seen_lines: await logLengths(tx, project, run.stage_number),
          ...(commits && { approved_commits: commits }),
        }
      : {}
    await settle(tx, house, project, {
      ...outcome,
      project: changeStage(outcome.project, run.stage_number, approved),
    })
    return runRecord(await runFor(tx, caller, id))
  })
}

/** How long the logs of the stage's runs are. Behind these lines, edits come from people who were offline. */
async function logLengths(tx: Tx, project: ProjectState, stageNumber: number): Promise<SeenLines> {
  const runs = await tx
    .selectFrom('runs')
    .select(['id', 'log_lines'])
    .where('project_id', '=', project.id)
    .where('stage_number', '=', stageNumber)
    .where('iteration', '=', project.iteration)
    .execute()
  return Object.fromEntries(runs.map(({ id, log_lines }) => [id, log_lines]))
}

/** The run whose result the stage has now. It may be of an earlier iteration, from which the stage was carried over. */
async function runWithResult(tx: Tx, project: ProjectState, { project_id, stage_number }: RunState) {
  const rows = await tx
    .selectFrom('runs')
    .selectAll()
    .where('project_id', '=', project_id)
    .where('stage_number', '=', stage_number)
    .where('status', 'in', ['needs_review', 'done'])
    .execute()
  const row = resultIn(rows, project.iteration, isMadeOnce(project.loop, stage_number))
  return row && readRun(row)
}

const alreadyEnded = (run: RunState) => new Refusal('conflict', `Run #${run.number} has already ended.`)

function changedColumns(run: RunState, sent: z.infer<typeof Change>): Partial<RunState> {
  const refusal = sent.status && refusedStatus(run, sent.status)
  if (refusal) throw refused(refusal)
  return {
    ...(sent.status && { status: sent.status }),
    ...(sent.finishedAt !== undefined && { finished_at: sent.finishedAt }),
    ...(sent.durationMs !== undefined && { duration_ms: sent.durationMs }),
    ...(sent.error !== undefined && {
      error: sent.error && { ...sent.error, code: sent.error.code ?? null },
    }),
    ...(sent.cost !== undefined && { cost: sent.cost }),
    ...(sent.outputs && { outputs: sent.outputs }),
    ...(sent.waitsFor && run.status === 'queued' && !run.drive_device && { waits_for: sent.waitsFor }),
    ...(sent.holdReasons && { hold_reasons: sent.holdReasons }),
  }
}

/**
 * Sets when a run has begun or ended, if its status says so. One that has ended isn't to be paused any more, either.
 */
function withTimes(oldRun: RunState, run: RunState, now: string): RunState {
  if (run.status === oldRun.status) return run
  if (run.status === 'running') {
    return { ...run, started_at: run.started_at ?? now, finished_at: null, duration_ms: null }
  }
  if (!isClosedRun(run)) return run

  const finished_at = run.finished_at ?? now
  const elapsedMs = run.started_at ? Math.max(0, Date.parse(finished_at) - Date.parse(run.started_at)) : null
  return { ...run, finished_at, duration_ms: run.duration_ms ?? elapsedMs, pause_mode: null }
}

/**
 * Nobody works any more on a run that isn't under way. When somebody else than the application that works on it has
 * canceled it, its number grows, by which that application learns of it.
 */
function withoutDriver({ drive }: Caller, oldRun: RunState, run: RunState): RunState {
  if (run.status === 'queued' || run.status === 'running' || run.status === oldRun.status) return run
  const isOwnDriver = drive?.run === run.id
  const number = run.status === 'canceled' && !isOwnDriver ? run.drive + 1 : run.drive
  return { ...run, drive: number, drive_device: null, drive_member: null }
}

/**
 * Answers a page of runs that fit the query, newest first. Pages go by the order of creation, so that runs which are
 * added meanwhile shift nothing.
 */
async function answerNewestFirst(
  c: Request,
  runs: SelectQueryBuilder<Tables, 'runs', Parameters<typeof readRun>[0]>,
) {
  const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 50 })
  const cursor = queryCursor(c)
  const project = c.req.query('projectId')
  const stage = positiveQuery(c, 'stage')
  const iteration = positiveQuery(c, 'iteration')
  const statuses = RUN_STATUSES.filter(status => c.req.queries('status')?.includes(status))
  const rows = await runs
    .$if(cursor !== null, rows => rows.where('serial', '<', cursor))
    .$if(!!project, rows => rows.where('project_id', '=', project ?? ''))
    .$if(stage > 0, rows => rows.where('stage_number', '=', stage))
    .$if(iteration > 0, rows => rows.where('iteration', '=', iteration))
    .$if(statuses.length > 0, rows =>
      // A run that waits for a person counts as one that needs a review, whatever its status.
      rows.where(condition => {
        const waitsForPerson = condition.and([
          condition('status', 'in', WAITING),
          condition('waits_for', 'is not', null),
        ])
        const hasStatus = condition('status', 'in', statuses)
        return statuses.includes('needs_review')
          ? condition.or([hasStatus, waitsForPerson])
          : condition.and([hasStatus, condition.not(waitsForPerson)])
      }),
    )
    .orderBy('serial', 'desc')
    .limit(limit + 1)
    .execute()
  return answerPage(c, rows, limit, 'serial', row => runRecord(readRun(row)))
}

/** A whole number from the query. 0: it isn't there. */
const positiveQuery = (c: Request, name: string) => queryNumber(c, name, { min: 0, max: 1e9, default: 0 })
