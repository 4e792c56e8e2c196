// The AI teammates as the pipeline service keeps them: who they are, what they are on, and the thread of each.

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

export const remove = (id: string) => orGone(ofTeammate<null>('DELETE', id))

/** Whichever computer works for the teammate learns of it when it next looks at the team. */
export const pause = (id: string) => ofTeammate<Teammate>('POST', id, '/pause')

export const resume = (id: string) => ofTeammate<Teammate>('POST', id, '/resume')

// ── What they are on ─────────────────────────────────────────────────────────────────────────────────────────────

/** Work that stands still is given anew by it: it then runs on a computer of whoever asks. */
export const assign = (input: AssignmentInput) => ask<Assignment>('POST', '/assignments', input)

const ofAssignment = (method: string, id: string, route = '', body?: unknown): Promise<Result<Assignment>> =>
  isId(id) ? ask(method, `${path`/assignments/${id}`}${route}`, body) : invalid('Unknown assignment.')

export const patchAssignment = (id: string, change: AssignmentPatch) => ofAssignment('PATCH', id, '', change)

export const nudge = (id: string) => ofAssignment('POST', id, '/nudge')

// ── What is said ─────────────────────────────────────────────────────────────────────────────────────────────────

export const thread = (id: string) => ofTeammate<TalkThread>('GET', id, '/thread')

type NewThreadMessage = Pick<TalkThreadMessage, 'author' | 'text' | 'answers'>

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

/** `answers`: the user's own message. `headers`: those of `idempotent`, for one that is sent again. */
export const reply = (id: string, text: string, answers: string, headers?: Headers) =>
  postMessage(id, { author: 'teammate', text, answers }, headers)

export const resetThread = (id: string) => ofTeammate<TalkThread>('POST', id, '/thread/reset')
