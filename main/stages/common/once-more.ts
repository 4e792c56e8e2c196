// Sometimes an agent hands in something that can't be read, as broken JSON. Then it is asked once more, in the same
// conversation, since the work behind it is done and paid for.

import type { Answer, Ask, Conversation } from './turn'

/** Its message is for the agent, and for the user when the second attempt can't be read either. */
export class Unreadable extends Error {}

/** The error for a file that the agent has written. `content` names what the file should hold: "a build plan". */
export function unreadable(file: string, text: string, content: string): Error {
  const problem = `${file} doesn’t hold ${content} Plovin can read`
  try {
    JSON.parse(text)
    return new Unreadable(`${problem}.`)
  } catch (error) {
    return new Unreadable(`${problem}: its JSON is broken (${(error as Error).message}).`)
  }
}

/** The second attempt at a turn whose answer couldn't be read. */
export interface SecondAttempt {
  /** Tells the agent what was wrong with its answer. */
  prompt: string
  conversation: Conversation
}

/**
 * The prompts of the first attempt, or of the second. When the conversation is lost by then, the agent gets the whole
 * task again.
 */
export const promptsOf = (wholeTask: string, second: SecondAttempt | null): Pick<Ask, 'prompt' | 'anew'> =>
  second ? { prompt: second.prompt, anew: wholeTask } : { prompt: wholeTask }

const HOW_TO_MEND = 'Write it again, whole, in the form that was asked for, and change nothing else about it.'

/**
 * Runs a turn and reads what it has made. `ask` gets null for the first attempt. It may hand the answer to `onAnswer`
 * before the turn has quite ended, and then the answer is read there.
 */
export async function askAndRead<Said extends Pick<Answer, 'sessionId' | 'model'>, T>(
  ask: (second: SecondAttempt | null, onAnswer: (answer: Said) => Promise<void>) => Promise<Said>,
  read: (answer: Said) => Promise<T>,
): Promise<T> {
  const attempt = async (second: SecondAttempt | null) => {
    let early: Promise<T> | undefined
    const answer = await ask(second, async earlyAnswer => {
      early = read(earlyAnswer)
      // Whoever waits for the result below gets the error.
      await early.catch(() => {})
    })
    return { answer, result: early ?? read(answer) }
  }

  const first = await attempt(null)
  try {
    return await first.result
  } catch (error) {
    const { sessionId: id, model } = first.answer
    if (!(error instanceof Unreadable) || !id) throw error
    const second = await attempt({
      prompt: `${error.message} ${HOW_TO_MEND}`,
      conversation: { id, model },
    })
    return second.result
  }
}
