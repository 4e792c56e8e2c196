// Plans a phase: an agent writes its tasks as files, which are then built one after the other.

import { posix } from 'node:path'
import { plural } from '../../../../common/amounts'
import { AGENT_PRODUCT, type TurnTracker } from '../../../agents'
import { Failed, newFailure } from '../../../core/result'
import { readInside, type Tree } from '../../../git'
import type { Phase } from '../../../session/records'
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

/** The folders in which the agent may write. */
const WRITES = ['.vask/features', '.vask/tasks']

/** Answers false when the user has stopped the turn. Throws when the agent has written no tasks that can be built. */
export async function planPhase(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
): Promise<boolean> {
  const { number: phase } = row.api
  await readBuildPlan(tree, row)
  // The agent numbers its tasks from here on. By that, they are told from those that were there before.
  const firstTask = (await maxTaskId(tree.path)) + 1
  updateWorking(record, { phase, task: null, planning: true })

  // Null in place of a task: the terminal is that of the phase's plan.
  const scene = { key: termKey(phase, null), focus: { phase, task: null } }
  return withTerminal(record, drive, tree, scene, async tracker => {
    const head = await tree.head()
    const answer = await askForTasks(record, drive, tree, row, { tracker, firstTask })
    const { ok, error, code, way, costUsd } = answer

    const tasks = ok ? await tasksIn(tree, row, firstTask) : []
    const leak = await leakInTasks(tree, drive, head)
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

/** Takes the phase's goal and features from the build plan in the checkout. It may have been approved on another computer. */
async function readBuildPlan({ path }: Tree, row: PhaseRow): Promise<void> {
  const text = await readInside(path, PLAN_FILE).catch(() => null)
  const planned = plannedPhases(text).find(({ number }) => number === row.api.number)
  if (!planned) return
  row.goal = planned.goal
  if (planned.features.length) row.features = planned.features
}

/**
 * Tells when the written files have a secret's value. Whatever else is changed in the folder is the user's, and isn't searched. `since` is
 * the last commit before the agent's turn. Null: only what isn't committed is searched.
 */
async function leakInTasks(tree: Tree, drive: Drive, since: string | null): Promise<string | null> {
  const isWritten = (path: string) => WRITES.some(folder => path.startsWith(`${folder}/`))
  const paths = (await tree.changedFiles(since)).filter(isWritten)
  return leakReason(await leaksIn(tree, drive, since, { paths }))
}

/** Why the phase can't be built from these tasks. Null: it can. */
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
  const earlierTasks = await tasksIn(tree, row, firstTask)
  const documents = await documentsIn(tree.path, record.project)
  const request: Omit<PlanRequest, 'template' | 'design'> = {
    project: record.project.name,
    phase: { ...api, goal },
    features,
    others: otherPhases(record, row),
    firstTask,
    existing: earlierTasks.map(({ file }) => file),
    problem: planProblem(earlierTasks) ?? (await leakInTasks(tree, drive, null)),
    specFiles: documents.files,
    ...(await productFactsOf(documents, record.project)),
    featuresDoc: posix.basename(documents.features),
  }
  return askInTerminal(record, drive, tree, tracker, async ({ engine }) => {
    const template = await featureTemplate(engine)
    return {
      ...PLAN_TURN,
      purpose: 'plan',
      integrations: 'plan',
      // By this, an answer that was paid for is found again when the application was killed before it could use it.
      question: row.api.id,
      prompt: kit => planPrompt({ ...request, template, design: designOf(documents, kit) }),
      appendSystemPrompt: PLAN_PROTOCOL,
      activity: ({ name }) => `${name} is writing the VASK tasks for ${phaseTitle(row)}…`,
      writes: WRITES,
    }
  })
}

/** The other phases, as the agent is told of them. */
function otherPhases({ phases }: Stage06Memory, { api: current }: PhaseRow): PlanRequest['others'] {
  const statusOf = ({ status, number }: Phase) => {
    if (status === 'merged') return 'merged'
    return number < current.number ? 'done' : 'later'
  }
  return phases
    .filter(({ api }) => api !== current)
    .map(({ api, features }) => ({
      number: api.number,
      name: api.name,
      status: statusOf(api),
      features: features.map(feature => feature.name),
    }))
}

/**
 * The phase's tasks in the checkout: all from the number `firstTask` on, whatever feature they belong to, and the open ones
 * that an earlier attempt has left for the phase's features.
 */
async function tasksIn({ path }: Tree, { features }: PhaseRow, firstTask: number): Promise<TaskFile[]> {
  const featureIds = features.map(({ id }) => id)
  const tasksOfFeatures = await readFeatureTasks(path, featureIds)
  const newTasks = await readNewTasks(path, firstTask)
  const byFile = new Map([...tasksOfFeatures, ...newTasks].map(task => [task.file, task]))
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
    // A repository without a .gitignore gets one, which is committed along.
    paths: [...WRITES, ...(await ignoreBuilt(tree))],
  })

  const oldPullRequest = row.pr
  await ensurePullRequest(record, drive.run, row)
  const { pr } = row
  if (pr && pr !== oldPullRequest) tracker.info(`  ✓ PR #${pr.number}${pr.draft ? ' (draft)' : ''} opened`)
}
