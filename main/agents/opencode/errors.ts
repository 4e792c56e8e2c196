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

/** The provider's whole answer as JSON, which follows on the message in words: `Not found: {"error": …}` */
const RAW_ANSWER = /:\s*\{[\s\S]*\}$/

/** HTTP codes after which another provider may do better. */
const PROVIDERS_FAULT = [401, 402, 403, 404, 429]

export interface ExplainedError {
  failure: Failure
  /** Whether the platform has refused the key. */
  unauthorized: boolean
  /** Whether another provider may do better. */
  providerFailure: boolean
  /** Whether the session is broken, so that a new one would do better. */
  isBroken: boolean
}

export function explainError(error: Fields, provider: ModelProvider): ExplainedError {
  const data = fieldsOf(error.data)
  const status = typeof data.statusCode === 'number' ? data.statusCode : null
  const message = textOf(data.message) || textOf(error.message) || ''
  const explanation = message.replace(RAW_ANSWER, status ? ` (${status})` : '')
  const detail = explanation || textOf(error.name) || 'OpenCode reported an error.'
  const refused = status === 401 || status === 403
  const isDown = wordsMayPass(explanation, UNREACHABLE)
  const words = wordsOf(detail, { status, refused, isDown, ref: textOf(data.ref) })[provider]
  const isServerError = status !== null && status >= 500 && status < 600
  return {
    failure: newFailure(codeOf(status), words),
    isBroken: isBrokenSession(words),
    unauthorized: provider === 'plovin_platform' && refused,
    providerFailure: isDown || isServerError || (status !== null && PROVIDERS_FAULT.includes(status)),
  }
}

function codeOf(status: number | null): string {
  if (status === 401 || status === 403) return 'refused'
  return status === 429 ? 'quota' : 'error'
}

/** The failure in words, for each provider. `ref` is the name that OpenCode has given the error, if it has given one. */
function wordsOf(
  detail: string,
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
      ollama: `Ollama’s limit was reached: ${detail}`,
      plovin_platform: `The Plovin Platform’s limit was reached: ${detail}`,
    }
  }
  if (status === 404) {
    return {
      ollama: `Ollama doesn’t have this model: ${detail}`,
      plovin_platform: `The Plovin Platform doesn’t serve this model: ${detail}`,
    }
  }
  return {
    ollama: isDown ? `Ollama didn’t answer: ${detail}` : detail,
    plovin_platform: ref && isBrokenSession(detail) ? `${detail} (${ref})` : detail,
  }
}

/** When the session was held on another computer, or long ago, OpenCode only prints this, and ends before its first event. */
export const isSessionGone = (output: string): boolean => /^(?:Error: )?Session not found/im.test(output)

const isBrokenSession = (message: string): boolean => BROKEN_SESSION.test(message)

/** The error of a broken session doesn't say what is wrong. OpenCode's log does, so the reason from there is added. */
export const withLoggedReason = ({ failure, isBroken }: ExplainedError, reason: string | null): Failure =>
  reason && isBroken ? { ...failure, message: `${failure.message} — ${reason}` } : failure

export const loggedReason = (line: string): string | null =>
  LOGGED_REASON.test(line) ? line.replace(/\s+/g, ' ').trim().slice(0, LONGEST_REASON) : null
