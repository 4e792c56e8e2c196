// The user writes about a task that is done: its agent answers, takes note, or changes it once more.

import { AGENT_PRODUCT } from '../../../agents'
import { type PhaseCommit, stashPhaseWork, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { oneLine, plural } from '../../common/text'
import { messageOf } from '../../common/work'
import { parseOutcome } from '../agent/outcome'
import { reworkSubject } from '../agent/subjects'
import { isRework, TALK_PROTOCOL, talkPrompt } from '../agent/talk-prompt'
import { TASK_PROTOCOL } from '../agent/task-prompt'
import { TALK_TURN, TASK_TURN } from '../agent/tools'
import type { Stage06Memory } from '../phases/memory'
import type { PhaseRow, TaskMessage, TaskRow } from '../phases/records'
import { patchCost, syncTask } from '../phases/service'
import { taskLines, termKey } from '../phases/terminal'
import { asInput, commitInfo, isMeta, replyKind } from '../phases/threads'
import { phaseTarget } from '../pull-request/open'
import { taskLabel } from '../tasks/ids'
import { commitWork, outdateReport } from './commit'
import { askInTerminal, isStopped, withTerminal, workOn } from './frame'
import { logReply, type NewReply, replyCollector } from './reply'

const LONGEST_QUOTE = 200

/** Whatever comes of it stands in the task's conversation. */
export async function talkTurn(
  r: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
  task: TaskRow,
  messages: readonly TaskMessage[],
): Promise<void> {
  const { run, env } = drive
  const { number: phase } = row.api
  const { vaskId, sessionId, model } = task
  const label = taskLabel(task)
  const reworks = isRework(messages)
  const conversation = sessionId ? { id: sessionId, model } : null
  const scene = {
    key: termKey(phase, vaskId),
    focus: { phase, task: vaskId },
    earlier: await taskLines(r, phase, vaskId),
  }
  for (const message of messages) message.status = 'sent'
  workOn(r, { phase, task: vaskId, planning: false, talking: true, liveInput: false })

  await withTerminal(r, drive, tree, scene, async tracker => {
    const about = messages.length === 1 ? 'your message' : `your ${messages.length} messages`
    tracker.info(`● ${reworks ? 'Rework' : 'Reply'} — ${about}`)
    const said = replyCollector()
    said.startNow()
    const head = await tree.head()
    const promptFor = (resumed: boolean) =>
      talkPrompt({ task, messages: asInput(messages), commit: task.commit, resumed })
    const answer = await askInTerminal(
      r,
      drive,
      tree,
      tracker,
      () => ({
        ...(reworks ? TASK_TURN : TALK_TURN),
        purpose: reworks ? 'rework' : 'talk',
        taskId: task.apiId,
        integrations: reworks ? 'task' : 'plan',
        prompt: promptFor(conversation !== null),
        anew: promptFor(false),
        appendSystemPrompt: reworks ? `${TASK_PROTOCOL}\n\n${TALK_PROTOCOL}` : TALK_PROTOCOL,
        activity: ({ name }) => `${label} · ${name} is ${reworks ? 'reworking the task' : 'replying'}…`,
        onEvent: said.feed,
        ...(!reworks && { writes: [] }),
      }),
      { label, conversation, brief: 'task' },
    )
    const reply = (given: Omit<NewReply, 'to'>) => {
      const { tokens } = tracker
      tracker.tokens = 0
      const spent = { costUsd: answer.costUsd, tokens, sessionId: answer.sessionId ?? sessionId }
      logReply(r, run, row, task, { to: messages, ...given, ...spent })
      patchCost(r, run)
    }
    const withReply = (text: string) => [said.reply(), text].filter(Boolean).join('\n\n')

    await drive.check().catch(() => {})
    const stopped = isStopped(drive)
    const { subject, blocked, question } = parseOutcome(answer.text)
    if (stopped || !answer.ok || blocked) {
      const keepApart = () =>
        stashPhaseWork(phaseTarget(r, row), `${label} rework (not committed)`, { env }).catch(() => null)
      const left = reworks ? await keepApart() : null
      const stash = left ? `\n\nThe unfinished rework is in git stash: ${left}` : ''
      if (left) tracker.info('  · the unfinished rework is in git stash')
      if (stopped) {
        tracker.info('  ✗ stopped')
        reply({ kind: 'stopped', text: `Stopped before it answered.${stash}` })
      } else if (answer.ok) {
        tracker.info(`  ✗ blocked: ${blocked}`)
        reply({ kind: 'blocked', text: withReply(`${blocked}${stash}`) })
      } else {
        tracker.info(`  ✗ ${answer.error}`)
        reply({ kind: 'failed', text: `It didn’t finish: ${answer.error}${stash}` })
      }
      return
    }
    if (question) {
      tracker.info(`? ${label} · ${AGENT_PRODUCT[answer.engine]} asks: ${question}`)
      reply({ kind: 'question', text: withReply(question), question })
      return
    }

    let made: PhaseCommit['commit'] = null
    if (reworks) {
      try {
        made = await commitWork(r, drive, tree, row, tracker, {
          subject: reworkSubject(task, subject),
          body: [
            `Rework of VASK task ${vaskId} — ${task.title}, as the user asked:`,
            ...messages.map(({ text }) => `- ${oneLine(text, LONGEST_QUOTE)}`),
          ].join('\n'),
          task: { id: vaskId, label },
          since: head,
        })
      } catch (error) {
        tracker.info(`  ✗ couldn’t commit: ${messageOf(error)}`)
        reply({ kind: 'failed', text: withReply(`Plovin couldn’t commit the rework: ${messageOf(error)}`) })
        return
      }
    }
    const kind = replyKind(messages, made !== null)
    tracker.info(
      made
        ? `✓ ${label} reworked · ${plural(made.files.length, 'file')} · +${made.additions} −${made.deletions}`
        : `✓ ${kind === 'noted' ? 'noted' : 'answered'} · no code changes`,
    )
    const files = made && [...new Set([...task.files, ...made.files.filter(path => !isMeta(path))])]
    reply({
      kind,
      text: said.reply(),
      commit: kind === 'changed' ? commitInfo(made) : null,
      ...(files && { files }),
    })
    if (files) syncTask(r, task, { filesChanged: files })
    if (made) outdateReport(row)
  })
}
