// The outcomes of LLM reviews that don't count, and why they don't. The reason is never in the code, so no agent is asked to fix it.

import { LLM_ERROR_RULE } from '../../../../../common/finding-rules'
import { AGENT_PRODUCT } from '../../../../agents'
import type { Found } from '../../../common/records'
import type { Answer } from '../../../common/turn'
import { finding, setupFinding, timeoutFinding } from '../../findings/finding'
import { minutesText, tail } from '../../findings/words'
import type { CheckOutcome } from '../../records'

type Failure = Omit<CheckOutcome, 'config'>

/** How many lines of the agent's answer are shown. */
const LAST_LINES = 8

const failed = (summary: string, { costUsd }: Pick<Answer, 'costUsd'>, findings: Found[]): Failure => ({
  hasLooked: false,
  status: 'failed',
  summary,
  findings,
  costUsd,
})

/** Null: the turn has ended well, and the code is as it was. */
export function turnFailure(answer: Answer, timeoutMs: number): Failure | null {
  const { ok, code, stashed } = answer
  const changed = stashed ? [changedFinding(stashed)] : []
  if (ok) return stashed ? failed('The code changed during the LLM review', answer, changed) : null

  const isLate = code === 'timeout'
  const summary = isLate
    ? `The LLM review didn’t finish in ${minutesText(timeoutMs)}`
    : 'The LLM review didn’t finish'
  const reason = isLate ? timeoutFinding('llm_review', 'The LLM review', timeoutMs) : errorFinding(answer)
  return failed(summary, answer, [reason, ...changed])
}

function errorFinding({ error, way, engine }: Answer): Found {
  const title = `The LLM review didn’t finish: ${error || 'the agent’s turn failed.'}`
  // OpenCode has no sign-in of its own.
  const signedIn = engine === 'opencode' ? '' : ' and signed in'
  const fixHint = `Run the check again; ${AGENT_PRODUCT[engine]} must be installed${signedIn} (Integrations).`
  return way?.open === 'integrations'
    ? setupFinding('claude', title, fixHint)
    : finding({ severity: 'high', title, rule: LLM_ERROR_RULE, snippet: null, fixHint })
}

/** Either the agent has changed the code, or the user has: nobody can tell. `stashed` names the entry in git's stash. */
const changedFinding = (stashed: string): Found =>
  finding({
    severity: 'high',
    title: 'The code changed while it was reviewed, so the review doesn’t count',
    rule: LLM_ERROR_RULE,
    snippet: null,
    fixHint: `A review may only read. What changed is kept in git stash (“${stashed}”): look at it there, then run the check again.`,
  })

/** For a repository without code. A reviewer would find nothing wrong with it. */
export const nothingToReview = (): Failure =>
  failed('There is no code to review', { costUsd: 0 }, [
    finding({
      severity: 'high',
      title: 'There is no code to review: the repository holds only documents and settings',
      rule: LLM_ERROR_RULE,
      snippet: null,
      fixHint: 'Look whether the build’s branches were merged, then run the check again.',
    }),
  ])

/** The agent has answered without having read any file. */
export const sawNoCode = (answer: Answer): Failure =>
  failed('The LLM review didn’t look at the code', answer, [
    finding({
      severity: 'high',
      title: 'The LLM review didn’t look at the code, so it doesn’t count',
      rule: LLM_ERROR_RULE,
      snippet: tail(answer.text, LAST_LINES),
      fixHint: `${AGENT_PRODUCT[answer.engine]} has read no file and run no command with success: the log may say why. Run the check again.`,
    }),
  ])

/** The agent's text has no answer in the required form. */
export const noResult = (answer: Answer): Failure =>
  failed('The LLM review gave no result', answer, [
    finding({
      severity: 'medium',
      title: 'The LLM review gave no result',
      rule: LLM_ERROR_RULE,
      snippet: tail(answer.text, LAST_LINES),
      fixHint: `${AGENT_PRODUCT[answer.engine]} ended without the JSON block. Run the check again.`,
    }),
  ])
