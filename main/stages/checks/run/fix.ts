// A coding agent mends one finding, and what it has changed becomes one commit on the stage's branch. The finding stays open
// until its check has run again.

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
  type RunTurn,
} from '../../build'
import type { Drive } from '../../common/drive'
import { targetOf } from '../../common/record'
import { askAgent } from '../../common/turn'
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
  /** What a stopped fix has left changed. */
  left: readonly string[]
  add: AddLine
}

interface End {
  outcome: FixEnd
  reason?: string | null
  way?: WayOn | null
  commit?: string | null
  left?: string[]
}

/** Gives the check that has to run again; null: nothing was committed. */
export async function runFix(
  record: Stage07Memory,
  drive: Drive,
  place: Place,
  findingId: string,
): Promise<CheckKey | null> {
  const found = findingIn(record, findingId)
  if (found?.finding.resolution !== 'open') {
    const done = { status: 'done', reason: 'Mended with another finding.' } as const
    if (found?.finding.resolution === 'fixed') {
      tellTask(record, record.fixes.get(findingId)?.taskId ?? null, done)
    }
    record.fixes.delete(findingId)
    return null
  }
  const { key, name } = found.row.def
  const taskId = record.fixes.get(findingId)?.taskId ?? (await newTask(findingId))
  const left = await leftFilesReader(record)(place.tree)
  tellTask(record, taskId, { status: 'in_progress', reason: null })
  log(record, drive.run, { type: 'fix-start', findingId, taskId, key })

  const title = `${commandName(record.agentName)} · fix · ${name.toLowerCase()}`
  const live = { key: `fix:${findingId}`, title, lines: [] }
  return withTerminal(record, drive, { ...live, logged: live.key }, async add => {
    const fix = { ...found, taskId, left, add }
    const others = await place.tree.changedFiles()
    const result = await mend(record, drive, place, fix).catch(async error => {
      if (isTakenOver(drive.signal)) await keepApart(place.tree, found.finding, others)
      throw error
    })
    const end = await endOf(record, drive, place, fix, result)
    const { outcome, reason = null, way = null, commit = null, left: files } = end
    tellTask(record, taskId, {
      status: outcome === 'stopped' ? 'pending' : outcome,
      commitSha: commit,
      reason,
    })
    const { costUsd } = result
    log(record, drive.run, {
      type: 'fix',
      findingId,
      taskId,
      outcome,
      commit,
      reason,
      way,
      costUsd,
      ...(files?.length && { left: files }),
    })
    return outcome === 'done' ? key : null
  })
}

/** What a fix has begun must not come along with what is tested here later. */
async function keepApart(tree: Tree, { title }: FindingRecord, others: readonly string[]): Promise<void> {
  const changed = (await tree.changedFiles()).filter(path => !others.includes(path))
  await tree.stash(`“${title}” fix, begun before the run was taken over or canceled`, changed)
}

/** Something else than the agent has failed. */
export function failFix(record: Stage07Memory, { run }: Drive, findingId: string, failure: Failure): void {
  const { message: reason } = failure
  const taskId = record.fixes.get(findingId)?.taskId ?? null
  tellTask(record, taskId, { status: 'failed', commitSha: null, reason })
  const outcome = { outcome: 'failed', commit: null, reason, way: wayOf(failure), costUsd: 0 } as const
  log(record, run, { type: 'fix', findingId, taskId, ...outcome })
}

async function newTask(findingId: string): Promise<string | null> {
  const made = await createFixTask(findingId)
  return made.ok ? made.data.id : null
}

const tellTask = (record: Stage07Memory, id: string | null, body: Parameters<typeof updateTask>[1]): void => {
  if (id) store.post(record, { method: 'PATCH', path: path`/tasks/${id}`, body })
}

/**
 * Files that a fix has left changed that was stopped: they belong to the next one. After a crash nobody knows what was the
 * agent's, but for what the checks have written. Asked before the record forgets the run.
 */
export function leftFilesReader({
  events,
  leftFiles: left,
}: Pick<Stage07Memory, 'events' | 'leftFiles'>): LeftFilesReader {
  const isCutOff = events.findLast(({ type }) => type === 'fix' || type === 'fix-start')?.type === 'fix-start'
  const wrote = events.flatMap(event => (event.type === 'check' ? event.wrote : []))
  const isWritten = (file: string) => wrote.some(place => file === place || file.startsWith(`${place}/`))
  return async tree => (isCutOff ? (await tree.changedFiles()).filter(file => !isWritten(file)) : left)
}

export type LeftFilesReader = (tree: Pick<Tree, 'changedFiles'>) => Promise<string[]>

/** One turn, shown as it goes on. */
async function mend(
  record: Stage07Memory,
  drive: Drive,
  { tree }: Place,
  { row, finding, taskId, left, add }: Fix,
): Promise<FixResult> {
  const { key } = row.def
  const activity = `${record.agentName} is fixing “${finding.title.slice(0, LONGEST_TITLE)}”…`
  workOn(record, { activity })
  const tracker = new TurnTracker(tree.path)
  const showLines = () => {
    const lines = tracker.drain()
    for (const { kind, text } of lines) add(text, LEVEL_OF[kind])
    const tool = lines.findLast(({ kind }) => kind === 'tool')
    if (tool) drive.say(`${record.agentName} · ${tool.text.replace(/^● /, '')}`)
  }
  const ask: RunTurn = (askOf, conversation) =>
    askAgent(
      record,
      drive,
      tree,
      async agent => {
        const asked = await askOf(agent)
        // The product has to build where the pipeline does.
        const brief =
          key === 'build' ? await pipelineBrief(record.project, tree.path, 'fix', drive.env) : null
        return {
          ...asked,
          appendSystemPrompt: withPipeline(asked.appendSystemPrompt ?? '', brief),
          activity: () => activity,
          onEvent: event => {
            if (tracker.feed(event)) showLines()
          },
        }
      },
      conversation,
    )
  const { features } = await documentsIn(tree.path, record.project)
  const request = {
    project: record.project.name,
    finding: { ...finding, fixHint: hintOf(row, finding) },
    taskId,
    left,
    featuresDoc: features,
    check: key,
    tool: row.tool,
    command: row.config?.command,
  }
  const result = await fixFinding(drive, tree, request, ask)
  showLines()
  return result
}

async function endOf(
  record: Stage07Memory,
  drive: Drive,
  { tree }: Place,
  { row, finding, taskId, left, add }: Fix,
  result: FixResult,
): Promise<End> {
  const { changed } = result
  await drive.check().catch(() => {})
  if (isStopped(drive) || result.outcome === 'stopped') {
    add('Stopped. Its partial changes stay in the checkout.', 'warn')
    return { outcome: 'stopped', left: changed }
  }
  const { name } = row.def
  if (result.outcome !== 'commit') {
    const { outcome, reason, way, isIdle } = result
    if (isIdle) add(reason, 'warn')
    else add(`${outcome === 'blocked' ? 'Blocked' : 'Failed'}: ${reason}`, 'error')
    // The merge would take it along.
    const own = changed.filter(path => !left.includes(path))
    const stash = await tree.stash(`“${finding.title}” fix (not committed)`, own).catch(() => null)
    if (stash) add(`What was changed is in git stash: ${stash}`)
    return { outcome, reason, way, left: stash ? changed.filter(path => !own.includes(path)) : changed }
  }
  const subject = fixSubject(result.subject, finding, record.stage.number)
  add(`● git commit — ${subject}`, 'cmd')
  drive.say('Committing the fix…')
  const commit = await commitFix(drive, tree, targetOf(record), {
    finding,
    checkName: name,
    taskId,
    subject,
    changed,
  })
  if (!commit) {
    add('The commit didn’t go through (see the branch note).', 'error')
    return { outcome: 'failed', reason: 'Couldn’t commit the fix.', left: changed }
  }
  add(`  ✓ ${commit.slice(0, 7)} on ${tree.branch}`, 'ok')
  await noteCommit(record, drive.run, tree)
  tellTask(record, taskId, { filesChanged: changed })
  return { outcome: 'done', commit }
}
