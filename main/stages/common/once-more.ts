// What an agent hands in and nobody can read is asked for once more, in the same conversation: the work behind it is paid for.

import type { Answer, Ask, Conversation } from './turn'

/** The message tells the agent what is wrong, and the user if that doesn't help. */
export class Unreadable extends Error {}

/** `what` the file should hold: "a build plan". */
export function unreadable(file: string, text: string, what: string): Error {
  const problem = `${file} doesn’t hold ${what} Plovin can read`
  try {
    JSON.parse(text)
    return new Unreadable(`${problem}.`)
  } catch (error) {
    return new Unreadable(`${problem}: its JSON is broken (${(error as Error).message}).`)
  }
}

export interface Again {
  prompt: string
  conversation: Conversation
}

/** An agent that doesn't know the conversation any more begins with the whole task. */
export const promptsOf = (whole: string, again: Again | null): Pick<Ask, 'prompt' | 'anew'> =>
  again ? { prompt: again.prompt, anew: whole } : { prompt: whole }

const HOW = 'Write it again, whole, in the form that was asked for, and change nothing else about it.'

/** `ask` runs the turn: the first one with null. Where it calls `onAnswer`, the answer is read there. */
export async function orOnceMore<Said extends Pick<Answer, 'sessionId' | 'model'>, T>(
  ask: (again: Again | null, onAnswer: (answer: Said) => Promise<void>) => Promise<Said>,
  read: (answer: Said) => Promise<T>,
): Promise<T> {
  const attempt = async (again: Again | null) => {
    const early: Promise<T>[] = []
    const answer = await ask(again, async said => {
      early[0] = read(said)
      await early[0].catch(() => {})
    })
    return { answer, made: early[0] ?? read(answer) }
  }
  const { answer, made } = await attempt(null)
  try {
    return await made
  } catch (error) {
    const { sessionId: id, model } = answer
    if (!(error instanceof Unreadable) || !id) throw error
    return (await attempt({ prompt: `${error.message} ${HOW}`, conversation: { id, model } })).made
  }
}
