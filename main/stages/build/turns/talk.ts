// The user writes about a task: its agent answers, takes note, or changes once more what is done.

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

interface Talk {
  record: Stage06Memory
  drive: Drive
  tree: Tree
  row: PhaseRow
  task: TaskRow
  messages: readonly TaskMessage[]
  tracker: TurnTracker
  label: string
  /** The agent is to change files. */
  reworks: boolean
  /** The last commit before. */
  head: string | null
  /** The files that it has changed, while another task's half-done work lies beside them. Null: all are its own. */
  own: string[] | null
  /** What the agent has said, and something behind it. */
  words(more?: string): string
  reply(given: Omit<NewReply, 'to'>): void
}

/** Whatever comes of it stands in the task's conversation. */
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
  const reworks = isRework(messages)
  const scene = {
    key: termKey(phase, vaskId),
    focus: { phase, task: vaskId },
    earlier: await taskLines(record, phase, vaskId),
  }
  updateWorking(record, { phase, task: vaskId, planning: false, talking: true, liveInput: false })
  await withTerminal(record, drive, tree, scene, async tracker => {
    const about = messages.length === 1 ? 'your message' : `your ${messages.length} messages`
    tracker.info(`● ${reworks ? 'Rework' : 'Reply'} — ${about}`)
    const said = replyCollector()
    said.startNow()
    if (reworks && !task.rework) {
      const begun = { others: await tree.changedFiles(), head: await tree.head() }
      log(record, drive.run, { type: 'rework-start', ...ofPhase(row), task: vaskId, ...begun })
    }
    const rework = reworks ? task.rework : null
    const before = rework?.others ?? []
    // The application may have ended right behind the commit, and that on another computer.
    const begunAt = rework?.head && (await tree.show(rework.head)) ? rework.head : null
    const head = begunAt ?? (await tree.head())
    const turn = { record, drive, tree, row, task, messages, tracker, label, reworks, head }
    const started = Date.now()
    const answer = await askAbout(turn, said.feed)
    const outside = await writtenOutside(tree, tracker, started)
    await drive.check().catch(() => {})
    if (reworks) await ignoreMasses(tree, { say: line => tracker.info(line) })
    const isBegun = (other: TaskRow) => other !== task && other.startedAt && !closed(other.status)
    const others = new Set(before)
    const isOwn = (path: string) => !others.has(path) || tracker.files.has(path)
    const own =
      before.length && row.tasks.some(isBegun) ? (await tree.changedFiles(head)).filter(isOwn) : null
    const talk: Talk = {
      ...turn,
      own,
      words: more => [said.reply(), more, describeOutside(outside)].filter(Boolean).join('\n\n'),
      reply(given) {
        const { tokens } = tracker
        tracker.tokens = 0
        const spent = { costUsd: answer.costUsd, tokens, sessionId: answer.sessionId }
        logReply(record, drive.run, row, task, { to: messages, ...given, ...spent })
        patchCost(record, drive.run)
      },
    }
    const { subject, question, ...end } = parseOutcome(answer.text)
    const isHalf = reworks && !subject && !question && !(await isUntouched(tree, head, before))
    // Also of what waits for an answer: the agent may have committed it.
    const leak = reworks && leakReason(await leaksIn(tree, drive, head, own ? { paths: own } : {}))
    const blocked =
      end.blocked ??
      (isHalf ? 'It didn’t say whether the change is finished.' : null) ??
      (question ? null : leak || null)
    if (isStopped(drive) || !answer.ok || blocked) {
      await breakOff(talk, answer, blocked)
    } else if (question) {
      tracker.info(`? ${label} · ${AGENT_PRODUCT[answer.engine]} asks: ${question}`)
      talk.reply({ kind: 'question', text: talk.words(question), question })
    } else {
      await conclude(talk, subject)
    }
  })
}

async function askAbout(
  turn: Omit<Talk, 'own' | 'words' | 'reply'>,
  onEvent: (event: TurnEvent) => void,
): Promise<Answer> {
  const { record, drive, tree, task, messages, tracker, label, reworks, head } = turn
  const { sessionId, model, commit } = task
  const unfinished = task.status !== 'done'
  const change = reworks || !commit ? null : await tree.show(commit)
  const promptFor = (resumed: boolean) =>
    talkPrompt({ task, messages: asInput(messages), commit, change, resumed, unfinished })
  return (reworks ? askToTheEnd : askInTerminal)(
    record,
    drive,
    tree,
    tracker,
    () => ({
      ...(reworks ? TASK_TURN : { ...TALK_TURN, writes: [] }),
      purpose: reworks ? 'rework' : 'talk',
      taskId: task.apiId,
      integrations: reworks ? 'task' : 'plan',
      question: messages.map(({ id }) => id),
      head,
      prompt: promptFor(sessionId !== null),
      anew: promptFor(false),
      appendSystemPrompt: reworks ? REWORK_PROTOCOL : TALK_PROTOCOL,
      activity: ({ name }) => `${label} · ${name} is ${reworks ? 'reworking the task' : 'replying'}…`,
      onEvent,
    }),
    { label, conversation: sessionId ? { id: sessionId, model } : null, brief: 'task' },
  )
}

async function breakOff(talk: Talk, { ok, error }: Answer, blocked: string | null): Promise<void> {
  const { record, drive, tree, row, tracker, label, reworks, own, words, reply } = talk
  const { env } = drive
  const name = `${label} rework (not committed)`
  const keepApart = () =>
    own ? tree.stash(name, own) : stashPhaseWork(phaseTarget(record, row), name, { env })
  const stash = reworks ? await keepApart().catch(() => null) : null
  if (stash) tracker.info('  · the unfinished rework is in git stash')
  const kept = (text: string) =>
    stash ? `${text}\n\nThe unfinished rework is in git stash: “${stash}”.` : text
  if (isStopped(drive)) {
    tracker.info('  ✗ stopped')
    reply({ kind: 'stopped', text: kept('Stopped before it answered.') })
  } else if (ok) {
    tracker.info(`  ✗ blocked: ${blocked}`)
    reply({ kind: 'blocked', text: kept(words(`${blocked}`)) })
  } else {
    tracker.info(`  ✗ ${error}`)
    reply({ kind: 'failed', text: kept(`It didn’t finish: ${error}`) })
  }
}

async function conclude(talk: Talk, subject: string | null): Promise<void> {
  const { record, row, task, messages, tracker, label, reworks, words, reply } = talk
  const made = reworks ? await commitRework(talk, subject).catch(messageOf) : null
  if (typeof made === 'string') {
    tracker.info(`  ✗ couldn’t commit: ${made}`)
    reply({ kind: 'failed', text: words(`Plovin couldn’t commit the rework: ${made}`) })
    return
  }
  const kind = replyKind(messages, made !== null)
  if (!made) {
    tracker.info(`✓ ${kind === 'noted' ? 'noted' : 'answered'} · no code changes`)
    reply({ kind, text: words() })
    return
  }
  tracker.info(
    `✓ ${label} reworked · ${plural(made.files.length, 'file')} · +${made.additions} −${made.deletions}`,
  )
  const files = [...new Set([...task.files, ...filesOfProduct(made.files)])]
  reply({ kind, text: words(), commit: kind === 'changed' ? commitInfo(made) : null, files })
  syncTask(record, task, { filesChanged: files })
  outdateReport(row)
}

const commitRework = (
  { record, drive, tree, row, task, messages, tracker, label, own, head }: Talk,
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
    ...(own && { paths: own }),
  })
