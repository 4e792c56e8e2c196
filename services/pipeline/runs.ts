// The runs of the stages: one is started, claimed by the application that works on it, and closed; the stage follows.

import type { SelectQueryBuilder } from 'kysely'
import { z } from 'zod'
import { isMadeOnce, resultIn } from '../../common/iterations'
import { isClosedRun, RUN_STATUSES } from '../../common/runs'
import type { RunChange, RunError } from '../../main/session/records'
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
  /** What the teammate's application knows as the stage's newest run. */
  afterRunId: z.string().nullable().optional(),
  /** Works on the run at once, so that nobody else takes it in between. */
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
  /** What a person has to do before it can begin: of a run that nobody has taken yet. */
  waitsFor: z.string().max(LONGEST_WAITS_FOR).optional(),
  holdReasons: z.array(z.string()).optional(),
  /** What is approved when the gate opens by itself. */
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
      if (start.teammateId) await teammateFor(tx, caller, start.teammateId)
      const no = refusedStart(project, stage, {
        trigger: start.trigger,
        statuses: await toolStatuses(tx, caller.workspaceId),
        busy: newest?.status === 'queued' || newest?.status === 'running',
        teammate: start.teammateId ? { afterRunId: start.afterRunId } : null,
      })
      if (no) throw refused(no)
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
    return answer(c, await changeRun(c, run => changesOf(run, change), change))
  })

  app.post('/runs/:id/cancel', allowed('canApproveDocuments'), async c =>
    answer(
      c,
      await changeRun(c, run => {
        if (isClosedRun(run)) throw alreadyEnded(run)
        return { status: 'canceled' }
      }),
    ),
  )

  // A paused run goes on being "running": the application that works on it decides where to stop.
  app.post('/runs/:id/pause', allowed('canApproveDocuments'), async c => {
    const { mode } = await readBody(c, Pause)
    return answer(
      c,
      await changeRun(c, run => {
        if (isClosedRun(run)) throw alreadyEnded(run)
        return { pause_mode: mode }
      }),
    )
  })

  app.post('/runs/:id/resume', allowed('canApproveDocuments'), async c =>
    answer(c, await changeRun(c, () => ({ pause_mode: null }))),
  )

  async function changeRun(
    c: Request,
    change: (run: RunState) => Partial<RunState>,
    { featureSelection: features = [], commits }: Pick<RunChange, 'featureSelection' | 'commits'> = {},
  ) {
    const caller = c.get('caller')
    const { id, project_id } = await runFor(db, caller, c.req.param('id') ?? '')
    return inProject(house, caller, project_id, async (tx, project) => {
      const before = await runFor(tx, caller, id)
      const now = house.now().toISOString()
      const run = withoutDriver(caller, before, withTimes(before, { ...before, ...change(before) }, now))
      // The run's log grows meanwhile, without a look at the project. Writing the id would make the database go through
      // that whole log.
      const { id: _, serial: __, log_lines: ___, ...row } = runRow(run)
      await tx.updateTable('runs').set(row).where('id', '=', id).execute()
      if (run.status === before.status) {
        // The lists tell of it.
        if (run.waits_for !== before.waits_for) await saveProject(tx, house, project, project)
        return runRecord(run)
      }
      const cameToNothing = run.status === 'canceled' || run.status === 'failed'
      const earlier = cameToNothing ? await runWithResult(tx, project, run) : null
      const outcome = afterRun(project, run, await evidenceOf(tx, id), now, earlier)
      const isAccepted = outcome.todo.some(todo => todo.do === 'accept run')
      if (isAccepted && features.length) await chooseFeatures(tx, project, features)
      const approved = isAccepted && commits ? { approved_commits: commits } : {}
      await settle(tx, house, project, {
        ...outcome,
        project: changeStage(outcome.project, run.stage_number, approved),
      })
      return runRecord(await runFor(tx, caller, id))
    })
  }
}

/** The run whose result the stage has. One of an earlier iteration is what the stage had been carried over with. */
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

function changesOf(run: RunState, sent: z.infer<typeof Change>): Partial<RunState> {
  const no = sent.status && refusedStatus(run, sent.status)
  if (no) throw refused(no)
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

/** A claimed run has begun and hasn't ended; a closed one has ended, and nobody waits for its pause. */
function withTimes(before: RunState, run: RunState, now: string): RunState {
  if (run.status === before.status) return run
  if (run.status === 'running') {
    return { ...run, started_at: run.started_at ?? now, finished_at: null, duration_ms: null }
  }
  if (!isClosedRun(run)) return run
  const finished_at = run.finished_at ?? now
  const took = run.started_at ? Math.max(0, Date.parse(finished_at) - Date.parse(run.started_at)) : null
  return { ...run, finished_at, duration_ms: run.duration_ms ?? took, pause_mode: null }
}

/** Only a run that is under way is driven. Whoever is at it learns of a cancel that isn't their own. */
function withoutDriver({ drive }: Caller, before: RunState, run: RunState): RunState {
  if (run.status === 'queued' || run.status === 'running' || run.status === before.status) return run
  const isOwn = drive?.run === run.id
  const number = run.status === 'canceled' && !isOwn ? run.drive + 1 : run.drive
  return { ...run, drive: number, drive_device: null, drive_member: null }
}

/** Pages by the order of creation, so that runs which are added meanwhile disturb nothing. */
async function answerNewestFirst(
  c: Request,
  runs: SelectQueryBuilder<Tables, 'runs', Parameters<typeof readRun>[0]>,
) {
  const limit = queryNumber(c, 'limit', { min: 1, max: 100, default: 50 })
  const before = queryCursor(c)
  const project = c.req.query('projectId')
  const stage = positiveQuery(c, 'stage')
  const iteration = positiveQuery(c, 'iteration')
  const statuses = RUN_STATUSES.filter(status => c.req.queries('status')?.includes(status))
  const rows = await runs
    .$if(before !== null, rows => rows.where('serial', '<', before))
    .$if(!!project, rows => rows.where('project_id', '=', project ?? ''))
    .$if(stage > 0, rows => rows.where('stage_number', '=', stage))
    .$if(iteration > 0, rows => rows.where('iteration', '=', iteration))
    .$if(statuses.length > 0, rows =>
      // Whoever looks for what needs a review means those that wait for a person as well.
      rows.where(run => {
        const waits = run.and([run('status', 'in', WAITING), run('waits_for', 'is not', null)])
        const known = run('status', 'in', statuses)
        return statuses.includes('needs_review') ? run.or([known, waits]) : run.and([known, run.not(waits)])
      }),
    )
    .orderBy('serial', 'desc')
    .limit(limit + 1)
    .execute()
  return answerPage(c, rows, limit, 'serial', row => runRecord(readRun(row)))
}

const positiveQuery = (c: Request, name: string) => queryNumber(c, name, { min: 0, max: 1e9, default: 0 })
