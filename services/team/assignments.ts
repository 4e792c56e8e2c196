// Which AI teammate is on which stage.

import { z } from 'zod'
import type { Assignment } from '../../main/team/records'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Caller } from '../http/caller'
import { notFound } from '../http/refusal'
import { projectFor } from '../pipeline/store'
import { type Db, hold } from '../storage/database'
import { assignmentRecord, assignmentsOf } from './agentic-team'
import { teammateFor } from './teammates'

const Status = z.enum(['queued', 'working', 'waiting_on_human', 'done'])
const New = z.object({
  teammateId: z.string(),
  projectId: z.string(),
  stageNumber: z.int(),
  title: z.string().trim().max(500).nullish(),
  status: Status.default('queued'),
})
const Change = z.object({
  status: Status.optional(),
  runId: z.string().max(80).nullish(),
  waitingReason: z.string().max(1000).nullish(),
})

export function assignmentRoutes(app: App, house: House): void {
  const { db } = house

  app.post('/agentic-team/assignments', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const sent = await readBody(c, New)
    const teammate = await teammateFor(db, caller, sent.teammateId)
    const project = await projectFor(db, caller, sent.projectId)
    const stage = project.stages.find(each => each.number === sent.stageNumber)
    if (!stage) throw notFound('stage')
    const id = await db.transaction().execute(async tx => {
      // Applications that look after the pipeline at the same time ask for the same work: it is given once.
      await hold(tx, 'teammates', teammate.id)
      const open = await tx
        .selectFrom('assignments')
        .select('id')
        .where('teammate_id', '=', teammate.id)
        .where('project_id', '=', project.id)
        .where('stage_number', '=', stage.number)
        .where('status', '<>', 'done')
        .executeTakeFirst()
      if (open) return open.id
      const created = await tx
        .insertInto('assignments')
        .values({
          id: newId('job'),
          teammate_id: teammate.id,
          project_id: project.id,
          stage_number: stage.number,
          title: sent.title || `${stage.name} on ${project.name}`,
          status: sent.status,
          waiting_reason: null,
          run_id: null,
          last_nudged_at: null,
          member_id: caller.memberId,
          assigned_at: house.now().toISOString(),
          done_at: sent.status === 'done' ? house.now().toISOString() : null,
        })
        .returning('id')
        .executeTakeFirstOrThrow()
      return created.id
    })
    return answer(c, await assignmentFor(db, caller, id), 201)
  })

  app.patch('/agentic-team/assignments/:id', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const { id } = await assignmentFor(db, caller, c.req.param('id'))
    const { status, runId, waitingReason } = await readBody(c, Change)
    await db
      .updateTable('assignments')
      .set({
        id,
        run_id: runId,
        waiting_reason: waitingReason,
        // A reason ends with the wait.
        ...(status && status !== 'waiting_on_human' && { waiting_reason: null }),
        ...(status && { status, done_at: status === 'done' ? house.now().toISOString() : null }),
      })
      .where('id', '=', id)
      .execute()
    return answer(c, await assignmentFor(db, caller, id))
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

async function assignmentFor(db: Db, caller: Caller, id: string): Promise<Assignment> {
  const row = await assignmentsOf(db, caller.workspaceId).where('assignments.id', '=', id).executeTakeFirst()
  if (!row) throw notFound('assignment')
  return assignmentRecord(row)
}
