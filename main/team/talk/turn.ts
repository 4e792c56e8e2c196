// One turn of a conversation with an AI teammate: what the person says, what the teammate answers, and what comes of it.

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

const TRIES = 3
const PAUSE_MS = 2000

interface TalkOptions {
  onActivity?: (activity: TalkActivity) => void
  /** A person at the window says it: their words can lead to an approval. */
  person?: boolean
  signal?: AbortSignal
}

/** With the workspace of each. */
const turns = new Map<AbortController, string | null>()

/** At the end of the application, and when somebody else uses this computer, or its user was taken out of that workspace. */
export function stopTalking(workspaceId?: string): void {
  for (const [turn, workspace] of turns) {
    if (!workspaceId || workspace === workspaceId) turn.abort()
  }
}

/** Turns of one teammate come one after the other. */
export async function talkTurn(
  teammateId: string,
  text: string,
  { onActivity = () => {}, person = false, signal }: TalkOptions = {},
): Promise<Result<TalkThread>> {
  if (typeof text !== 'string' || !text.trim()) return fail('validation_failed', 'Write a message.')
  return untilStopped(
    stop =>
      serialized(`talk ${teammateId}`, () =>
        turn(teammateId, text.trim(), { onActivity, person, signal: stop }),
      ),
    signal,
  )
}

async function untilStopped<T>(run: (stop: AbortSignal) => Promise<T>, signal?: AbortSignal): Promise<T> {
  const controller = new AbortController()
  const workspaceId = activeWorkspaceId()
  turns.set(controller, workspaceId)
  try {
    const stop = AbortSignal.any([controller.signal, ...(signal ? [signal] : [])])
    return await inWorkspace(workspaceId, () => run(stop))
  } finally {
    turns.delete(controller)
  }
}

async function assignmentOf(teammateId: string): Promise<Result<TalkAssignment | null>> {
  const overview = await crewOverview()
  if (!overview.ok) return overview
  const teammate = overview.data.teammates.find(({ id }) => id === teammateId)
  return ok(teammate ? liveAssignment(teammate, overview.data) : null)
}

export async function stageInReview(teammateId: string): Promise<Result<number | null>> {
  const found = await assignmentOf(teammateId)
  if (!found.ok) return found
  return ok(found.data && (await approvableNow(found.data)) ? found.data.stageNumber : null)
}

/** Opens the question by a button: a teammate may not have understood that its person approves. */
export const approveStageOf = (teammateId: string): Promise<Result<unknown>> =>
  untilStopped(async stop => {
    const found = await assignmentOf(teammateId)
    if (!found.ok) return found
    if (!found.data) return fail('not_found', 'This teammate is on no stage now.')
    return recordHumanApproval(found.data, null, await approvableNow(found.data), stop)
  })

const STOPPED = fail('canceled', 'The conversation was stopped.')

async function turn(
  teammateId: string,
  text: string,
  { onActivity, person, signal }: Required<TalkOptions>,
): Promise<Result<TalkThread>> {
  if (signal.aborted) return STOPPED
  // All that can fail comes before the words are posted: whoever is told of a failure sends them again.
  const [before, overview] = await Promise.all([thread(teammateId), crewOverview()])
  if (!before.ok && before.error.code === 'validation_failed') return before
  if (!overview.ok) return overview
  const teammate = overview.data.teammates.find(({ id }) => id === teammateId)
  if (!teammate) return fail('not_found', 'Teammate not found.')
  if (!before.ok) return before
  if (person) settleTalk(teammate)
  const earlier = before.data.messages
  const posted = await send(teammateId, text)
  if (!posted.ok) return posted

  const assignment = liveAssignment(teammate, overview.data)
  onActivity({ phase: 'thinking' })
  const asked = assignment && person ? await approvableNow(assignment) : null
  const answer = await answerOf({
    teammate,
    assignment,
    team: overview.data.assignments,
    message: posted.data,
    earlier,
    onActivity,
    signal,
  }).catch(failed)
  if (signal.aborted) return STOPPED
  const passedOn = takeApproval(answer.text)
  // Whichever has understood it: a click has to confirm it, so nothing is approved by mistake.
  const approves = person && (passedOn.approves || humanAskedToApprove(text))
  const said = takeWaitOnHuman(passedOn.text)
  const notes = notesOn(answer)
  let reason: string | null = null
  if (assignment && approves) notes.push(await approvalNote(teammate, assignment, asked, signal))
  else reason = said.reason ?? (humanAskedToWait(text) ? DEFAULT_WAIT : null)
  if (signal.aborted) return STOPPED
  if (reason) await waitOnHuman(teammate, assignment, reason)

  const words = withNotes(said.text, notes)
  const replied = await postReply(teammateId, words, posted.data.id)
  if (!reason) notifyTeammateReply(teammate, words, assignment ?? {})
  return threadNow(teammateId, [...earlier, posted.data, replied])
}

const failed = (error: Error): TalkAnswer => {
  console.error('[plovin] A teammate couldn’t answer:', error)
  return { text: `I couldn’t answer: ${error.message}`, published: [], refused: [], dropped: [] }
}

async function approvalNote(
  teammate: Teammate,
  assignment: TalkAssignment,
  asked: string | null,
  signal: AbortSignal,
): Promise<string> {
  const approved = await recordHumanApproval(assignment, teammate, asked, signal)
  return approved.ok
    ? `Recorded your approval of stage ${pad2(assignment.stageNumber)}.`
    : `Couldn’t approve yet: ${approved.error.message}`
}

/** Each application tells its user of a waiting assignment by itself; without one, nobody else would. */
async function waitOnHuman(
  teammate: Pick<Teammate, 'id' | 'name'>,
  assignment: Pick<TalkAssignment, 'id'> | null,
  reason: string,
): Promise<void> {
  const change = { status: 'waiting_on_human', waitingReason: reason, waitsFor: 'person' } as const
  const waits = assignment && (await patchAssignment(assignment.id, change))
  if (!waits?.ok) notifyWaitingHuman(teammate, reason)
}

/** Minutes of work are in it: a broken connection gets some time to come back. */
async function postReply(teammateId: string, text: string, answers: string): Promise<TalkThreadMessage> {
  const key = idempotent()
  const posted = await retry(() => reply(teammateId, text, answers, key), {
    afterAnswer: (posted, tries) =>
      !posted.ok && mayHaveArrived(posted.error) && tries < TRIES ? PAUSE_MS : null,
  })
  if (posted.ok) return posted.data
  const createdAt = new Date().toISOString()
  const id = `unsent:${createdAt}`
  return { id, threadId: teammateId, author: 'teammate', authorId: teammateId, text, answers, createdAt }
}

/** When it can't be read, or lacks the reply, what is known of it: the words were posted, and must not be sent twice. */
async function threadNow(
  teammateId: string,
  known: readonly TalkThreadMessage[],
): Promise<Result<TalkThread>> {
  const now = await thread(teammateId)
  const last = known.at(-1)
  if (!now.ok) return ok({ messages: [...known] })
  return last?.id.startsWith('unsent:') ? ok({ messages: [...now.data.messages, last] }) : now
}

export async function resetTalk(teammateId: string): Promise<Result<TalkThread>> {
  const begun = await resetThread(teammateId)
  if (begun.ok) forgetSessions(teammateId)
  return begun
}
