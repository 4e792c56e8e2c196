// Builds one task: an agent works on the phase's branch, hears what the user writes meanwhile, and its last line decides
// whether the work is committed, waits for an answer, or can't go on.

import { AGENT_PRODUCT, type TurnTracker } from '../../../agents'
import { findPhaseCommit, pushPhase, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { oneLine, plural } from '../../common/text'
import type { Answer, Ask, Conversation } from '../../common/turn'
import { messageOf } from '../../common/work'
import { liveMessage } from '../agent/messages'
import { type AgentOutcome, parseOutcome, replyText } from '../agent/outcome'
import { commitSubject } from '../agent/subjects'
import { resumePrompt, TASK_PROTOCOL, type TaskRequest, taskPrompt } from '../agent/task-prompt'
import { TASK_TURN } from '../agent/tools'
import { COMMIT_STEP } from '../phases/fold'
import type { LiveTurn, Stage06Memory } from '../phases/memory'
import type { PhaseRow, StepChip, TaskMessage, TaskOutcome, TaskRow } from '../phases/records'
import { patchCost, syncTask } from '../phases/service'
import { closed } from '../phases/standing'
import { log, ofPhase, store } from '../phases/store'
import { taskLines, termKey } from '../phases/terminal'
import { asInput, commitInfo, isMeta, phaseNotes, queued, replyKind, stepsOf } from '../phases/threads'
import { phaseTarget, updatePrBody } from '../pull-request/open'
import { taskLabel, taskName } from '../tasks/ids'
import { writeTaskStatus } from '../tasks/status'
import { commitWork, recordCommit } from './commit'
import { designOf, documentsIn } from './documents'
import { askInTerminal, isStopped, withTerminal, workOn } from './frame'
import { logReply, replyCollector } from './reply'

const NEXT_TASKS = 6
const LONGEST_WORDS = 300

/** What every step of a task's turn needs. */
interface TaskTurn {
  r: Stage06Memory
  drive: Drive
  tree: Tree
  row: PhaseRow
  task: TaskRow
  tracker: TurnTracker
  label: string
  /** In the agent's words. */
  said: ReturnType<typeof replyCollector>
  /** The messages that the agent has got. */
  handled: Set<TaskMessage>
  showSteps(committing: StepChip['status']): void
}

/** `asked` are messages that the agent goes on with, where it has stopped. */
export async function runTask(
  r: Stage06Memory,
  drive: Drive,
  tree: Tree,
  row: PhaseRow,
  task: TaskRow,
  asked: readonly TaskMessage[] = [],
): Promise<TaskOutcome> {
  if (!asked.length && (await isCommitted(r, drive, row, task))) return 'done'
  const { number: phase } = row.api
  const { vaskId, sessionId, model, steps: before } = task
  const conversation = asked.length && sessionId ? { id: sessionId, model } : null
  const scene = {
    key: termKey(phase, vaskId),
    focus: { phase, task: vaskId },
    earlier: conversation ? await taskLines(r, phase, vaskId) : [],
    tell: tellSteps(r, task),
  }
  return withTerminal(r, drive, tree, scene, async tracker => {
    const heard = new Map<string, TaskMessage>()
    const turn: TaskTurn = {
      ...{ r, drive, tree, row, task, tracker },
      label: taskLabel(task),
      said: replyCollector(heard),
      handled: new Set(),
      showSteps(committing) {
        const earlier = conversation && !tracker.steps.length ? before.filter(isOwnStep) : []
        const done = earlier.map(step =>
          committing === 'done' ? { ...step, status: 'done' as const } : step,
        )
        task.steps = done.length
          ? [...done, { ...COMMIT_STEP, status: committing }]
          : stepsOf(tracker, committing)
        store.emit(r)
      },
    }
    const started = Date.now()
    const head = await tree.head()
    try {
      const work = await askForTask(turn, conversation, asked, heard)
      // Whoever has the run now must not find a commit of ours behind theirs.
      await drive.check().catch(() => {})
      const end = endOf(work, isStopped(drive), await isUntouched(tree, head))
      const result = { ...work, ...end, durationMs: Date.now() - started }
      return end.outcome === 'done' ? await commitTask(turn, result, head) : stopTask(turn, result)
    } catch (error) {
      for (const message of turn.handled) if (message.status === 'sent') message.status = 'queued'
      throw error
    }
  })
}

const isOwnStep = ({ key }: StepChip) => key !== COMMIT_STEP.key

/** The application has ended right behind the task's commit. */
async function isCommitted(r: Stage06Memory, drive: Drive, row: PhaseRow, task: TaskRow): Promise<boolean> {
  if (!task.startedAt) return false
  const { run, env } = drive
  const target = phaseTarget(r, row)
  const found = await findPhaseCommit(target, { task: taskLabel(task) }, { env })
  if (!found) return false
  if (!row.commits.some(({ sha }) => sha === found.sha)) {
    const pushError = await pushPhase(target, { env })
    const commit = { ...found, pushed: !pushError }
    recordCommit(r, run, row, { commit, pushError }, { task: task.vaskId })
  }
  const files = found.files.filter(path => !isMeta(path))
  logEnd(r, drive, row, task, { outcome: 'done', files, commit: found.sha })
  return true
}

/** Whenever they have changed. */
function tellSteps(r: Stage06Memory, task: TaskRow) {
  let told = JSON.stringify(task.steps)
  return ({ files }: TurnTracker) => {
    const now = JSON.stringify(task.steps)
    if (now === told) return
    told = now
    syncTask(r, task, { filesChanged: withoutMeta(files) })
  }
}

const withoutMeta = (files: Iterable<string>) => [...files].filter(path => !isMeta(path))

// ── The agent ────────────────────────────────────────────────────────────────────────────────────────────────────

interface Work {
  answer: Answer
  costUsd: number
  /** All that the agent has said. */
  text: string
}

/** One turn, and another one for as long as there are messages that it couldn't hear while it was at work. */
async function askForTask(
  turn: TaskTurn,
  resumed: Conversation | null,
  asked: readonly TaskMessage[],
  heard: Map<string, TaskMessage>,
): Promise<Work> {
  const { r, drive, tree, row, task, tracker, label, said, handled } = turn
  const promptOf = await taskPrompts(turn, task.startedAt ? { reason: task.reason } : undefined)
  let messages = asked.length ? asked : queued(task)
  log(r, drive.run, { type: 'task-start', ...ofPhase(row), task: task.vaskId })
  turn.showSteps('pending')
  syncTask(r, task)

  const live: LiveTurn = { phase: row.api.number, task: task.vaskId, say: null }
  const take = (message: TaskMessage) => {
    message.status = 'sent'
    handled.add(message)
  }
  const onSay: Ask['onSay'] = say => {
    live.say =
      say &&
      (message => {
        const text = liveMessage(message)
        if (!say(text)) return false
        heard.set(text, message)
        take(message)
        return true
      })
    workOn(r, { liveInput: say !== null })
  }

  r.live = live
  workOn(r, { phase: live.phase, task: live.task, planning: false, talking: false, liveInput: false })
  let conversation = resumed
  let costUsd = 0
  const texts: string[] = []
  try {
    for (;;) {
      for (const message of messages) take(message)
      if (messages.length) said.startNow()
      const word = conversation === resumed ? 'reply' : 'message'
      const doing = conversation ? `reading your ${word}` : 'reading the task'
      const answer = await askInTerminal(
        r,
        drive,
        tree,
        tracker,
        () => ({
          ...TASK_TURN,
          purpose: 'task',
          taskId: task.apiId,
          integrations: 'task',
          ...promptOf(messages, conversation),
          appendSystemPrompt: TASK_PROTOCOL,
          activity: ({ name }) => `${label} · ${name} is ${doing}…`,
          onEvent: said.feed,
          onSay,
        }),
        { label, conversation, onSteps: () => turn.showSteps('pending') },
      )
      costUsd += answer.costUsd
      texts.push(answer.text)
      for (const message of heard.values())
        if (!said.read.has(message)) {
          message.status = 'queued'
          handled.delete(message)
        }
      heard.clear()
      const sessionId = answer.sessionId ?? conversation?.id
      const work = { answer: { ...answer, sessionId: sessionId ?? null }, costUsd, text: texts.join('\n\n') }
      if (!answer.ok || !sessionId || isStopped(drive)) return work
      await store.readOn(r, drive.run)
      messages = queued(task)
      if (!messages.length) return work
      conversation = { id: sessionId, model: answer.model }
    }
  } finally {
    if (r.live === live) r.live = null
  }
}

/** Each turn has the whole task at hand too, in case that the agent's session is gone. */
async function taskPrompts({ r, tree, row, task }: TaskTurn, stopped: TaskRequest['stopped']) {
  const documents = await documentsIn(tree.path, r.project)
  const at = row.tasks.indexOf(task)
  const request = {
    project: r.project.name,
    phase: row.api,
    task,
    done: row.tasks.filter(({ status }) => status === 'done').map(taskName),
    next: row.tasks
      .slice(at + 1)
      .filter(({ status }) => !closed(status))
      .slice(0, NEXT_TASKS)
      .map(taskName),
    notes: phaseNotes(row, task),
  }
  return (
    written: readonly TaskMessage[],
    conversation: Conversation | null,
  ): Pick<Ask, 'prompt' | 'anew'> => {
    const messages = asInput(written)
    const whole: Ask['prompt'] = kit =>
      taskPrompt({
        ...request,
        design: designOf(documents, kit),
        messages,
        stopped: stopped ?? (conversation ? { reason: null } : undefined),
      })
    return conversation ? { prompt: resumePrompt(task, messages), anew: whole } : { prompt: whole }
  }
}

// ── The end of its turn ──────────────────────────────────────────────────────────────────────────────────────────

interface End {
  outcome: TaskOutcome
  /** Why it has stopped, or what the agent asks. */
  reason: string | null
  subject: AgentOutcome['subject']
}

type Result = Work & End & { durationMs: number }

const isUntouched = async (tree: Tree, head: string | null): Promise<boolean> =>
  (await tree.changed(head)).every(isMeta)

/** An agent that just stops, with nothing to show for it, has not done its task. */
export function endOf(
  { answer: { ok, error }, text }: Pick<Work, 'text'> & { answer: Pick<Answer, 'ok' | 'error'> },
  stopped: boolean,
  untouched: boolean,
): End {
  const { subject, blocked, question } = parseOutcome(text)
  const end = (outcome: TaskOutcome, reason: string | null): End => ({ outcome, reason, subject })
  if (stopped) return end('stopped', 'Stopped before it finished.')
  if (!ok) return end('failed', error ?? 'The agent’s turn failed.')
  if (blocked) return end('blocked', blocked)
  if (question) return end('question', question)
  if (subject || !untouched) return end('done', null)
  const words = replyText(text).split('\n\n').at(-1)
  return end('blocked', oneLine(words, LONGEST_WORDS) || 'The agent ended without changing anything.')
}

const FAILED_WITH: Partial<Record<TaskOutcome, string>> = { blocked: 'is blocked', failed: 'failed' }

function stopTask(turn: TaskTurn, { answer, ...end }: Result): TaskOutcome {
  const { r, drive, row, task, tracker, label, said, handled } = turn
  const { outcome, reason } = end
  const to = [...handled]
  const { sessionId } = answer
  const isAsked = outcome === 'question'
  task.steps = task.steps.map(step => (step.status === 'active' ? { ...step, status: 'pending' } : step))
  if (isAsked) tracker.info(`? ${label} · ${AGENT_PRODUCT[answer.engine]} asks: ${reason}`)
  logEnd(r, drive, row, task, {
    ...answer,
    ...end,
    files: withoutMeta(tracker.files),
    tracker,
  })
  if (outcome === 'stopped') for (const message of to) message.status = 'queued'
  else if (isAsked || to.length) {
    // Its last words may be the reason.
    const words = outcome === 'failed' ? '' : said.reply()
    const text = words.endsWith(`${reason}`) ? words : [words, reason].filter(Boolean).join('\n\n')
    const kind = isAsked ? 'question' : outcome === 'blocked' ? 'blocked' : 'failed'
    logReply(r, drive.run, row, task, { to, kind, text, question: isAsked ? reason : null, sessionId })
  }
  syncTask(r, task, { filesChanged: task.files })
  const what = FAILED_WITH[outcome]
  if (what) {
    r.error = `${label} ${what}: ${reason}`
    r.recovery = { kind: 'task', phase: row.api.number, task: task.vaskId }
  }
  updatePrBody(r, row)
  return outcome
}

async function commitTask(turn: TaskTurn, result: Result, head: string | null): Promise<TaskOutcome> {
  const { r, drive, tree, row, task, tracker, label, said, handled } = turn
  tracker.completeSteps()
  turn.showSteps('active')
  workOn(r, { activity: `${label} · Committing…` })
  await writeTaskStatus(tree.path, task, 'done').catch(() => {})
  const made = await commitWork(r, drive, tree, row, tracker, {
    subject: commitSubject(task, result.subject),
    body: [`VASK task ${task.vaskId} — ${task.title}`, task.file].filter(Boolean).join('\n'),
    task: { id: task.vaskId, label },
    since: head,
  }).catch((error: unknown) => messageOf(error))
  if (typeof made === 'string')
    return stopTask(turn, { ...result, outcome: 'failed', reason: `Couldn’t commit: ${made}` })

  const files = withoutMeta(made?.files ?? tracker.files)
  const isReviewed = r.options.stopAfterTask || r.pausing
  const facts = [
    `✓ ${label} done`,
    plural(files.length, 'file'),
    made && `+${made.additions} −${made.deletions}`,
    isReviewed && 'waiting for your review',
  ]
  tracker.info(facts.filter(Boolean).join(' · '))
  turn.showSteps('done')
  const { answer, text, costUsd, durationMs } = result
  const commit = made?.sha ?? null
  logEnd(r, drive, row, task, { ...answer, outcome: 'done', costUsd, durationMs, files, commit, tracker })
  const to = [...handled]
  if (to.length) {
    const kind = replyKind(to, made !== null)
    logReply(r, drive.run, row, task, {
      to,
      kind,
      text: said.reply() || replyText(text),
      commit: kind === 'changed' ? commitInfo(made) : null,
      sessionId: answer.sessionId,
    })
  }
  if (isReviewed) log(r, drive.run, { type: 'checkpoint', ...ofPhase(row), task: task.vaskId })
  const { pr } = row
  syncTask(r, task, {
    filesChanged: files,
    ...(pr && { pullRequest: { number: pr.number, url: pr.url, state: pr.state } }),
  })
  updatePrBody(r, row)
  return 'done'
}

interface Ended {
  outcome: TaskOutcome
  reason?: string | null
  costUsd?: number
  durationMs?: number
  files: string[]
  commit?: string | null
  model?: string | null
  sessionId?: string | null
  tracker?: TurnTracker
}

function logEnd(
  r: Stage06Memory,
  { run }: Drive,
  row: PhaseRow,
  task: TaskRow,
  { outcome, reason = null, costUsd = 0, durationMs = 0, files, commit = null, tracker, ...rest }: Ended,
): void {
  const { model = null, sessionId = null } = rest
  const end = { outcome, reason, costUsd, durationMs, files, commit, model, sessionId }
  log(r, run, { type: 'task-end', ...ofPhase(row), task: task.vaskId, tokens: tracker?.tokens ?? 0, ...end })
  // The screen adds those of the turn under way.
  if (tracker) tracker.tokens = 0
  patchCost(r, run)
}
