// Handles one turn of a conversation with an AI teammate: posts the person's message, has the teammate answer, and does what follows from
// both.

import { fail, ok, type Result } from '../../core/result'
import { retry } from '../../core/retry'
import { serialized } from '../../git'
import { activeWorkspaceId, idempotent, inWorkspace, mayHaveArrived } from '../../session'
import { pad2 } from '../../stages/common/record'
import { DEFAULT_WAIT, notifyTeammateReply, notifyWaitingHuman, settleTalk } from '../notices'
import type { TalkActivity, TalkThread, TalkThreadMessage, Teammate } from '../records'
import { crewOverview, patchAssignment, reply, resetThread, send, thread } from '../teammates'
import { answerOf } from './answer'
import { approvableNow, recordHumanApproval } from './approval'
import { humanAskedToApprove, humanAskedToWait } from './asked'
import { liveAssignment, type TalkAssignment } from './briefing'
import type { TalkAnswer } from './notes'
import { notesOn, withNotes } from './notes'
import { forgetSessions } from './sessions'
import { takeApproval, takeWaitOnHuman } from './wait-line'

const MOST_ATTEMPTS = 3
const PAUSE_MS = 2000

interface TalkOptions {
  onActivity?: (activity: TalkActivity) => void
  /** A person has written the message at the window. Only then can it lead to an approval. */
  person?: boolean
  signal?: AbortSignal
}

/** The turns that are under way, each with its workspace. */
const runningTurns = new Map<AbortController, string | null>()

/**
 * Stops all conversations, or those of one workspace. Called when the application ends, when somebody else signs in, and when the user loses a
 * workspace.
 */
export function stopTalking(workspaceId?: string): void {
  for (const [turn, workspace] of runningTurns) {
    if (!workspaceId || workspace === workspaceId) turn.abort()
  }
}

/** Turns with the same teammate are taken one after the other. */
export async function talkTurn(
  teammateId: string,
  text: string,
  { onActivity = () => {}, person = false, signal }: TalkOptions = {},
): Promise<Result<TalkThread>> {
  if (typeof text !== 'string' || !text.trim()) return fail('validation_failed', 'Write a message.')
  return untilStopped(
    stop =>
      serialized(`talk ${teammateId}`, () =>
        takeTurn(teammateId, text.trim(), { onActivity, person, signal: stop }),
      ),
    signal,
  )
}

/** Runs something that ends when `signal` or `stopTalking` ends it. */
async function untilStopped<T>(run: (stop: AbortSignal) => Promise<T>, signal?: AbortSignal): Promise<T> {
  const controller = new AbortController()
  const workspaceId = activeWorkspaceId()
  runningTurns.set(controller, workspaceId)
  try {
    const stop = AbortSignal.any([controller.signal, ...(signal ? [signal] : [])])
    return await inWorkspace(workspaceId, () => run(stop))
  } finally {
    runningTurns.delete(controller)
  }
}

async function assignmentOf(teammateId: string): Promise<Result<TalkAssignment | null>> {
  const overview = await crewOverview()
  if (!overview.ok) return overview
  const teammate = overview.data.teammates.find(({ id }) => id === teammateId)
  return ok(teammate ? liveAssignment(teammate, overview.data) : null)
}

/** Number of the teammate's stage, if that can be approved now. Null: it can't. */
export async function stageInReview(teammateId: string): Promise<Result<number | null>> {
  const found = await assignmentOf(teammateId)
  if (!found.ok) return found
  return ok(found.data && (await approvableNow(found.data)) ? found.data.stageNumber : null)
}

/** Asks for an approval after a click on a button, for when the teammate hasn't understood that the person approves. */
export const approveStageOf = (teammateId: string): Promise<Result<unknown>> =>
  untilStopped(async stop => {
    const found = await assignmentOf(teammateId)
    if (!found.ok) return found
    if (!found.data) return fail('not_found', 'This teammate is on no stage now.')
    return recordHumanApproval(found.data, null, await approvableNow(found.data), stop)
  })

const STOPPED = fail('canceled', 'The conversation was stopped.')

async function takeTurn(
  teammateId: string,
  text: string,
  { onActivity, person, signal }: Required<TalkOptions>,
): Promise<Result<TalkThread>> {
  if (signal.aborted) return STOPPED
  // What can fail is done before the message is posted: after a failure, the person sends it again.
  const [threadBefore, overview] = await Promise.all([thread(teammateId), crewOverview()])
  // The thread of a missing teammate is missing, too. The user is told of the teammate, unless the id was no id at all.
  if (!threadBefore.ok && threadBefore.error.code === 'validation_failed') return threadBefore
  if (!overview.ok) return overview
  const teammate = overview.data.teammates.find(({ id }) => id === teammateId)
  if (!teammate) return fail('not_found', 'Teammate not found.')
  if (!threadBefore.ok) return threadBefore
  if (person) settleTalk(teammate)

  const earlier = threadBefore.data.messages
  const posted = await send(teammateId, text)
  if (!posted.ok) return posted

  const assignment = liveAssignment(teammate, overview.data)
  onActivity({ phase: 'thinking' })
  // Read before the agent's answer, which takes minutes: the person means what they have seen until now.
  const approvableMark = assignment && person ? await approvableNow(assignment) : null
  const answer = await answerOf({
    teammate,
    assignment,
    team: overview.data.assignments,
    message: posted.data,
    earlier,
    onActivity,
    signal,
  }).catch(failedAnswer)
  if (signal.aborted) return STOPPED

  const { text: textWithoutApproval, approves: agentSaysApproved } = takeApproval(answer.text)
  // It is enough if either the agent or the application has understood it so: the person has to confirm it anyway.
  const approves = person && (agentSaysApproved || humanAskedToApprove(text))
  const { text: replyText, reason: agentsReason } = takeWaitOnHuman(textWithoutApproval)
  const notes = notesOn(answer)
  /** Why the teammate waits for a person. Null: it doesn't. */
  let waitReason: string | null = null
  if (assignment && approves) notes.push(await approvalNote(teammate, assignment, approvableMark, signal))
  else waitReason = agentsReason ?? (humanAskedToWait(text) ? DEFAULT_WAIT : null)
  if (signal.aborted) return STOPPED
  if (waitReason) await waitOnHuman(teammate, assignment, waitReason)

  const words = withNotes(replyText, notes)
  const replied = await postReply(teammateId, words, posted.data.id)
  if (!waitReason) notifyTeammateReply(teammate, words, assignment ?? {})
  return threadNow(teammateId, [...earlier, posted.data, replied])
}

const failedAnswer = (error: Error): TalkAnswer => {
  console.error('[plovin] A teammate couldn’t answer:', error)
  return { text: `I couldn’t answer: ${error.message}`, published: [], refused: [], dropped: [] }
}

async function approvalNote(
  teammate: Teammate,
  assignment: TalkAssignment,
  approvableMark: string | null,
  signal: AbortSignal,
): Promise<string> {
  const approved = await recordHumanApproval(assignment, teammate, approvableMark, signal)
  return approved.ok
    ? `Recorded your approval of stage ${pad2(assignment.stageNumber)}.`
    : `Couldn’t approve yet: ${approved.error.message}`
}

/**
 * Notes that the teammate waits for a person. Applications tell their users of waiting assignments, so a notice is only needed without one.
 */
async function waitOnHuman(
  teammate: Pick<Teammate, 'id' | 'name'>,
  assignment: Pick<TalkAssignment, 'id'> | null,
  reason: string,
): Promise<void> {
  const change = { status: 'waiting_on_human', waitingReason: reason, waitsFor: 'person' } as const
  const patched = assignment && (await patchAssignment(assignment.id, change))
  if (!patched?.ok) notifyWaitingHuman(teammate, reason)
}

/**
 * Posts the teammate's reply. It has taken minutes, so it is tried again after a lost connection. If that fails, the user still sees it.
 */
async function postReply(teammateId: string, text: string, answers: string): Promise<TalkThreadMessage> {
  const key = idempotent()
  const posted = await retry(() => reply(teammateId, text, answers, key), {
    afterAnswer: (posted, tries) =>
      !posted.ok && mayHaveArrived(posted.error) && tries < MOST_ATTEMPTS ? PAUSE_MS : null,
  })
  if (posted.ok) return posted.data
  const createdAt = new Date().toISOString()
  const id = `unsent:${createdAt}`
  return { id, threadId: teammateId, author: 'teammate', authorId: teammateId, text, answers, createdAt }
}

/**
 * The conversation as it is now. If it can't be read, or the reply couldn't be posted, what is known is shown instead of an error:
 * otherwise the person would send their message twice.
 */
async function threadNow(
  teammateId: string,
  knownMessages: readonly TalkThreadMessage[],
): Promise<Result<TalkThread>> {
  const current = await thread(teammateId)
  const last = knownMessages.at(-1)
  if (!current.ok) return ok({ messages: [...knownMessages] })
  return last?.id.startsWith('unsent:') ? ok({ messages: [...current.data.messages, last] }) : current
}

export async function resetTalk(teammateId: string): Promise<Result<TalkThread>> {
  const emptied = await resetThread(teammateId)
  if (emptied.ok) forgetSessions(teammateId)
  return emptied
}
