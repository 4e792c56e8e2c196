// What Gemini CLI's errors mean: they come wrapped in several layers of JSON.

import { fieldsOf, objectIn, textOf } from '../../../common/json'
import { type Failure, inIntegrations, newFailure } from '../../core/result'
import { failureInWords } from '../program/endings'
import { firstLineOf } from '../program/turn-text'

/** The exit code with which Gemini CLI ends when it can't sign in. */
const SIGNED_OUT_CODE = 41
const SIGNED_OUT =
  /Please set an Auth method|Manual authorization is required|FatalAuthenticationError|Failed to authenticate|invalid_grant|Authentication cancelled|Authentication timed out/i

const KEY_REFUSED = /API[ _]key (?:not valid|not found|expired|is invalid)|API_KEY_INVALID/i

/** Gemini CLI says nothing but this when its connection drops. */
const CONNECTION_LOST = /\bfetch failed\b|^terminated$/

const MOST_LAYERS = 4
const LONGEST_REASON = 160
const LONGEST_ERROR = 300

export const GEMINI_FAILED = 'Gemini CLI reported an error.'

export const isSignedOut = (message: string, code: number | null): boolean =>
  code === SIGNED_OUT_CODE || SIGNED_OUT.test(message)

export function explainGeminiError(message: string, code: number | null): Failure {
  const line = firstLineOf(innermost(message), '')
  if (isSignedOut(message, code)) {
    const reason = line.slice(0, LONGEST_REASON)
    return newFailure(
      'signed_out',
      `Gemini CLI isn’t signed in (or its sign-in expired). Sign in again in Integrations › Gemini. (${reason})`,
      inIntegrations('gemini'),
    )
  }
  if (KEY_REFUSED.test(message)) {
    const reason = line.slice(0, LONGEST_REASON)
    const words = `Google refused the Gemini API key. Set another one in Integrations › Gemini. (${reason})`
    return newFailure('refused', words, inIntegrations('gemini'))
  }
  if (!line) return newFailure('error', GEMINI_FAILED)
  const lostConnection = CONNECTION_LOST.exec(line)
  if (lostConnection) {
    return newFailure('error', `Gemini CLI lost the connection to its model: ${lostConnection[0]}`)
  }
  return failureInWords(line.length > LONGEST_ERROR ? `${line.slice(0, LONGEST_ERROR - 3)}…` : line)
}

/** The message in the middle of all the JSON: `[API Error: {"error": {"message": "Quota exceeded"}}]` has "Quota exceeded". */
function innermost(message: string): string {
  let text = message.trim().replace(/^\[API Error:\s*([\s\S]*)\]$/, '$1')
  for (let layer = 0; layer < MOST_LAYERS; layer++) {
    const json = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1)
    const inner = textOf(fieldsOf(objectIn(json)?.error).message)
    if (!inner) break
    text = inner
  }
  return text
}
