// The build plan: phases of work on the code, each with its tasks. Its last phase may be one of
// fixes, for what later stages have found.

import { z } from 'zod'
import type { Phase } from '../../main/session/records'
import { taskRecord } from '../delivery/fix-tasks'
import { type House, newId } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import { type App, allowed, type Caller, type Request } from '../http/caller'
import { notFound } from '../http/refusal'
import type { Db, Tx } from '../storage/records'
import { finishBuild, finishPlan, runningLists } from './feature-lists'
import {
  effectIn,
  effectOf,
  finishPhase,
  idsInPhasesOf,
  namedFeatures,
  type PlanNames,
} from './phase-features'
import type { Row } from './rows'
import { changeStages, type ProjectState } from './rules/project-state'
import { asDriver, inProject, projectFor, saveProject } from './store'

const Texts = z.array(z.string())
/**
 * The names of features that earlier phases have built, by the names of the phase's work on them. An application that isn't
 * updated yet, though the server is, sends the features alone.
 */
const WorkOnFeatures = z
  .record(z.string(), z.string())
  .or(Texts.transform(names => Object.fromEntries(names.map(name => [name, name]))))
  .default({})
const PhaseFields = z.object({
  number: z.int().min(1).max(10_000),
  name: z.string(),
  weeks: z.number().nullish(),
  features: Texts.default([]),
  changes: WorkOnFeatures,
  /** Of features that aren't in the product any more once the phase is merged. */
  takesOut: WorkOnFeatures,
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
const PhaseApproval = z.object({ skipped: Texts.default([]) })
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
    const iterations = c.req.query('earlier') ? 'earlier' : 'running'
    return answer(c, await phasesOf(db, project, iterations))
  })

  app.post('/projects/:id/phases', allowed('canApproveDocuments'), async c => {
    const { phases } = await readBody(c, Plan)
    return changePlan(c, (tx, project, names) => addPhases(tx, project, phases, names))
  })

  app.put('/projects/:id/phases', allowed('canApproveDocuments'), async c => {
    const { phases } = await readBody(c, Plan)
    return changePlan(c, (tx, project, names) => replacePhases(tx, project, phases, names))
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

  // The phase's code is merged already when this is sent. It must succeed however often it comes, and also when reports
  // of its tasks are still on their way.
  app.post('/projects/:id/phases/:phase/approve', allowed('canApproveDocuments'), async c => {
    await projectFor(db, c.get('caller'), c.req.param('id'))
    const { skipped } = await readBody(c, PhaseApproval)
    return changePhase(c, c.req.param('phase'), { status: 'merged' }, skipped)
  })

  app.post('/phases/:id/tasks', allowed('canApproveDocuments'), async c => {
    const caller = c.get('caller')
    const phase = await phaseFor(db, caller, c.req.param('id'))
    const { externalId, name, status } = await readBody(c, NewTask)
    const row = await asDriver(house, caller, async tx => {
      // A computer that takes over a run plans the same tasks once more. Without an id, they are known by their names.
      const plannedBefore = await tx
        .selectFrom('tasks')
        .selectAll()
        .where('phase_id', '=', phase.id)
        .where('origin', '=', 'plan')
        .where(row =>
          externalId
            ? row('external_id', '=', externalId)
            : row.and([row('external_id', 'is', null), row('name', '=', name)]),
        )
        .executeTakeFirst()
      if (plannedBefore) return plannedBefore
      return tx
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
    })
    return answer(c, taskRecord(row), 201)
  })

  app.patch('/tasks/:id', allowed('canApproveDocuments'), async c => {
    const id = c.req.param('id')
    const change = await readBody(c, TaskChange)
    const task = await db.selectFrom('tasks').select('phase_id').where('id', '=', id).executeTakeFirst()
    if (!task) throw notFound('task')
    const caller = c.get('caller')
    // Throws when the task belongs to another workspace.
    await phaseFor(db, caller, task.phase_id)

    const row = await asDriver(house, caller, tx =>
      tx
        .updateTable('tasks')
        // The id stays the same. It is there for a request that changes nothing: SQL can't set no column at all.
        .set({ id, ...taskColumns(change) })
        .where('id', '=', id)
        .returningAll()
        .executeTakeFirst(),
    )
    if (!row) throw notFound('task')
    return answer(c, taskRecord(row))
  })

  /**
   * `change` gets what the names in the plan stand for, and answers the ids of phases. The request is answered with
   * those phases.
   */
  async function changePlan(
    c: Request,
    change: (tx: Tx, project: ProjectState, names: PlanNames) => Promise<string[]>,
  ) {
    const caller = c.get('caller')
    const phases = await inProject(house, caller, c.req.param('id') ?? '', async (tx, project) => {
      const features = await finishPlan(tx, project, caller.drive)
      const oldPhases = await buildPhases(tx, project).execute()
      const idsInPhases = idsInPhasesOf(oldPhases, await runningLists(tx, project))
      const ids = await change(tx, project, { features, idsInPhases })
      await keepFixesLast(tx, project)

      const plan = await buildPhases(tx, project).execute()
      const isBuilt = plan.length > 0 && plan.every(({ status }) => status === 'merged')
      if (isBuilt) await finishBuild(tx, project)
      await saveProject(tx, house, project, isBuilt ? withBuiltPlan(project) : project)
      return (await phasesOf(tx, project)).filter(({ id }) => ids.includes(id))
    })
    return answer(c, phases, 201)
  }

  async function changePhase(
    c: Request,
    id: string,
    change: Partial<Row<'phases'>>,
    skipped: readonly string[] = [],
  ) {
    const caller = c.get('caller')
    const { project_id } = await phaseFor(db, caller, id)
    const phase = await inProject(house, caller, project_id, async (tx, project) => {
      const before = await phaseFor(tx, caller, id)
      await tx
        .updateTable('phases')
        // `project_id` stays the same. It is there for a change without any fields: SQL can't set no column at all.
        .set({ project_id, ...change })
        .where('id', '=', id)
        .execute()
      if (change.status === 'merged' && before.status !== 'merged' && before.kind === null) {
        await finishPhase(tx, before, skipped)
        await finishBuild(tx, project)
      }
      await saveProject(tx, house, project, project)
      return phaseFor(tx, caller, id)
    })
    return answer(c, await phaseRecord(db, phase))
  }
}

/**
 * The project once all that its plan asks for is built: the code counts as up to date, since there would be nothing to
 * do for another build. It doesn't when the plan itself is out of date.
 */
function withBuiltPlan(project: ProjectState): ProjectState {
  const isPlanOutdated = project.stages.some(({ kind, stale }) => kind === 'phase_breakdown' && stale)
  if (isPlanOutdated) return project
  return changeStages(
    project,
    ({ kind }) => kind === 'implementation',
    () => ({ stale: 0 }),
  )
}

const taskColumns = (change: z.infer<typeof TaskChange>) => ({
  ...(change.status && { status: change.status }),
  ...(change.steps && { steps: JSON.stringify(change.steps) }),
  ...(change.filesChanged && { files_changed: JSON.stringify(change.filesChanged) }),
  ...(change.pullRequest !== undefined && {
    pull_request: change.pullRequest && JSON.stringify(change.pullRequest),
  }),
  ...(change.commitSha !== undefined && { commit_sha: change.commitSha }),
  ...(change.reason !== undefined && { reason: change.reason }),
})

/** The phases of the running iteration's plan, without the one of fixes. */
const buildPhases = (db: Db, { id, iteration }: ProjectState) =>
  db
    .selectFrom('phases')
    .selectAll()
    .where('project_id', '=', id)
    .where('iteration', '=', iteration)
    .where('kind', 'is', null)

type PlannedPhase = z.infer<typeof PhaseFields>
type OldPhase = Row<'phases'>

/**
 * Replaces the plan, but for the phases that are built or being built: they stay, whatever the new plan says of them.
 * Answers the ids of those that stay and of the new ones.
 */
async function replacePhases(
  tx: Tx,
  project: ProjectState,
  phases: PlannedPhase[],
  names: PlanNames,
): Promise<string[]> {
  const oldPhases = await buildPhases(tx, project).execute()
  const phasesWithTasks = await tx
    .selectFrom('tasks')
    .select('phase_id')
    .distinct()
    .where('project_id', '=', project.id)
    .execute()
  const hasTasks = (old: OldPhase) => phasesWithTasks.some(({ phase_id }) => phase_id === old.id)
  const isPlanned = (old: OldPhase) => phases.some(({ number }) => number === old.number)

  // A phase in progress that has no tasks yet can still become another one, or be dropped.
  const isKept = (old: OldPhase) =>
    old.status === 'merged' || hasTasks(old) || (old.status === 'in_progress' && isPlanned(old))
  const keptPhases = oldPhases.filter(isKept)
  const dropped = oldPhases.filter(old => !isKept(old)).map(({ id }) => id)
  if (dropped.length) await tx.deleteFrom('phases').where('id', 'in', dropped).execute()

  let lastNumber = Math.max(0, ...[...keptPhases, ...phases].map(({ number }) => number))
  const added: PlannedPhase[] = []
  for (const phase of phases) {
    const old = keptPhases.find(({ number }) => number === phase.number)
    if (!old) {
      added.push(phase)
      continue
    }

    const isSame = isSamePhase(old, phase)
    if (!isSame && (old.status === 'merged' || hasTasks(old))) {
      // The old phase keeps its number, so the new one goes to the end.
      lastNumber++
      added.push({ ...phase, number: lastNumber })
    } else if (old.status !== 'merged') {
      // What its tasks were planned for stays what it builds.
      const oldEffect = hasTasks(old) ? effectIn(old) : undefined
      const change = {
        ...plannedFields(phase),
        effect: JSON.stringify(effectOf(phase, names, oldEffect)),
        // The same phase keeps its name, because its branch was named after it.
        ...(!isSame && { name: phase.name }),
      }
      await tx.updateTable('phases').set(change).where('id', '=', old.id).execute()
    }
  }
  return [...keptPhases.map(({ id }) => id), ...(await addPhases(tx, project, added, names))]
}

/** A phase with another name or with other features is still the same. With both it is another one. */
function isSamePhase(old: OldPhase, { number, name, features }: PlannedPhase): boolean {
  const sorted = (names: string[]) => JSON.stringify([...names].sort())
  const hasSameFeatures = features.length > 0 && sorted(features) === sorted(JSON.parse(old.features))
  return number === old.number && (name === old.name || hasSameFeatures)
}

const plannedFields = ({ features, weeks, exitCriteria, risks }: PlannedPhase) => ({
  features: JSON.stringify(features),
  weeks: weeks ?? null,
  exit_criteria: JSON.stringify(exitCriteria),
  risks: JSON.stringify(risks),
})

/** Answers the ids of the new phases. */
async function addPhases(tx: Tx, project: ProjectState, phases: PlannedPhase[], names: PlanNames) {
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
        effect: JSON.stringify(effectOf(phase, names)),
        ...plannedFields(phase),
      })
      .execute()
  }
  return ids
}

/** Gives the phase of fixes a number behind the others: phases are found by their numbers, which must differ. */
async function keepFixesLast(tx: Tx, project: ProjectState): Promise<void> {
  const plan = await buildPhases(tx, project).execute()
  const last = Math.max(0, ...plan.map(({ number }) => number))
  await tx
    .updateTable('phases')
    .set({ number: last + 1 })
    .where('project_id', '=', project.id)
    .where('iteration', '=', project.iteration)
    .where('kind', '=', 'fixes')
    .where('number', '<=', last)
    .execute()
}

async function phasesOf(
  db: Db,
  { id, iteration }: ProjectState,
  iterations: 'running' | 'earlier' = 'running',
): Promise<Phase[]> {
  const phases = await db
    .selectFrom('phases')
    .selectAll()
    .where('project_id', '=', id)
    .where('iteration', iterations === 'earlier' ? '<' : '=', iteration)
    .orderBy('iteration')
    .orderBy('number')
    .execute()
  return Promise.all(phases.map(phase => phaseRecord(db, phase)))
}

async function phaseRecord(db: Db, row: Row<'phases'>): Promise<Phase> {
  const lists = await runningLists(db, { id: row.project_id, iteration: row.iteration })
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
    ...namedFeatures(row, lists),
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
