// Applications report here what the work takes: agents' turns, people's help, how long somebody looks at a stage, and
// what a plan expects of each stage. The metrics are computed from it.

import { z } from 'zod'
import type { House } from '../../house'
import { answer } from '../../http/answers'
import { Amount, readBody, Time, Whole } from '../../http/body'
import { type App, allowed } from '../../http/caller'
import { notFound } from '../../http/refusal'
import { projectFor, runFor } from '../../pipeline/store'

const Turn = z.object({
  agent: z.string().min(1).max(80),
  model: z.string().max(200).nullish(),
  taskId: z.string().max(200).nullish(),
  finishedAt: Time,
  durationMs: Amount,
  status: z.enum(['succeeded', 'failed', 'canceled']),
  error: z.string().nullish(),
  inputTokens: Amount.nullish(),
  outputTokens: Amount.nullish(),
  costUsd: z.number().min(0).nullish(),
})
const Intervention = z.object({
  stageNumber: Whole.min(1),
  runId: z.string().nullish(),
  kind: z.enum(['retry', 'override', 'answer', 'change_request', 'message']),
  note: z.string().max(200).nullish(),
  at: Time,
})
const Estimates = z.object({
  /** The stage whose document has the estimates. */
  source: z.object({ stageNumber: Whole.min(1) }),
  stages: z.array(z.object({ stageNumber: Whole.min(1), hours: z.number().min(0) })),
})
/**
 * The limit of one day holds for a single report, not for the sum that the route builds from them.
 * It is checked before rounding: 86400.4 is refused, and 0.4 is accepted and counts as 0.
 */
const Activity = z.object({
  activeSeconds: z
    .number()
    .min(0)
    .max(24 * 3600)
    .transform(Math.round),
})

/**
 * Registers four routes that share one order: find the run or project for the caller, then read
 * the body, then write. Turns and interventions add a row per report, while estimates and activity
 * keep one row and update it on conflict. Project ids and iterations come from the stored records
 * and not from the body, so a client can't file a report under another iteration.
 */
export function usageRoutes(app: App, house: House): void {
  const { db } = house
  /** A computer whose clock is ahead would report times that no period of the metrics has reached yet. */
  const notInFuture = (time: string) => {
    // The two times are compared as texts, which works only while both are ISO texts in UTC of the
    // same form. At 10:00, a report for 10:05 is stored as 10:00, and one for 09:58 stays as it
    // is.
    const now = house.now().toISOString()
    return time > now ? now : time
  }

  app.post('/runs/:id/agent-turns', allowed('canApproveDocuments'), async c => {
    const run = await runFor(db, c.get('caller'), c.req.param('id'))
    const turn = await readBody(c, Turn)
    // The stage comes from the run, so the body has no field for it. Input and output tokens are
    // stored as one sum, 1200 and 300 as 1500, and a missing count adds 0. A missing cost stays
    // null instead, so that unknown can be told from free.
    await db
      .insertInto('agent_turns')
      .values({
        run_id: run.id,
        project_id: run.project_id,
        stage_number: run.stage_number,
        agent: turn.agent,
        model: turn.model ?? null,
        task_id: turn.taskId ?? null,
        finished_at: notInFuture(turn.finishedAt),
        duration_ms: turn.durationMs,
        status: turn.status,
        error: turn.error ?? null,
        tokens: (turn.inputTokens ?? 0) + (turn.outputTokens ?? 0),
        cost_usd: turn.costUsd ?? null,
      })
      .execute()
    return c.body(null, 204)
  })

  app.post('/projects/:id/interventions', allowed('canApproveDocuments'), async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    const { stageNumber, runId, kind, note, at } = await readBody(c, Intervention)
    await db
      .insertInto('interventions')
      .values({
        project_id: project.id,
        stage_number: stageNumber,
        run_id: runId ?? null,
        kind,
        note: note ?? null,
        at: notInFuture(at),
      })
      .execute()
    return c.body(null, 204)
  })

  app.put('/projects/:id/estimates', allowed('canApproveDocuments'), async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    const { source, stages } = await readBody(c, Estimates)
    const { iteration } = project
    // Insert and update share these columns, so a new one added here reaches both. A later report
    // replaces the whole list of stages: one that leaves out stage 4 removes its hours.
    const expected = { source_stage: source.stageNumber, stages: JSON.stringify(stages), iteration }
    await db
      .insertInto('estimates')
      .values({ project_id: project.id, ...expected })
      .onConflict(conflict => conflict.column('project_id').doUpdateSet(expected))
      .execute()
    return answer(c, { source, stages })
  })

  // Reviewers may report this, too: whoever looks at a stage takes part in the work on it.
  app.post('/projects/:id/stages/:number/activity', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    // The number is compared as text with the project's own stages, so "3" finds stage 3, while
    // "03" and "3.0" find none and end in the refusal below.
    const stage = project.stages.find(({ number }) => String(number) === c.req.param('number'))
    if (!stage) throw notFound('stage')
    const { activeSeconds } = await readBody(c, Activity)
    const { iteration } = project
    // The database does the adding, so two reports at the same moment both count. With 120 seconds
    // stored for iteration 2, a report of 30 gives 150 in iteration 2 and 30 in iteration 3. The
    // condition sees the iteration stored before the update, although the same statement
    // overwrites it.
    await db
      .insertInto('stage_activity')
      .values({
        project_id: project.id,
        stage_number: stage.number,
        active_seconds: activeSeconds,
        iteration,
      })
      .onConflict(conflict =>
        conflict.columns(['project_id', 'stage_number']).doUpdateSet(row => ({
          // The time adds up within an iteration, and begins at zero with the next.
          active_seconds: row
            .case()
            .when('stage_activity.iteration', '=', iteration)
            .then(row('stage_activity.active_seconds', '+', activeSeconds))
            .else(activeSeconds)
            .end(),
          iteration,
        })),
      )
      .execute()
    return c.body(null, 204)
  })
}
