// What OpenCode's errors mean: whose they are, and whether another provider or another session would help.

import type { ModelProvider } from '../../../common/connections'
import { type Fields, fieldsOf, textOf } from '../../../common/json'
import { wordsMayPass } from '../../core/may-pass'
import { type Failure, newFailure } from '../../core/result'
import { KEY_REFUSED } from '../program/endings'

const UNREACHABLE = /Cannot connect to API|Unable to connect/i
const BROKEN_SESSION = /Unexpected server error|Session is busy|failed to decode session message/i
const LOGGED_REASON = /ERROR|SQLiteError|no such column|ENOSPC|SQLITE_/i
const LONGEST_REASON = 400

/** The provider's answer as it came, behind what it says in words. */
const RAW_ANSWER = /:\s*\{[\s\S]*\}$/

const PROVIDERS_FAULT = [401, 402, 403, 404, 429]

export interface ExplainedError {
  failure: Failure
  /** The platform doesn't know the key. */
  unauthorized: boolean
  /** Another provider may do better. */
  providerFailure: boolean
  /** Another session does better. */
  isBroken: boolean
}

export function explainError(error: Fields, provider: ModelProvider): ExplainedError {
  const data = fieldsOf(error.data)
  const status = typeof data.statusCode === 'number' ? data.statusCode : null
  const said = (textOf(data.message) || textOf(error.message) || '').replace(
    RAW_ANSWER,
    status ? ` (${status})` : '',
  )
  const raw = said || textOf(error.name) || 'OpenCode reported an error.'
  const refused = status === 401 || status === 403
  const isDown = wordsMayPass(said, UNREACHABLE)
  const message = wordsOf(raw, { status, refused, isDown, ref: textOf(data.ref) })[provider]
  return {
    failure: newFailure(refused ? 'refused' : status === 429 ? 'quota' : 'error', message),
    isBroken: isBrokenSession(message),
    unauthorized: provider === 'plovin_platform' && refused,
    providerFailure:
      isDown || (status !== null && (PROVIDERS_FAULT.includes(status) || (status >= 500 && status < 600))),
  }
}

function wordsOf(
  raw: string,
  error: { status: number | null; refused: boolean; isDown: boolean; ref: string | null },
): Record<ModelProvider, string> {
  const { status, refused, isDown, ref } = error
  if (refused) {
    return {
      ollama: 'Ollama rejected the API key.',
      plovin_platform: KEY_REFUSED.message,
    }
  }
  if (status === 429) {
    return {
      ollama: `Ollama’s limit was reached: ${raw}`,
      plovin_platform: `The Plovin Platform’s limit was reached: ${raw}`,
    }
  }
  if (status === 404) {
    return {
      ollama: `Ollama doesn’t have this model: ${raw}`,
      plovin_platform: `The Plovin Platform doesn’t serve this model: ${raw}`,
    }
  }
  return {
    ollama: isDown ? `Ollama didn’t answer: ${raw}` : raw,
    plovin_platform: ref && isBrokenSession(raw) ? `${raw} (${ref})` : raw,
  }
}

/** The session was held on another computer, or long ago. OpenCode ends before its first event then. */
export const isSessionGone = (said: string): boolean => /^(?:Error: )?Session not found/im.test(said)

const isBrokenSession = (message: string): boolean => BROKEN_SESSION.test(message)

/** A broken session doesn't say what is wrong with it; the log does. */
export const withLoggedReason = ({ failure, isBroken }: ExplainedError, reason: string | null): Failure =>
  reason && isBroken ? { ...failure, message: `${failure.message} — ${reason}` } : failure

export const loggedReason = (line: string): string | null =>
  LOGGED_REASON.test(line) ? line.replace(/\s+/g, ' ').trim().slice(0, LONGEST_REASON) : null
