// The build plan: phases of work on the code, each with its tasks. A phase for what later stages found stands behind it.

import { z } from 'zod'
import type { Phase } from '../../main/session/records'
import { taskRecord } from '../delivery/fix-tasks'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Caller, type Request } from '../http/caller'
import { notFound } from '../http/refusal'
import type { Db, Tx } from '../storage/records'
import type { Row } from './rows'
import { changeStages, type ProjectState } from './rules/project-state'
import { asDriver, inProject, projectFor, saveProject } from './store'

const Texts = z.array(z.string())
const PhaseFields = z.object({
  number: z.int().min(1).max(10_000),
  name: z.string(),
  weeks: z.number().nullish(),
  features: Texts.default([]),
  exitCriteria: Texts.default([]),
  risks: Texts.default([]),
})
const Plan = z.object({ phases: z.array(PhaseFields) })
const PhaseChange = z.object({
  status: z.enum(['pending', 'in_progress', 'merged']).optional(),
  name: z.string().optional(),
  weeks: z.number().nullish(),
  features: Texts.optional(),
  exitCriteria: Texts.optional(),
  risks: Texts.optional(),
})
const TaskStatus = z.enum(['pending', 'in_progress', 'blocked', 'failed', 'done', 'canceled'])
const NewTask = z.object({
  externalId: z.string().nullish(),
  name: z.string().min(1),
  status: TaskStatus.default('pending'),
})
const TaskChange = z.object({
  status: TaskStatus.optional(),
  steps: z.array(z.object({ key: z.string(), label: z.string(), status: z.string() })).optional(),
  filesChanged: Texts.optional(),
  pullRequest: z.object({ number: z.int(), url: z.string(), state: z.string() }).nullish(),
  commitSha: z.string().nullish(),
  reason: z.string().nullish(),
})

export function phaseRoutes(app: App, house: House): void {
  const { db } = house

  app.get('/projects/:id/phases', async c => {
    const project = await projectFor(db, c.get('caller'), c.req.param('id'))
    return answer(c, await phasesOf(db, project, c.req.query('earlier') ? '<' : '='))
  })

  app.post('/projects/:id/phases', allowed('canApproveDocuments'), async c => {
    const { phases } = await readBody(c, Plan)
    return changePlan(c, (tx, project) => addPhases(tx, project, phases))
  })

  // What is built or being built stays, whatever the new plan says of it.
  app.put('/projects/:id/phases', allowed('canApproveDocuments'), async c => {
    const { phases } = await readBody(c, Plan)
    return changePlan(c, async (tx, project) => {
      const before = await buildPhases(tx, project).execute()
      const withTasks = await tx
        .selectFrom('tasks')
        .select('phase_id')
        .distinct()
        .where('project_id', '=', project.id)
        .execute()
      const hasTasks = ({ id }: { id: string }) => withTasks.some(task => task.phase_id === id)
      // One that has no tasks yet can still become another, or be dropped.
      const isPlanned = ({ number }: { number: number }) => phases.some(phase => phase.number === number)
      const kept = before.filter(
        old => old.status === 'merged' || hasTasks(old) || (old.status === 'in_progress' && isPlanned(old)),
      )
      const replaced = before.filter(old => !kept.includes(old)).map(({ id }) => id)
      if (replaced.length) await tx.deleteFrom('phases').where('id', 'in', replaced).execute()
      let last = Math.max(0, ...[...kept, ...phases].map(({ number }) => number))
      const added: PlannedPhase[] = []
      for (const phase of phases) {
        const old = kept.find(({ number }) => number === phase.number)
        const isSame = old && isSamePhase(old, phase)
        if (!old) {
          added.push(phase)
        }
        // Another one, in the place of one that stays.
        else if (!isSame && (old.status === 'merged' || hasTasks(old))) {
          added.push({ ...phase, number: ++last })
        }
        // What is merged was built by the old plan.
        else if (old.status !== 'merged') {
          // The phase's name stays: that of its branch is made from it.
          const change = { ...plannedFields(phase), ...(!isSame && { name: phase.name }) }
          await tx.updateTable('phases').set(change).where('id', '=', old.id).execute()
        }
      }
      return [...kept.map(({ id }) => id), ...(await addPhases(tx, project, added))]
    })
  })

  app.patch('/phases/:id', allowed('canApproveDocuments'), async c => {
    const { exitCriteria, features, risks, ...change } = await readBody(c, PhaseChange)
    return changePhase(c, c.req.param('id'), {
      ...change,
      ...(features && { features: JSON.stringify(features) }),
      ...(exitCriteria && { exit_criteria: JSON.stringify(exitCriteria) }),
      ...(risks && { risks: JSON.stringify(risks) }),
    })
  })

  // The merge has happened by now, so this must succeed however often it is said and however far the tasks' own
  // reports lag behind.
  app.post('/projects/:id/phases/:phase/approve', allowed('canApproveDocuments'), async c => {
    await projectFor(db, c.get('caller'), c.req.param('id'))
    return changePhase(c, c.req.param('phase'), { status: 'merged' })
  })

  app.post('/phases/:id/tasks', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const phase = await phaseFor(db, caller, c.req.param('id'))
    const { externalId, name, status } = await readBody(c, NewTask)
    const row = await asDriver(house, caller, async tx => {
      // A computer that takes over a run plans the same tasks once more.
      const known = tx
        .selectFrom('tasks')
        .selectAll()
        .where('phase_id', '=', phase.id)
        .where('external_id', '=', externalId ?? null)
      return (
        (await known.executeTakeFirst()) ??
        tx
          .insertInto('tasks')
          .values({
            id: newId('task'),
            project_id: phase.project_id,
            phase_id: phase.id,
            external_id: externalId ?? null,
            name,
            status,
            steps: '[]',
            files_changed: '[]',
            pull_request: null,
            origin: 'plan',
            finding_id: null,
            commit_sha: null,
            reason: null,
          })
          .returningAll()
          .executeTakeFirstOrThrow()
      )
    })
    return answer(c, taskRecord(row), 201)
  })

  app.patch('/tasks/:id', allowed('canApproveDocuments'), async c => {
    const id = c.req.param('id')
    const sent = await readBody(c, TaskChange)
    const task = await db.selectFrom('tasks').select('phase_id').where('id', '=', id).executeTakeFirst()
    if (!task) throw notFound('task')
    const caller = c.get('caller')
    await phaseFor(db, caller, task.phase_id)
    const row = await asDriver(house, caller, tx =>
      tx
        .updateTable('tasks')
        .set({
          id,
          ...(sent.status && { status: sent.status }),
          ...(sent.steps && { steps: JSON.stringify(sent.steps) }),
          ...(sent.filesChanged && { files_changed: JSON.stringify(sent.filesChanged) }),
          ...(sent.pullRequest !== undefined && {
            pull_request: sent.pullRequest && JSON.stringify(sent.pullRequest),
          }),
          ...(sent.commitSha !== undefined && { commit_sha: sent.commitSha }),
          ...(sent.reason !== undefined && { reason: sent.reason }),
        })
        .where('id', '=', id)
        .returningAll()
        .executeTakeFirst(),
    )
    if (!row) throw notFound('task')
    return answer(c, taskRecord(row))
  })

  /** Answers the phases whose ids the change gives. */
  async function changePlan(c: Request, change: (tx: Tx, project: ProjectState) => Promise<string[]>) {
    const phases = await inProject(house, c.get('caller'), c.req.param('id') ?? '', async (tx, project) => {
      const ids = await change(tx, project)
      await keepFixesLast(tx, project)
      const built = await buildPhases(tx, project).execute()
      const isBuilt = built.length > 0 && built.every(({ status }) => status === 'merged')
      await saveProject(tx, house, project, isBuilt ? upToDate(project) : project)
      return (await phasesOf(tx, project)).filter(({ id }) => ids.includes(id))
    })
    return answer(c, phases, 201)
  }

  async function changePhase(c: Request, id: string, change: Partial<Row<'phases'>>) {
    const caller = c.get('caller')
    const { project_id } = await phaseFor(db, caller, id)
    const phase = await inProject(house, caller, project_id, async (tx, project) => {
      await tx
        .updateTable('phases')
        .set({ project_id, ...change })
        .where('id', '=', id)
        .execute()
      await saveProject(tx, house, project, project)
      return phaseFor(tx, caller, id)
    })
    return answer(c, await phaseRecord(db, phase))
  }
}

/** All that the newest plan asks for is built, so there is nothing to do that would bring the code up to date. */
function upToDate(project: ProjectState): ProjectState {
  const isOutdated = project.stages.some(({ kind, stale }) => kind === 'phase_breakdown' && stale)
  return isOutdated
    ? project
    : changeStages(
        project,
        ({ kind }) => kind === 'implementation',
        () => ({ stale: 0 }),
      )
}

const buildPhases = (db: Db, { id, iteration }: ProjectState) =>
  db
    .selectFrom('phases')
    .selectAll()
    .where('project_id', '=', id)
    .where('iteration', '=', iteration)
    .where('kind', 'is', null)

type PlannedPhase = z.infer<typeof PhaseFields>

/** Renamed, or with other features, a phase is still the same; with both it's another. */
function isSamePhase(old: Row<'phases'>, { number, name, features }: PlannedPhase): boolean {
  const inOrder = (features: string[]) => JSON.stringify([...features].sort())
  const hasSameFeatures = features.length > 0 && inOrder(features) === inOrder(JSON.parse(old.features))
  return number === old.number && (name === old.name || hasSameFeatures)
}

const plannedFields = ({ features, weeks, exitCriteria, risks }: PlannedPhase) => ({
  features: JSON.stringify(features),
  weeks: weeks ?? null,
  exit_criteria: JSON.stringify(exitCriteria),
  risks: JSON.stringify(risks),
})

async function addPhases(tx: Tx, project: ProjectState, phases: PlannedPhase[]) {
  const ids: string[] = []
  for (const phase of phases) {
    const { number, name } = phase
    const id = newId('phase')
    ids.push(id)
    await tx
      .insertInto('phases')
      .values({
        id,
        project_id: project.id,
        iteration: project.iteration,
        number,
        name,
        kind: null,
        status: 'pending',
        ...plannedFields(phase),
      })
      .execute()
  }
  return ids
}

/** Phases are found by their numbers: with that of a build phase, the fixes would be taken for it. */
async function keepFixesLast(tx: Tx, project: ProjectState): Promise<void> {
  const last = Math.max(0, ...(await buildPhases(tx, project).execute()).map(({ number }) => number))
  await tx
    .updateTable('phases')
    .set({ number: last + 1 })
    .where('project_id', '=', project.id)
    .where('iteration', '=', project.iteration)
    .where('kind', '=', 'fixes')
    .where('number', '<=', last)
    .execute()
}

async function phasesOf(db: Db, { id, iteration }: ProjectState, which: '=' | '<' = '='): Promise<Phase[]> {
  const phases = await db
    .selectFrom('phases')
    .selectAll()
    .where('project_id', '=', id)
    .where('iteration', which, iteration)
    .orderBy('iteration')
    .orderBy('number')
    .execute()
  return Promise.all(phases.map(phase => phaseRecord(db, phase)))
}

async function phaseRecord(db: Db, row: Row<'phases'>): Promise<Phase> {
  const tasks = await db
    .selectFrom('tasks')
    .selectAll()
    .where('phase_id', '=', row.id)
    .orderBy('serial')
    .execute()
  return {
    id: row.id,
    number: row.number,
    name: row.name,
    iteration: row.iteration,
    kind: row.kind,
    status: row.status,
    features: JSON.parse(row.features),
    weeks: row.weeks,
    exitCriteria: JSON.parse(row.exit_criteria),
    risks: JSON.parse(row.risks),
    tasks: tasks.map(taskRecord),
  }
}

async function phaseFor(db: Db, caller: Caller, id: string): Promise<Row<'phases'>> {
  const phase = await db
    .selectFrom('phases')
    .innerJoin('projects', 'projects.id', 'phases.project_id')
    .selectAll('phases')
    .where('phases.id', '=', id)
    .where('projects.workspace_id', '=', caller.workspaceId)
    .where('projects.deleted_at', 'is', null)
    .executeTakeFirst()
  if (!phase) throw notFound('phase')
  return phase
}
