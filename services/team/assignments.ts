// Gives AI teammates stages to work on, and keeps how far they are.

import { z } from 'zod'
import { LONGEST } from '../../common/limits'
import { GONE_MS } from '../../common/runs'
import { WAITS_FOR, type WaitsFor } from '../../common/waits-for'
import type { Assignment } from '../../main/team/records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody, Whole } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { notFound, Refusal } from '../http/refusal'
import { takenFromDriver } from '../pipeline/drives'
import type { ProjectState } from '../pipeline/rules/project-state'
import { projectFor, quietMs, saveProject } from '../pipeline/store'
import { lockRow } from '../storage/database'
import type { Db, Tx } from '../storage/records'
import { assignmentRecord, assignmentsOf } from './agentic-team'
import { teammateFor } from './teammates'

const Status = z.enum(['queued', 'working', 'waiting_on_human', 'done'])
const NewAssignment = z.object({
  teammateId: z.string(),
  projectId: z.string(),
  stageNumber: Whole,
  title: z.string().trim().max(LONGEST.assignment).nullish(),
  status: Status.default('queued'),
  trigger: z.enum(['user', 'auto']).default('user'),
  afterRunId: z.string().nullish(),
})
const AssignmentChange = z.object({
  status: Status.optional(),
  runId: z.string().max(80).nullish(),
  waitingReason: z.string().max(1000).nullish(),
  waitsFor: z.enum(WAITS_FOR).nullish().catch(undefined),
})
type NewAssignment = z.infer<typeof NewAssignment>
type AssignmentChange = z.infer<typeof AssignmentChange>

export function assignmentRoutes(app: App, house: House): void {
  const { db } = house

  app.post('/agentic-team/assignments', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const id = await giveAssignment(house, caller, await readBody(c, NewAssignment))
    return answer(c, await assignmentFor(db, caller, id), 201)
  })

  app.patch('/agentic-team/assignments/:id', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const assignment = await assignmentFor(db, caller, c.req.param('id'))
    const change = await readBody(c, AssignmentChange)
    const now = house.now().toISOString()
    await db.transaction().execute(async tx => {
      await tx
        .updateTable('assignments')
        .set({
          status: change.status,
          run_id: change.runId,
          ...waitAfter(change, assignment, now),
          ...(change.status && { done_at: change.status === 'done' ? now : null }),
        })
        .where('id', '=', assignment.id)
        .execute()
      if (change.runId) await giveRunToTeammate(tx, assignment, change.runId)
    })
    return answer(c, await assignmentFor(db, caller, assignment.id))
  })

  app.post('/agentic-team/assignments/:id/nudge', allowed('canComment'), async c => {
    const caller = c.get('caller')
    const { id } = await assignmentFor(db, caller, c.req.param('id'))
    await db
      .updateTable('assignments')
      .set({ last_nudged_at: house.now().toISOString() })
      .where('id', '=', id)
      .execute()
    return answer(c, await assignmentFor(db, caller, id))
  })
}

/** Gives a teammate the work on a stage, unless it has it already. Answers the assignment's id. */
async function giveAssignment(house: House, caller: Caller, wanted: NewAssignment): Promise<string> {
  const teammate = await teammateFor(house.db, caller, wanted.teammateId)
  return house.db.transaction().execute(async tx => {
    // Several applications may look after the pipeline, and ask for the same work at the same time: it is given once.
    await lockRow(tx, 'teammates', teammate.id)
    await lockRow(tx, 'projects', wanted.projectId)
    const project = await projectFor(tx, caller, wanted.projectId)
    const stage = project.stages.find(({ number }) => number === wanted.stageNumber)
    if (!stage) throw notFound('stage')
    const openAssignment = await tx
      .selectFrom('assignments')
      .select(['id', 'status'])
      .where('teammate_id', '=', teammate.id)
      .where('project_id', '=', project.id)
      .where('stage_number', '=', stage.number)
      .where('status', '<>', 'done')
      .executeTakeFirst()

    if (wanted.trigger === 'user') {
      if (stage.status === 'done') {
        throw new Refusal('conflict', `${stage.name} is done: there is nothing to begin.`)
      }
      // When a person gives open work again, it begins anew on their
      // computer, unless another one is still working on it.
      const isAbandoned = await freeAbandonedRun(tx, house, project, stage)
      if (openAssignment?.status === 'working' && !isAbandoned) return openAssignment.id
    } else {
      if (openAssignment) return openAssignment.id
      // The application asks by itself. When its computer has slept meanwhile, what it knows of the stage is outdated.
      if (stage.status === 'done' || stage.last_run_id !== (wanted.afterRunId ?? null)) {
        throw new Refusal('conflict', `${stage.name} has gone on meanwhile.`)
      }
    }

    const now = house.now().toISOString()
    const assignment = {
      status: wanted.status,
      waiting_reason: null,
      waits_for: null,
      waiting_since: null,
      run_id: null,
      last_nudged_at: null,
      member_id: caller.memberId,
      assigned_at: now,
      after_run_id: stage.last_run_id,
      done_at: wanted.status === 'done' ? now : null,
    }
    if (openAssignment) {
      await tx.updateTable('assignments').set(assignment).where('id', '=', openAssignment.id).execute()
      return openAssignment.id
    }
    const created = await tx
      .insertInto('assignments')
      .values({
        id: newId('job'),
        teammate_id: teammate.id,
        project_id: project.id,
        stage_number: stage.number,
        title: wanted.title || `${stage.name} on ${project.name}`,
        ...assignment,
      })
      .returning('id')
      .executeTakeFirstOrThrow()
    return created.id
  })
}

/**
 * The columns that say for what and since when an assignment waits. They are empty once it doesn't wait for a person.
 */
function waitAfter(change: AssignmentChange, assignment: Assignment, now: string) {
  const { status = assignment.status, runId = assignment.runId } = change
  const { waitingReason = assignment.waitingReason } = change
  if (status !== 'waiting_on_human') return { waiting_reason: null, waits_for: null, waiting_since: null }

  const isSameWait = runId === assignment.runId && waitingReason === assignment.waitingReason
  return {
    waiting_reason: waitingReason,
    waits_for: waitsForAfter(change, assignment),
    waiting_since: (isSameWait && assignment.waitingSince) || now,
  }
}

/** A new reason that doesn't say what it is about is in somebody's own words, and waits for a person. */
function waitsForAfter(change: AssignmentChange, assignment: Assignment): WaitsFor {
  const before = change.waitingReason === undefined ? assignment.waitsFor : null
  return change.waitsFor ?? before ?? 'person'
}

/**
 * Takes the stage's newest run away from a computer that hasn't been heard of for long. When that comes back, it
 * learns so with its next request. Answers false when there was nothing to take away.
 */
async function freeAbandonedRun(
  tx: Tx,
  house: House,
  project: ProjectState,
  { last_run_id }: Pick<ProjectState['stages'][number], 'last_run_id'>,
): Promise<boolean> {
  if (!last_run_id) return false
  const run = await tx
    .selectFrom('runs')
    .select(['id', 'drive_device', quietMs(tx)])
    .where('id', '=', last_run_id)
    .executeTakeFirst()
  if (!run?.drive_device || (run.quiet_ms ?? 0) <= GONE_MS) return false

  await tx.updateTable('runs').set(takenFromDriver).where('id', '=', run.id).execute()
  // Only the run has changed, but everybody has to load the project again to see it.
  await saveProject(tx, house, project, project)
  return true
}

/**
 * Names the teammate on its run, when the pipeline has begun that by itself. A run that a person began stays theirs.
 */
async function giveRunToTeammate(
  tx: Tx,
  { teammateId, projectId }: Assignment,
  runId: string,
): Promise<void> {
  await tx
    .updateTable('runs')
    .set({ teammate_id: teammateId })
    .where('id', '=', runId)
    .where('project_id', '=', projectId)
    .where('trigger', '=', 'auto')
    .where('teammate_id', 'is', null)
    .execute()
}

async function assignmentFor(db: Db, caller: Caller, id: string): Promise<Assignment> {
  const row = await assignmentsOf(db, caller.workspaceId).where('assignments.id', '=', id).executeTakeFirst()
  if (!row) throw notFound('assignment')
  return assignmentRecord(row)
}
