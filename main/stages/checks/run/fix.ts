// Has a coding agent fix one finding, and commits what it has changed on the stage's branch. The finding stays open until its check has
// run again.

import { pipelineBrief, TurnTracker, withPipeline } from '../../../agents'
import { type Failure, type WayOn, wayOf } from '../../../core/result'
import type { Tree } from '../../../git'
import { path, type updateTask } from '../../../session'
import {
  commitFix,
  createFixTask,
  documentsIn,
  type FixResult,
  fixFinding,
  fixSubject,
  notCommitted,
  type RunTurn,
} from '../../build'
import type { Drive } from '../../common/drive'
import { targetOf } from '../../common/record'
import { type Ask, askAgent, type ChosenAgent } from '../../common/turn'
import { isStopped, isTakenOver } from '../../common/work'
import type { CheckState } from '../definition'
import type { Stage07Memory } from '../memory'
import type { CheckKey, FindingRecord, FixEnd } from '../records'
import { findingIn, hintOf } from '../rows'
import { log, store, workOn } from '../store'
import { commandName } from './attempt'
import type { Place } from './context'
import { LEVEL_OF } from './output'
import { noteCommit } from './prepare'
import { type AddLine, withTerminal } from './terminal'

const LONGEST_TITLE = 80

interface Fix {
  row: CheckState
  finding: FindingRecord
  taskId: string | null
  /** Why an earlier fix of the finding hasn't mended it. */
  earlierReason: string | null
  /** Files that a stopped fix has left changed. This one goes on with them. */
  leftFiles: readonly string[]
  /** Adds a line to the fix's terminal. */
  add: AddLine
}

interface FixEnding {
  outcome: FixEnd
  reason?: string | null
  /** Where the user can mend what `reason` says. */
  way?: WayOn | null
  commit?: string | null
  /** Files that are still changed, when nothing was committed. */
  left?: string[]
}

/** Answers the check that has to run again. Null: nothing was committed. */
export async function runFix(
  record: Stage07Memory,
  drive: Drive,
  place: Place,
  findingId: string,
): Promise<CheckKey | null> {
  const found = findingIn(record, findingId)
  if (found?.finding.resolution !== 'open') {
    dropNeedlessFix(record, findingId, found?.finding)
    return null
  }

  const { key, name } = found.row.def
  const taskId = record.fixes.get(findingId)?.taskId ?? (await newTask(findingId))
  const earlierReason = record.fixes.get(findingId)?.reason ?? null
  const { own: leftFiles } = await place.tree.uncommitted()
  updateTaskLater(record, taskId, { status: 'in_progress', reason: null })
  log(record, drive.run, { type: 'fix-start', findingId, taskId, key })

  const terminal = {
    key: `fix:${findingId}`,
    logKey: `fix:${findingId}`,
    title: `${commandName(record.agentName)} · fix · ${name.toLowerCase()}`,
    lines: [],
  }
  return withTerminal(record, drive, terminal, async add => {
    const fix = { ...found, taskId, earlierReason, leftFiles, add }
    const changedBefore = await place.tree.changedFiles()
    const result = await takeTurn(record, drive, place, fix).catch(async error => {
      if (isTakenOver(drive.signal)) await stashBegunFix(place.tree, found.finding, changedBefore)
      throw error
    })

    const ending = await endingOf(record, drive, place, fix, result)
    const { outcome, reason = null, way = null, commit = null, left } = ending
    updateTaskLater(record, taskId, {
      status: outcome === 'stopped' ? 'pending' : outcome,
      commitSha: commit,
      reason,
    })
    log(record, drive.run, {
      type: 'fix',
      findingId,
      taskId,
      outcome,
      commit,
      reason,
      way,
      costUsd: result.costUsd,
      ...(left?.length && { left }),
    })
    return outcome === 'done' ? key : null
  })
}

/** While the fix waited in the queue, its finding was fixed along with another one, or dismissed. */
function dropNeedlessFix(record: Stage07Memory, findingId: string, finding: FindingRecord | undefined): void {
  if (finding?.resolution === 'fixed') {
    const taskId = record.fixes.get(findingId)?.taskId ?? null
    updateTaskLater(record, taskId, { status: 'done', reason: 'Mended with another finding.' })
  }
  record.fixes.delete(findingId)
}

/** The run is another computer's now. What the fix has begun here must not get into what is tested on this one later. */
async function stashBegunFix(
  tree: Tree,
  { title }: FindingRecord,
  changedBefore: readonly string[],
): Promise<void> {
  const changed = (await tree.changedFiles()).filter(path => !changedBefore.includes(path))
  await tree.stash(`“${title}” fix, begun before the run was taken over or canceled`, changed)
}

/** Called when the fix has failed for a reason that is not the agent's, as when the disk is full. */
export function failFix(record: Stage07Memory, { run }: Drive, findingId: string, failure: Failure): void {
  const { message: reason } = failure
  const taskId = record.fixes.get(findingId)?.taskId ?? null
  updateTaskLater(record, taskId, { status: 'failed', commitSha: null, reason })
  log(record, run, {
    type: 'fix',
    findingId,
    taskId,
    outcome: 'failed',
    commit: null,
    reason,
    way: wayOf(failure),
    costUsd: 0,
  })
}

async function newTask(findingId: string): Promise<string | null> {
  const task = await createFixTask(findingId)
  return task.ok ? task.data.id : null
}

/** The service gets the change in the background, even if it can't be reached now. */
const updateTaskLater = (
  record: Stage07Memory,
  id: string | null,
  body: Parameters<typeof updateTask>[1],
): void => {
  if (id) store.post(record, { method: 'PATCH', path: path`/tasks/${id}`, body })
}

/** Has the agent take its turn, and shows it in the terminal. */
async function takeTurn(
  record: Stage07Memory,
  drive: Drive,
  { tree }: Place,
  { row, finding, taskId, earlierReason, add }: Fix,
): Promise<FixResult> {
  const { key } = row.def
  const activity = `${record.agentName} is fixing “${finding.title.slice(0, LONGEST_TITLE)}”…`
  workOn(record, { activity })

  const tracker = new TurnTracker(tree.path)
  const showNewLines = () => {
    const lines = tracker.drain()
    for (const { kind, text } of lines) add(text, LEVEL_OF[kind])
    const lastToolUse = lines.findLast(({ kind }) => kind === 'tool')
    if (lastToolUse) drive.say(`${record.agentName} · ${lastToolUse.text.replace(/^● /, '')}`)
  }

  const runTurn: RunTurn = (askOf, conversation) => {
    const askWithPipeline = async (agent: ChosenAgent): Promise<Ask> => {
      const ask = await askOf(agent)
      // The image is also built by the repository's own pipeline, so the fix has to suit that, too.
      const brief = key === 'build' ? await pipelineBrief(record.project, tree.path, 'fix', drive.env) : null
      return {
        ...ask,
        appendSystemPrompt: withPipeline(ask.appendSystemPrompt ?? '', brief),
        activity: () => activity,
        onEvent: event => {
          if (tracker.feed(event)) showNewLines()
        },
      }
    }
    return askAgent(record, drive, tree, askWithPipeline, conversation)
  }

  const { features } = await documentsIn(tree.path, record.project)
  const request = {
    project: record.project.name,
    finding: { ...finding, fixHint: hintOf(row, finding) },
    taskId,
    featuresDoc: features,
    check: key,
    tool: row.tool,
    command: row.config?.command,
    earlierReason,
  }
  const result = await fixFinding(drive, tree, request, runTurn)
  showNewLines()
  return result
}

/** Commits what the agent has changed, or stashes it when the fix has failed. */
async function endingOf(
  record: Stage07Memory,
  drive: Drive,
  { tree }: Place,
  fix: Fix,
  result: FixResult,
): Promise<FixEnding> {
  // Stops the drive when the run isn't ours any more, which `isStopped` tells.
  await drive.check().catch(() => {})
  if (isStopped(drive) || result.outcome === 'stopped') {
    fix.add('Stopped. Its partial changes stay in the checkout.', 'warn')
    return { outcome: 'stopped', left: result.changed }
  }
  if (result.outcome !== 'commit') return stashFailedFix(tree, fix, result)

  const { row, finding, taskId, add } = fix
  const { changed } = result
  const subject = fixSubject(result.subject, finding, record.stage.number)
  add(`● git commit — ${subject}`, 'cmd')
  drive.say('Committing the fix…')
  const commit = await commitFix(drive, tree, targetOf(record), {
    finding,
    checkName: row.def.name,
    taskId,
    subject,
    changed,
  })
  if (!commit) {
    add('The commit didn’t go through (see the branch note).', 'error')
    return { outcome: 'failed', reason: notCommitted(targetOf(record)), left: changed }
  }
  add(`  ✓ ${commit.slice(0, 7)} on ${tree.branch}`, 'ok')
  await noteCommit(record, drive.run, tree)
  updateTaskLater(record, taskId, { filesChanged: changed })
  return { outcome: 'done', commit }
}

/** A merge would take along what a failed fix has changed, so that goes into git's stash. Files of an earlier fix stay. */
async function stashFailedFix(
  tree: Tree,
  { finding, leftFiles, add }: Fix,
  { outcome, reason, way, isIdle, changed }: Extract<FixResult, { outcome: 'blocked' | 'failed' }>,
): Promise<FixEnding> {
  // That nothing was changed is for the user to look at, and no error.
  if (isIdle) add(reason, 'warn')
  else add(`${outcome === 'blocked' ? 'Blocked' : 'Failed'}: ${reason}`, 'error')
  const changedByFix = changed.filter(path => !leftFiles.includes(path))
  const stash = await tree.stash(`“${finding.title}” fix (not committed)`, changedByFix).catch(() => null)
  if (!stash) return { outcome, reason, way, left: changed }
  add(`What was changed is in git stash: ${stash}`)
  return { outcome, reason, way, left: changed.filter(path => !changedByFix.includes(path)) }
}
