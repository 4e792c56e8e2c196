// Prepares a phase: an agent writes its tasks as files, which become the tasks that are built one after the other.

import { posix } from 'node:path'
import { plural } from '../../../../common/amounts'
import { AGENT_PRODUCT, type TurnTracker } from '../../../agents'
import { Failed, newFailure } from '../../../core/result'
import { readInside, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { pad2 } from '../../common/record'
import type { Answer } from '../../common/turn'
import { isStopped } from '../../common/work'
import { leakReason, leaksIn } from '../agent/leaks'
import { PLAN_PROTOCOL, type PlanRequest, planPrompt } from '../agent/plan-prompt'
import { PLAN_TURN } from '../agent/tools'
import type { Stage06Memory } from '../phases/memory'
import { plannedPhases } from '../phases/plan-file'
import { phaseTitle } from '../phases/progress'
import type { PhaseRow } from '../phases/records'
import { ensureApiTasks, patchCost } from '../phases/service'
import { log, ofPhase, updateWorking } from '../phases/store'
import { termKey } from '../phases/terminal'
import { PLAN_FILE } from '../plan/plan-file'
import { ensurePullRequest } from '../pull-request/open'
import { taskLabel } from '../tasks/ids'
import { orderTasks, planProblem } from '../tasks/order'
import { maxTaskId, readFeatureTasks, readNewTasks } from '../tasks/read'
import type { TaskFile } from '../tasks/records'
import { isClosedWord } from '../tasks/status'
import { featureTemplate } from '../tasks/templates'
import { commitWork } from './commit'
import { designOf, documentsIn, productFactsOf } from './documents'
import { askInTerminal, withTerminal } from './frame'
import { ignoreBuilt } from './ignored'

const WRITES = ['.vask/features', '.vask/tasks']

/** False when the user has stopped it. Throws when the phase has no tasks that can be built. */
export async function planPhase(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
): Promise<boolean> {
  const { number: phase } = row.api
  await readPlan(tree, row)
  const firstTask = (await maxTaskId(tree.path)) + 1
  updateWorking(record, { phase, task: null, planning: true })
  const scene = { key: termKey(phase, null), focus: { phase, task: null } }
  return withTerminal(record, drive, tree, scene, async tracker => {
    const head = await tree.head()
    const answer = await askForTasks(record, drive, tree, row, { tracker, firstTask })
    const { ok, error, code, way, costUsd } = answer
    const tasks = ok ? await tasksIn(tree, row, firstTask) : []
    const leak = await leakIn(tree, drive, head)
    const problem = ok ? (problemOf(tasks, answer) ?? leak) : `Planning ${phaseTitle(row)} failed: ${error}`
    const { tokens } = tracker
    if (problem) {
      const reason = error ?? (tasks.length ? problem : 'no tasks')
      log(record, drive.run, { type: 'plan-failed', ...ofPhase(row), error: reason, costUsd, tokens })
      patchCost(record, drive.run)
      if (isStopped(drive)) return false
      throw new Failed(newFailure(code ?? 'error', problem, way))
    }
    const plan = { tasks: orderTasks(tasks), features: row.features, model: record.model }
    log(record, drive.run, { type: 'plan', ...ofPhase(row), ...plan, costUsd, tokens })
    await ensureApiTasks(record, row)
    await commitTasks(record, drive, tree, row, tracker)
    patchCost(record, drive.run)
    return true
  })
}

/** What the plan says of the phase now, also where it was approved on another computer. */
async function readPlan({ path }: Tree, row: PhaseRow): Promise<void> {
  const text = await readInside(path, PLAN_FILE).catch(() => null)
  const planned = plannedPhases(text).find(({ number }) => number === row.api.number)
  if (!planned) return
  row.goal = planned.goal
  if (planned.features.length) row.features = planned.features
}

/** Among the tasks. What else is changed in the folder is the user's. */
async function leakIn(tree: Tree, drive: Drive, since: string | null): Promise<string | null> {
  const isTasks = (path: string) => WRITES.some(folder => path.startsWith(`${folder}/`))
  const paths = (await tree.changedFiles(since)).filter(isTasks)
  return leakReason(await leaksIn(tree, drive, since, { paths }))
}

/** Why the phase can't be built from these. */
const problemOf = (tasks: readonly TaskFile[], { engine }: Answer): string | null =>
  tasks.length
    ? planProblem(tasks)
    : `${AGENT_PRODUCT[engine]} finished without writing any task under .vask/tasks/feature-<slug>/.`

async function askForTasks(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
  { tracker, firstTask }: { tracker: TurnTracker; firstTask: number },
): Promise<Answer> {
  const { api, goal, features } = row
  const left = await tasksIn(tree, row, firstTask)
  const documents = await documentsIn(tree.path, record.project)
  const request: Omit<PlanRequest, 'template' | 'design'> = {
    project: record.project.name,
    phase: { ...api, goal },
    features,
    others: othersOf(record, row),
    firstTask,
    existing: left.map(({ file }) => file),
    problem: planProblem(left) ?? (await leakIn(tree, drive, null)),
    specFiles: documents.files,
    ...productFactsOf(documents, record.project),
    featuresDoc: posix.basename(documents.features),
  }
  return askInTerminal(record, drive, tree, tracker, async ({ engine }) => {
    const template = await featureTemplate(engine)
    return {
      ...PLAN_TURN,
      purpose: 'plan',
      integrations: 'plan',
      question: row.api.id,
      prompt: kit => planPrompt({ ...request, template, design: designOf(documents, kit) }),
      appendSystemPrompt: PLAN_PROTOCOL,
      activity: ({ name }) => `${name} is writing the VASK tasks for ${phaseTitle(row)}…`,
      writes: WRITES,
    }
  })
}

const othersOf = ({ phases }: Stage06Memory, { api }: PhaseRow): PlanRequest['others'] =>
  phases
    .filter(row => row.api !== api)
    .map(({ api: { number, name, status }, features }) => ({
      number,
      name,
      status: status === 'merged' ? 'merged' : number < api.number ? 'done' : 'later',
      features: features.map(feature => feature.name),
    }))

/** New ones, wherever they are, and what an earlier attempt at this phase has left open. */
async function tasksIn({ path }: Tree, { features }: PhaseRow, firstTask: number): Promise<TaskFile[]> {
  const own = await readFeatureTasks(
    path,
    features.map(({ id }) => id),
  )
  const fresh = await readNewTasks(path, firstTask)
  const byFile = new Map([...own, ...fresh].map(task => [task.file, task]))
  return [...byFile.values()].filter(
    ({ vaskId, vaskStatus }) => Number(vaskId) >= firstTask || !isClosedWord(vaskStatus),
  )
}

async function commitTasks(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
  tracker: TurnTracker,
): Promise<void> {
  const { api, tasks } = row
  await drive.check()
  updateWorking(record, { planning: false, activity: 'Committing the VASK tasks…' })
  await commitWork(record, drive, tree, row, tracker, {
    subject: `docs(stage-${pad2(record.stage.number)}): VASK tasks for phase ${api.number} · ${api.name} (${plural(tasks.length, 'task')})`,
    body: tasks.map(task => `- ${taskLabel(task)} ${task.title}`).join('\n'),
    paths: [...WRITES, ...(await ignoreBuilt(tree))],
  })
  const had = row.pr
  await ensurePullRequest(record, drive.run, row)
  const { pr } = row
  if (pr && pr !== had) tracker.info(`  ✓ PR #${pr.number}${pr.draft ? ' (draft)' : ''} opened`)
}
