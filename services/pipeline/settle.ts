// Carries out what the rules decided, in the transaction of the request that asked: when it is answered,
// everything that follows has happened.

import type { ReturnOrigin, Run, RunError } from '../../main/session/records'
import { createWaitingTestDeployment } from '../delivery/deployment-records'
import { evidenceOf } from '../delivery/evidence'
import { fixTasksFor } from '../delivery/fix-tasks'
import { type House, newId } from '../house'
import type { Tx } from '../storage/records'
import { approveVersions } from './artifact-store'
import { drivenBy, NOBODY_DRIVES, noteSignOfLife, takenFromDriver } from './drives'
import { finishBuild, withFeatures } from './feature-lists'
import { featureInputs, shipIteration } from './iteration-store'
import { readRun, runRow } from './rows'
import { mendable } from './rules/gates'
import { type Outcome, type ProjectState, type RunState, stageOf, type Todo } from './rules/project-state'
import { withQueuedRun } from './rules/starting'
import { saveProject } from './store'

/** Does what an outcome asks for, and stores its project. `oldProject` is the project as it was loaded. */
export async function settle(
  tx: Tx,
  house: House,
  oldProject: ProjectState,
  { project, todo }: Outcome,
): Promise<ProjectState> {
  let current = project
  for (const task of todo) current = await carryOut(tx, house, current, task)
  return saveProject(tx, house, oldProject, current)
}

async function carryOut(tx: Tx, house: House, project: ProjectState, todo: Todo): Promise<ProjectState> {
  const now = house.now().toISOString()
  switch (todo.do) {
    case 'queue run': {
      const start = { trigger: 'auto', attempt: todo.attempt, returnFrom: todo.returned } as const
      return (await queueRun(tx, house, project, todo.stage, start)).project
    }
    case 'accept run': {
      const row = await tx
        .updateTable('runs')
        .set(run => ({ status: 'done', finished_at: run.fn.coalesce('finished_at', run.val(now)) }))
        .where('id', '=', todo.run)
        .returningAll()
        .executeTakeFirstOrThrow()
      await approveVersions(tx, project.id, readRun(row).outputs, now)
      return project
    }
    case 'cancel runs':
      if (todo.stages.length) await cancelRuns(tx, project.id, todo.stages, now)
      return project
    case 'send run back': {
      const error: Run['error'] = { code: 'returned', message: `Returned to ${todo.to}.` }
      await tx
        .updateTable('runs')
        .set({ status: 'failed', error: JSON.stringify(error), finished_at: now, pause_mode: null })
        .where('id', '=', todo.run)
        .where('status', '=', 'needs_review')
        .execute()
      return project
    }
    case 'create fix tasks': {
      const { findings } = await evidenceOf(tx, todo.run)
      await fixTasksFor(tx, project.id, mendable(findings))
      return project
    }
    case 'offer test deployment':
      await createWaitingTestDeployment(tx, house, project.id, stageOf(project, todo.stage)?.tools ?? [])
      return project
    case 'finish build':
      await finishBuild(tx, project)
      return project
    case 'ship iteration':
      await shipIteration(tx, project, now)
      return project
  }
}

/**
 * The error of runs that ended because their stage started over. Without it, they would
 * look as if somebody had stopped them.
 */
const REPLACED_ERROR = JSON.stringify({
  code: 'replaced',
  message: 'The pipeline went on without this run.',
} satisfies RunError)

/** Cancels the runs of some stages that have one of the statuses. */
async function cancelRuns(
  tx: Tx,
  projectId: string,
  stages: number[],
  finishedAt: string,
  statuses: RunState['status'][] = ['queued', 'running', 'needs_review'],
): Promise<void> {
  await tx
    .updateTable('runs')
    .set(run => ({
      status: 'canceled',
      finished_at: finishedAt,
      pause_mode: null,
      error: REPLACED_ERROR,
      ...takenFromDriver(run),
    }))
    .where('project_id', '=', projectId)
    .where('stage_number', 'in', stages)
    .where('status', 'in', statuses)
    .execute()
}

interface RunStart {
  trigger: Run['trigger']
  triggeredBy?: string | undefined
  teammateId?: string | null | undefined
  /** The computer that works on the run from its start. */
  device?: string | null | undefined
  params?: Record<string, unknown> | undefined
  attempt?: number | undefined
  returnFrom?: ReturnOrigin | undefined
}

/**
 * Adds a run to a stage. The project that it answers still has to be saved. An earlier run of the stage that is under
 * way is canceled: whoever works on it has started a second one.
 */
export async function queueRun(
  tx: Tx,
  house: House,
  project: ProjectState,
  number: number,
  start: RunStart,
): Promise<{ project: ProjectState; run: RunState }> {
  const stage = stageOf(project, number)
  if (!stage) throw new Error(`Project ${project.id} has no stage ${number}.`)
  const now = house.now().toISOString()
  await cancelRuns(tx, project.id, [number], now, ['queued', 'running'])

  const { lastNumber } = await tx
    .selectFrom('runs')
    .select(row => row.fn.max('number').as('lastNumber'))
    .where('project_id', '=', project.id)
    .where('stage_number', '=', number)
    .executeTakeFirstOrThrow()
  // The database itself numbers the rows (`serial`).
  const { serial: _, ...row } = runRow({
    id: newId('run'),
    serial: 0,
    workspace_id: project.workspace_id,
    project_id: project.id,
    stage_number: number,
    number: (lastNumber ?? 0) + 1,
    iteration: project.iteration,
    status: 'queued',
    trigger: start.trigger,
    triggered_by: start.triggeredBy ?? null,
    teammate_id: start.teammateId ?? null,
    attempt: start.attempt ?? 1,
    inputs: await withFeatures(tx, project, number, {
      params: { ...start.params, ...(start.returnFrom && { returnFrom: start.returnFrom }) },
      ...(project.kind === 'loop' && stage.kind === 'features' && (await featureInputs(tx, project))),
    }),
    created_at: now,
    started_at: null,
    finished_at: null,
    duration_ms: null,
    pause_mode: null,
    error: null,
    cost: null,
    outputs: [],
    hold_reasons: [],
    log_lines: 0,
    quiet_ms: null,
    ...NOBODY_DRIVES,
    // 0: nobody has worked on this run before.
    ...(start.device && start.triggeredBy && drivenBy(0, start.device, start.triggeredBy)),
  })
  const insertedRow = await tx.insertInto('runs').values(row).returningAll().executeTakeFirstOrThrow()
  const run = readRun(insertedRow)
  if (run.drive_device) await noteSignOfLife(tx, run.id)
  return { project: withQueuedRun(project, stage, run), run }
}
