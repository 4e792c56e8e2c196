// How an agent's work has ended: in its own words, and with something to show for them. The same holds for tasks and for
// what mends a finding.

import { oneLine } from '../../common/text'
import type { Answer, Ask, ChosenAgent, Conversation } from '../../common/turn'
import { isStopped } from '../../common/work'
import { type AgentOutcome, parseOutcome, replyText } from './outcome'

const LONGEST_WORDS = 300

export type AskOf = (agent: ChosenAgent) => Ask | Promise<Ask>

/** Runs a turn and shows it as its stage does; with a conversation, the turn goes on with that. */
export type RunTurn = (askOf: AskOf, conversation?: Conversation) => Promise<Answer>

const saysHowItEnded = (text: string): boolean => Object.values(parseOutcome(text)).some(Boolean)

const HOW_IT_ENDED = `Your last message doesn’t say how your work has ended. If something is left that you can do without the user, do it now. Then end with exactly one of the lines that you were asked for: "COMMIT: " when it is finished, "QUESTION: " when you need an answer first, or "BLOCKED: " when you can’t go on.`

/** An agent that doesn't say how it has ended is asked for that, once. */
export async function runToTheEnd(
  work: { signal: AbortSignal },
  ask: RunTurn,
  askOf: AskOf,
): Promise<Answer> {
  const answer = await ask(askOf)
  const { ok, sessionId, model, text, costUsd } = answer
  if (!ok || !sessionId || isStopped(work) || saysHowItEnded(text)) return answer
  // What the user writes meanwhile waits for the next turn.
  const again = async (agent: ChosenAgent): Promise<Ask> => {
    const { onEvent: _, onSay: __, ...first } = await askOf(agent)
    // Another agent that takes over knows nothing of the work, and can't say how it ended.
    const question = first.question && [first.question, HOW_IT_ENDED]
    return { ...first, prompt: HOW_IT_ENDED, anew: first.anew ?? first.prompt, question }
  }
  const last = await ask(again, { id: sessionId, model })
  const spent = { costUsd: costUsd + last.costUsd, stashed: last.stashed ?? answer.stashed }
  return last.ok && saysHowItEnded(last.text)
    ? { ...last, ...spent, text: `${text}\n\n${last.text}` }
    : { ...answer, ...spent }
}

export interface Ending extends Pick<AgentOutcome, 'subject'>, Pick<Answer, 'way'> {
  outcome: 'done' | 'blocked' | 'failed' | 'question' | 'stopped'
  /** Why it has stopped, or what the agent asks. */
  reason: string | null
  /** The turn has ended well, and there is nothing to show for it. */
  isIdle?: true
}

/** Work is done when its agent says so and has something to show for it. `said`: in all its turns. */
export function endingOf(
  { ok, error, text, way }: Pick<Answer, 'ok' | 'error' | 'text' | 'way'>,
  { stopped, untouched, said = text }: { stopped: boolean; untouched: boolean; said?: string },
): Ending {
  const { subject, blocked, question } = parseOutcome(text)
  const end = (outcome: Ending['outcome'], reason: string | null): Ending => ({
    outcome,
    reason,
    subject,
    way: null,
  })
  if (stopped) return end('stopped', 'Stopped before it finished.')
  if (!ok) return { ...end('failed', error || 'The agent’s turn failed.'), way }
  if (blocked) return end('blocked', blocked)
  if (question) return end('question', question)
  if (subject && !untouched) return end('done', null)
  const words = oneLine(replyText(said).split('\n\n').at(-1), LONGEST_WORDS)
  const reason = subject
    ? `The agent changed nothing${words ? `, and says: ${words}` : '.'}`
    : words || 'The agent ended without saying whether its work is done.'
  return { ...end('blocked', reason), ...(untouched && { isIdle: true }) }
}
