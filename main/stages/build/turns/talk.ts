// Answers what the user writes about a task: its agent replies, takes note, or changes the finished task once more.

import { plural } from '../../../../common/amounts'
import { AGENT_PRODUCT, type TurnEvent, type TurnTracker } from '../../../agents'
import { messageOf } from '../../../core/result'
import { stashPhaseWork, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { oneLine } from '../../common/text'
import type { Answer } from '../../common/turn'
import { isStopped } from '../../common/work'
import { leakReason, leaksIn } from '../agent/leaks'
import { parseOutcome } from '../agent/outcome'
import { reworkSubject } from '../agent/subjects'
import { isRework, REWORK_PROTOCOL, TALK_PROTOCOL, talkPrompt } from '../agent/talk-prompt'
import { TALK_TURN, TASK_TURN } from '../agent/tools'
import type { Stage06Memory } from '../phases/memory'
import { closed } from '../phases/progress'
import type { PhaseRow, TaskMessage, TaskRow } from '../phases/records'
import { patchCost, syncTask } from '../phases/service'
import { log, ofPhase, updateWorking } from '../phases/store'
import { taskLines, termKey } from '../phases/terminal'
import { asInput, commitInfo, replyKind } from '../phases/threads'
import { phaseTarget } from '../pull-request/open'
import { taskLabel } from '../tasks/ids'
import { commitWork, outdateReport } from './commit'
import { askInTerminal, askToTheEnd, withTerminal } from './frame'
import { ignoreMasses } from './ignored'
import { describeOutside, writtenOutside } from './outside'
import { logReply, type NewReply, replyCollector } from './reply'
import { filesOfProduct, isUntouched } from './task-end'

const LONGEST_QUOTE = 200

/** What every step of such a turn needs. */
interface Talk {
  record: Stage06Memory
  drive: Drive
  tree: Tree
  row: PhaseRow
  task: TaskRow
  messages: readonly TaskMessage[]
  tracker: TurnTracker
  /** "VASK-7" */
  label: string
  /** The messages want the agent to change files. */
  isReworking: boolean
  /** The last commit before the rework. */
  head: string | null
  /**
   * The files that the agent has changed, when another task's half-done work lies beside them. Null: all changed files are the
   * agent's.
   */
  ownFiles: string[] | null
  /** What the agent has said, with `more` below it. */
  replyText(more?: string): string
  /** Logs the agent's reply, together with what the turn has cost. */
  reply(reply: Omit<NewReply, 'to'>): void
}

/** Runs the turn. Its result, also a failure, stands in the task's conversation. */
export async function talkTurn(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
  task: TaskRow,
  messages: readonly TaskMessage[],
): Promise<void> {
  const { number: phase } = row.api
  const { vaskId } = task
  const label = taskLabel(task)
  const isReworking = isRework(messages)
  const scene = {
    key: termKey(phase, vaskId),
    focus: { phase, task: vaskId },
    earlier: await taskLines(record, phase, vaskId),
  }
  updateWorking(record, { phase, task: vaskId, planning: false, talking: true, liveInput: false })
  await withTerminal(record, drive, tree, scene, async tracker => {
    const whatIsAnswered = messages.length === 1 ? 'your message' : `your ${messages.length} messages`
    tracker.info(`● ${isReworking ? 'Rework' : 'Reply'} — ${whatIsAnswered}`)
    const replies = replyCollector()
    replies.startNow()

    if (isReworking && !task.rework) await beginRework(record, drive, tree, row, task)
    const rework = isReworking ? task.rework : null
    const changedBefore = rework?.others ?? []
    // An earlier turn of the rework may have been cut off right behind its commit, which still counts as the rework's. On
    // another computer, the commit that the rework began with may be missing.
    const reworkHead = rework?.head && (await tree.show(rework.head)) ? rework.head : null
    const head = reworkHead ?? (await tree.head())

    const turn = { record, drive, tree, row, task, messages, tracker, label, isReworking, head }
    const startedAt = Date.now()
    const answer = await askAbout(turn, replies.feed)
    const outside = await writtenOutside(tree, tracker, startedAt)
    // When another computer has taken over the run meanwhile, this finds it out, and `isStopped` throws below.
    await drive.check().catch(() => {})
    if (isReworking) await ignoreMasses(tree, { say: line => tracker.info(line) })

    const ownFiles = await ownFilesOf(turn, changedBefore)
    const talk: Talk = {
      ...turn,
      ownFiles,
      replyText: more => [replies.reply(), more, describeOutside(outside)].filter(Boolean).join('\n\n'),
      reply(reply) {
        const { tokens } = tracker
        tracker.tokens = 0
        const spent = { costUsd: answer.costUsd, tokens, sessionId: answer.sessionId }
        logReply(record, drive.run, row, task, { to: messages, ...reply, ...spent })
        patchCost(record, drive.run)
      },
    }

    const { subject, question, ...outcome } = parseOutcome(answer.text)
    const isUnclear = isReworking && !subject && !question && !(await isUntouched(tree, head, changedBefore))
    // Searched also when the agent asks something: it may have committed by itself, and such a commit is undone then.
    const leak = isReworking
      ? leakReason(await leaksIn(tree, drive, head, ownFiles ? { paths: ownFiles } : {}))
      : null
    const blocked =
      outcome.blocked ??
      (isUnclear ? 'It didn’t say whether the change is finished.' : null) ??
      (question ? null : leak)

    if (isStopped(drive) || !answer.ok || blocked) {
      await breakOff(talk, answer, blocked)
    } else if (question) {
      tracker.info(`? ${label} · ${AGENT_PRODUCT[answer.engine]} asks: ${question}`)
      talk.reply({ kind: 'question', text: talk.replyText(question), question })
    } else {
      await conclude(talk, subject)
    }
  })
}

/** Notes in the log, and so in `task.rework`, how the folder is before the agent changes the finished task once more. */
async function beginRework(
  record: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
  task: TaskRow,
): Promise<void> {
  const changedBefore = await tree.changedFiles()
  const headBefore = await tree.head()
  log(record, drive.run, {
    type: 'rework-start',
    ...ofPhase(row),
    task: task.vaskId,
    others: changedBefore,
    head: headBefore,
  })
}

/** Answers `ownFiles` of the talk. `changedBefore` are the files that were changed before the rework began. */
async function ownFilesOf(
  { tree, row, task, tracker, head }: Pick<Talk, 'tree' | 'row' | 'task' | 'tracker' | 'head'>,
  changedBefore: readonly string[],
): Promise<string[] | null> {
  const isHalfDone = (other: TaskRow) => other !== task && other.startedAt !== null && !closed(other.status)
  if (!changedBefore.length || !row.tasks.some(isHalfDone)) return null
  const isAgents = (path: string) => !changedBefore.includes(path) || tracker.files.has(path)
  return (await tree.changedFiles(head)).filter(isAgents)
}

/** Asks the task's agent. Only for a rework it may change files. */
async function askAbout(
  turn: Omit<Talk, 'ownFiles' | 'replyText' | 'reply'>,
  onEvent: (event: TurnEvent) => void,
): Promise<Answer> {
  const { record, drive, tree, task, messages, tracker, label, isReworking, head } = turn
  const { sessionId, model, commit } = task
  const unfinished = task.status !== 'done'
  const change = isReworking || !commit ? null : await tree.show(commit)
  const promptFor = ({ resumed }: { resumed: boolean }) =>
    talkPrompt({ task, messages: asInput(messages), commit, change, resumed, unfinished })
  const runTurn = isReworking ? askToTheEnd : askInTerminal
  return runTurn(
    record,
    drive,
    tree,
    tracker,
    () => ({
      ...(isReworking ? TASK_TURN : { ...TALK_TURN, writes: [] }),
      purpose: isReworking ? 'rework' : 'talk',
      taskId: task.apiId,
      integrations: isReworking ? 'task' : 'plan',
      question: messages.map(({ id }) => id),
      head,
      prompt: promptFor({ resumed: sessionId !== null }),
      anew: promptFor({ resumed: false }),
      appendSystemPrompt: isReworking ? REWORK_PROTOCOL : TALK_PROTOCOL,
      activity: ({ name }) => `${label} · ${name} is ${isReworking ? 'reworking the task' : 'replying'}…`,
      onEvent,
    }),
    { label, conversation: sessionId ? { id: sessionId, model } : null, brief: 'task' },
  )
}

/** Ends a turn that was stopped, has failed or is blocked. What was changed goes into git's stash. */
async function breakOff(talk: Talk, { ok, error }: Answer, blocked: string | null): Promise<void> {
  const { record, drive, tree, row, tracker, label, isReworking, ownFiles, replyText, reply } = talk
  const { env } = drive
  const name = `${label} rework (not committed)`
  const stashRework = () =>
    ownFiles ? tree.stash(name, ownFiles) : stashPhaseWork(phaseTarget(record, row), name, { env })
  const stash = isReworking ? await stashRework().catch(() => null) : null
  if (stash) tracker.info('  · the unfinished rework is in git stash')
  const withStash = (text: string) =>
    stash ? `${text}\n\nThe unfinished rework is in git stash: “${stash}”.` : text

  if (isStopped(drive)) {
    tracker.info('  ✗ stopped')
    reply({ kind: 'stopped', text: withStash('Stopped before it answered.') })
  } else if (ok) {
    tracker.info(`  ✗ blocked: ${blocked}`)
    reply({ kind: 'blocked', text: withStash(replyText(`${blocked}`)) })
  } else {
    tracker.info(`  ✗ ${error}`)
    reply({ kind: 'failed', text: withStash(`It didn’t finish: ${error}`) })
  }
}

/** Ends a turn that has gone well: commits the rework, if there is one. */
async function conclude(talk: Talk, subject: string | null): Promise<void> {
  const { record, row, task, messages, tracker, label, isReworking, replyText, reply } = talk
  const commitOrError = isReworking ? await commitRework(talk, subject).catch(messageOf) : null
  if (typeof commitOrError === 'string') {
    tracker.info(`  ✗ couldn’t commit: ${commitOrError}`)
    reply({ kind: 'failed', text: replyText(`Plovin couldn’t commit the rework: ${commitOrError}`) })
    return
  }

  const commit = commitOrError
  const kind = replyKind(messages, commit !== null)
  if (!commit) {
    tracker.info(`✓ ${kind === 'noted' ? 'noted' : 'answered'} · no code changes`)
    reply({ kind, text: replyText() })
    return
  }
  tracker.info(
    `✓ ${label} reworked · ${plural(commit.files.length, 'file')} · +${commit.additions} −${commit.deletions}`,
  )
  const files = [...new Set([...task.files, ...filesOfProduct(commit.files)])]
  reply({ kind, text: replyText(), commit: kind === 'changed' ? commitInfo(commit) : null, files })
  syncTask(record, task, { filesChanged: files })
  outdateReport(row)
}

const commitRework = (
  { record, drive, tree, row, task, messages, tracker, label, ownFiles, head }: Talk,
  subject: string | null,
) =>
  commitWork(record, drive, tree, row, tracker, {
    subject: reworkSubject(task, subject),
    body: [
      `Rework of VASK task ${task.vaskId} — ${task.title}, as the user asked:`,
      ...messages.map(({ text }) => `- ${oneLine(text, LONGEST_QUOTE)}`),
    ].join('\n'),
    task: { id: task.vaskId, label },
    since: head,
    ...(ownFiles && { paths: ownFiles }),
  })
