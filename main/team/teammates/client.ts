// Asks the pipeline service about the AI teammates: who they are, what they work on, and what is said with each of them.

import { isId } from '../../core/ids'
import { fail, type Result } from '../../core/result'
import { call, isMissingRoute, orGone, path } from '../../session'
import type {
  AgenticTeamOverview,
  Assignment,
  AssignmentInput,
  AssignmentPatch,
  TalkThread,
  TalkThreadMessage,
  Teammate,
  TeammateInput,
  TeammatePreset,
} from '../records'

const invalid = async (message: string) => fail('validation_failed', message)

type Headers = Record<string, string>

/** An older service has no AI teammates: then the error says so. */
async function ask<T>(method: string, route: string, body?: unknown, headers?: Headers): Promise<Result<T>> {
  const answer = await call<T>(method, `/agentic-team${route}`, body, headers)
  return isMissingRoute(answer)
    ? fail(
        'agentic_team_unsupported',
        'This Pipeline API doesn’t have Agentic team yet. Update the API to add AI teammates.',
      )
    : answer
}

// ── Who they are ─────────────────────────────────────────────────────────────────────────────────────────────────

type Observer = (overview: AgenticTeamOverview) => void

let observer: Observer | null = null

/** Lets one observer see every overview that anybody reads, so that notices need no reads of their own. */
export function observeCrew(next: Observer | null): void {
  observer = next
}

export async function crewOverview(): Promise<Result<AgenticTeamOverview>> {
  const read = await ask<AgenticTeamOverview>('GET', '')
  if (read.ok) observer?.(read.data)
  return read
}

export const presets = () => ask<TeammatePreset[]>('GET', '/presets')

export const create = (input: TeammateInput) => ask<Teammate>('POST', '/teammates', input)

const ofTeammate = <T>(
  method: string,
  id: string,
  route = '',
  body?: unknown,
  headers?: Headers,
): Promise<Result<T>> =>
  isId(id) ? ask<T>(method, `${path`/teammates/${id}`}${route}`, body, headers) : invalid('Unknown teammate.')

export const update = (id: string, change: Partial<TeammateInput>) =>
  ofTeammate<Teammate>('PATCH', id, '', change)

/** A teammate that is gone already counts as removed. */
export const remove = (id: string) => orGone(ofTeammate<null>('DELETE', id))

/** The computer that works for the teammate learns of the pause when it next looks at the team. */
export const pause = (id: string) => ofTeammate<Teammate>('POST', id, '/pause')

export const resume = (id: string) => ofTeammate<Teammate>('POST', id, '/resume')

// ── What they are on ─────────────────────────────────────────────────────────────────────────────────────────────

/** Gives a teammate work on a stage. Work that stands still can be given again: it goes on at a computer of whoever does that. */
export const assign = (input: AssignmentInput) => ask<Assignment>('POST', '/assignments', input)

const ofAssignment = (method: string, id: string, route = '', body?: unknown): Promise<Result<Assignment>> =>
  isId(id) ? ask(method, `${path`/assignments/${id}`}${route}`, body) : invalid('Unknown assignment.')

export const patchAssignment = (id: string, change: AssignmentPatch) => ofAssignment('PATCH', id, '', change)

/** Has whoever the work waits for told of it once more. */
export const nudge = (id: string) => ofAssignment('POST', id, '/nudge')

// ── What is said ─────────────────────────────────────────────────────────────────────────────────────────────────

export const thread = (id: string) => ofTeammate<TalkThread>('GET', id, '/thread')

type NewThreadMessage = Pick<TalkThreadMessage, 'author' | 'text' | 'answers'>

/** Writes into the thread of a teammate. */
async function postMessage(id: string, { text, ...fields }: NewThreadMessage, headers?: Headers) {
  if (!isId(id)) return invalid('Unknown teammate.')
  if (typeof text !== 'string' || !text.trim()) return invalid('Write a message.')
  return ofTeammate<TalkThreadMessage>(
    'POST',
    id,
    '/thread/messages',
    { ...fields, text: text.trim() },
    headers,
  )
}

export const send = (id: string, text: string) => postMessage(id, { author: 'user', text })

/** Writes a teammate's reply. `answers` is the id of the user's message. `headers` are from `idempotent`, so that it can be sent again. */
export const reply = (id: string, text: string, answers: string, headers?: Headers) =>
  postMessage(id, { author: 'teammate', text, answers }, headers)

export const resetThread = (id: string) => ofTeammate<TalkThread>('POST', id, '/thread/reset')
