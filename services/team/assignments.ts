// Which AI teammate is on which stage.

import { z } from 'zod'
import { LONGEST } from '../../common/limits'
import { waitsForInWords } from '../../common/older-words'
import { GONE_MS } from '../../common/runs'
import { WAITS_FOR } from '../../common/waits-for'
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
const New = z.object({
  teammateId: z.string(),
  projectId: z.string(),
  stageNumber: Whole,
  title: z.string().trim().max(LONGEST.assignment).nullish(),
  status: Status.default('queued'),
  trigger: z.enum(['user', 'auto']).default('user'),
  afterRunId: z.string().nullish(),
})
const Change = z.object({
  status: Status.optional(),
  runId: z.string().max(80).nullish(),
  waitingReason: z.string().max(1000).nullish(),
  waitsFor: z.enum(WAITS_FOR).nullish().catch(undefined),
})

export function assignmentRoutes(app: App, house: House): void {
  const { db } = house

  app.post('/agentic-team/assignments', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const sent = await readBody(c, New)
    const teammate = await teammateFor(db, caller, sent.teammateId)
    const id = await db.transaction().execute(async tx => {
      // Applications that look after the pipeline at the same time ask for the same work: it is given once.
      await lockRow(tx, 'teammates', teammate.id)
      await lockRow(tx, 'projects', sent.projectId)
      const project = await projectFor(tx, caller, sent.projectId)
      const stage = project.stages.find(each => each.number === sent.stageNumber)
      if (!stage) throw notFound('stage')
      const open = await tx
        .selectFrom('assignments')
        .select(['id', 'status'])
        .where('teammate_id', '=', teammate.id)
        .where('project_id', '=', project.id)
        .where('stage_number', '=', stage.number)
        .where('status', '<>', 'done')
        .executeTakeFirst()
      const isAsked = sent.trigger === 'user'
      if (isAsked && stage.status === 'done') {
        throw new Refusal('conflict', `${stage.name} is done: there is nothing to begin.`)
      }
      // Given again, work goes on with whoever gives it, unless its computer is still there. By then it mostly waits for just that.
      const isLeft = isAsked && (await leaveToOthers(tx, house, project, stage))
      if (open && (!isAsked || (open.status === 'working' && !isLeft))) return open.id
      // A computer that has slept meanwhile knows the stage as it was.
      if (!isAsked && (stage.status === 'done' || stage.last_run_id !== (sent.afterRunId ?? null))) {
        throw new Refusal('conflict', `${stage.name} has gone on meanwhile.`)
      }
      const now = house.now().toISOString()
      const given = {
        status: sent.status,
        waiting_reason: null,
        waits_for: null,
        waiting_since: null,
        run_id: null,
        last_nudged_at: null,
        member_id: caller.memberId,
        assigned_at: now,
        after_run_id: stage.last_run_id,
        done_at: sent.status === 'done' ? now : null,
      }
      if (open) {
        await tx.updateTable('assignments').set(given).where('id', '=', open.id).execute()
        return open.id
      }
      const created = await tx
        .insertInto('assignments')
        .values({
          id: newId('job'),
          teammate_id: teammate.id,
          project_id: project.id,
          stage_number: stage.number,
          title: sent.title || `${stage.name} on ${project.name}`,
          ...given,
        })
        .returning('id')
        .executeTakeFirstOrThrow()
      return created.id
    })
    return answer(c, await assignmentFor(db, caller, id), 201)
  })

  app.patch('/agentic-team/assignments/:id', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const before = await assignmentFor(db, caller, c.req.param('id'))
    const change = await readBody(c, Change)
    const { status = before.status, runId = before.runId, waitingReason = before.waitingReason } = change
    const now = house.now().toISOString()
    const isWaiting = status === 'waiting_on_human'
    const keptReason = change.waitingReason === undefined && before.waitsFor
    const waitsFor = change.waitsFor ?? (keptReason || waitsForInWords(waitingReason))
    const isSame = isWaiting && runId === before.runId && waitingReason === before.waitingReason
    await db.transaction().execute(async tx => {
      await tx
        .updateTable('assignments')
        .set({
          status: change.status,
          run_id: change.runId,
          // A reason ends with the wait.
          waiting_reason: isWaiting ? waitingReason : null,
          waits_for: isWaiting ? waitsFor : null,
          waiting_since: isWaiting ? (isSame && before.waitingSince) || now : null,
          ...(change.status && { done_at: status === 'done' ? now : null }),
        })
        .where('id', '=', before.id)
        .execute()
      if (change.runId) await makeTheirs(tx, before, change.runId)
    })
    return answer(c, await assignmentFor(db, caller, before.id))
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

/** False: somebody is at it. Whoever was learns with their next request that they have lost the run. */
async function leaveToOthers(
  tx: Tx,
  house: House,
  project: ProjectState,
  { last_run_id }: Pick<ProjectState['stages'][number], 'last_run_id'>,
): Promise<boolean> {
  const run = last_run_id
    ? await tx
        .selectFrom('runs')
        .select(['id', 'drive_device', quietMs(tx)])
        .where('id', '=', last_run_id)
        .executeTakeFirst()
    : null
  if (!run?.drive_device || (run.quiet_ms ?? 0) <= GONE_MS) return false
  await tx.updateTable('runs').set(takenFromDriver).where('id', '=', run.id).execute()
  await saveProject(tx, house, project, project)
  return true
}

/** What the pipeline itself has queued behind an approval is the work of whoever is on the stage. What a person began is theirs. */
async function makeTheirs(tx: Tx, { teammateId, projectId }: Assignment, runId: string): Promise<void> {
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
