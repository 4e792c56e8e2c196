// Tells how an agent's work has ended: by the last line of its answer, and by whether it has changed anything. Tasks and the
// fixes of findings are judged alike.

import { oneLine } from '../../common/text'
import type { Answer, Ask, ChosenAgent, Conversation } from '../../common/turn'
import { isStopped } from '../../common/work'
import { type AgentOutcome, parseOutcome, replyText } from './outcome'

const LONGEST_WORDS = 300

/** What the agent is asked. It may depend on the agent: another one takes over at a usage limit. */
export type AskOf = (agent: ChosenAgent) => Ask | Promise<Ask>

/** Runs a turn and shows it as its stage does; with a conversation, the turn goes on with that. */
export type RunTurn = (askOf: AskOf, conversation?: Conversation) => Promise<Answer>

const saysHowItEnded = (text: string): boolean => Object.values(parseOutcome(text)).some(Boolean)

const ASK_HOW_IT_ENDED = `Your last message doesn’t say how your work has ended. If something is left that you can do without the user, do it now. Then end with exactly one of the lines that you were asked for: "COMMIT: " when it is finished, "QUESTION: " when you need an answer first, or "BLOCKED: " when you can’t go on.`

/** Runs a turn. When the agent doesn't say how its work has ended, a second turn asks for that. */
export async function runToTheEnd(
  work: { signal: AbortSignal },
  runTurn: RunTurn,
  askOf: AskOf,
): Promise<Answer> {
  const answer = await runTurn(askOf)
  const { ok, sessionId, model, text, costUsd } = answer
  if (!ok || !sessionId || isStopped(work) || saysHowItEnded(text)) return answer

  const askForEnding = async (agent: ChosenAgent): Promise<Ask> => {
    // Without `onSay`, what the user writes meanwhile waits for the next turn.
    const { onEvent: _, onSay: __, ...firstAsk } = await askOf(agent)
    return {
      ...firstAsk,
      prompt: ASK_HOW_IT_ENDED,
      // Another agent that takes over knows nothing of the work, so it is asked for all of it.
      anew: firstAsk.anew ?? firstAsk.prompt,
      question: firstAsk.question && [firstAsk.question, ASK_HOW_IT_ENDED],
    }
  }
  const ending = await runTurn(askForEnding, { id: sessionId, model })

  const ofBoth = { costUsd: costUsd + ending.costUsd, stashed: ending.stashed ?? answer.stashed }
  return ending.ok && saysHowItEnded(ending.text)
    ? { ...ending, ...ofBoth, text: `${text}\n\n${ending.text}` }
    : { ...answer, ...ofBoth }
}

export interface Ending extends Pick<AgentOutcome, 'subject'>, Pick<Answer, 'way'> {
  outcome: 'done' | 'blocked' | 'failed' | 'question' | 'stopped'
  /** Why the work isn't done, or what the agent asks. Null when it is done. */
  reason: string | null
  /** The turn has ended without a failure, but nothing was changed. */
  isIdle?: true
}

/**
 * Work is done when its agent says so and has changed something. `untouched`: it has changed nothing. `said`: what it has said
 * in all its turns, where there were several.
 */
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

  const lastWords = oneLine(replyText(said).split('\n\n').at(-1), LONGEST_WORDS)
  const reason = subject ? changedNothing(lastWords) : lastWords || SAYS_NOTHING
  return { ...end('blocked', reason), ...(untouched && { isIdle: true }) }
}

const SAYS_NOTHING = 'The agent ended without saying whether its work is done.'

const changedNothing = (lastWords: string) =>
  lastWords ? `The agent changed nothing, and says: ${lastWords}` : 'The agent changed nothing.'
