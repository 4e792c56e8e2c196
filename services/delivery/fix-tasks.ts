// Findings become work: one task each, in the phase of fixes that stands behind the phases of the build plan.

import type { Selectable } from 'kysely'
import type { PhaseTask } from '../../main/session/records'
import { newId } from '../house'
import { NO_EFFECT } from '../pipeline/phase-features'
import type { PipelineTables } from '../pipeline/tables'
import type { Db, Tx } from '../storage/records'

/**
 * Answers a task for each finding, in the order of the findings. One whose task is still to be done, or was done only
 * halfway, keeps that task. The others get a new one.
 */
export async function fixTasksFor(tx: Tx, projectId: string, findings: { id: string; title: string }[]) {
  const tasks = []
  for (const finding of findings) {
    const openTask = await tx
      .selectFrom('tasks')
      .selectAll()
      .where('finding_id', '=', finding.id)
      .where('status', 'not in', ['done', 'canceled'])
      .executeTakeFirst()
    tasks.push(openTask ?? (await createTask(tx, await phaseOfFixes(tx, projectId), finding)))
  }
  return tasks
}

/**
 * The name of a finding's task. People see by it that the task is a fix, and `skippedFixes`
 * finds the task of a finding by it.
 */
const fixName = ({ title }: { title: string }) => `Fix: ${title}`

/**
 * Answers a function that tells whether somebody has given up the fix of a finding in this iteration. It goes by
 * titles: when a later run finds the same again, it has another id.
 */
export async function skippedFixes(db: Db, runId: string): Promise<(finding: { title: string }) => boolean> {
  const skipped = await db
    .selectFrom('tasks')
    .innerJoin('phases', 'phases.id', 'tasks.phase_id')
    .innerJoin('runs', join =>
      join
        .onRef('runs.project_id', '=', 'phases.project_id')
        .onRef('runs.iteration', '=', 'phases.iteration'),
    )
    .select('tasks.name')
    .where('runs.id', '=', runId)
    .where('tasks.origin', '=', 'fix_finding')
    .where('tasks.status', '=', 'canceled')
    .execute()
  const names = new Set(skipped.map(({ name }) => name))
  return finding => names.has(fixName(finding))
}

const createTask = (
  tx: Tx,
  phase: { id: string; project_id: string },
  finding: { id: string; title: string },
) =>
  tx
    .insertInto('tasks')
    .values({
      id: newId('task'),
      project_id: phase.project_id,
      phase_id: phase.id,
      external_id: null,
      name: fixName(finding),
      status: 'pending',
      steps: '[]',
      files_changed: '[]',
      pull_request: null,
      origin: 'fix_finding',
      finding_id: finding.id,
      commit_sha: null,
      reason: null,
    })
    .returningAll()
    .executeTakeFirstOrThrow()

/** The phase of the running iteration that holds its fixes. It is added behind the others when there is none yet. */
async function phaseOfFixes(tx: Tx, projectId: string) {
  const { iteration } = await tx
    .selectFrom('projects')
    .select('iteration')
    .where('id', '=', projectId)
    .executeTakeFirstOrThrow()
  const phases = await tx
    .selectFrom('phases')
    .selectAll()
    .where('project_id', '=', projectId)
    .where('iteration', '=', iteration)
    .execute()
  const existing = phases.find(phase => phase.kind === 'fixes')
  if (existing) return existing

  return tx
    .insertInto('phases')
    .values({
      id: newId('phase'),
      project_id: projectId,
      iteration,
      number: Math.max(0, ...phases.map(phase => phase.number)) + 1,
      name: 'Fixes',
      kind: 'fixes',
      status: 'pending',
      features: '[]',
      effect: NO_EFFECT,
      weeks: null,
      exit_criteria: '[]',
      risks: '[]',
    })
    .returningAll()
    .executeTakeFirstOrThrow()
}

export const taskRecord = (row: Selectable<PipelineTables['tasks']>): PhaseTask => ({
  id: row.id,
  externalId: row.external_id,
  name: row.name,
  status: row.status,
  steps: JSON.parse(row.steps),
  filesChanged: JSON.parse(row.files_changed),
  pullRequest: row.pull_request === null ? null : JSON.parse(row.pull_request),
  origin: row.origin,
  findingId: row.finding_id,
  commitSha: row.commit_sha,
  reason: row.reason,
})
