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

/** `ask` runs the turn: the first one with null. */
export async function orOnceMore<Said extends Pick<Answer, 'sessionId' | 'model'>, T>(
  ask: (again: Again | null) => Promise<Said>,
  read: (answer: Said) => Promise<T>,
): Promise<T> {
  const answer = await ask(null)
  try {
    return await read(answer)
  } catch (error) {
    const { sessionId: id, model } = answer
    if (!(error instanceof Unreadable) || !id) throw error
    return read(await ask({ prompt: `${error.message} ${HOW}`, conversation: { id, model } }))
  }
}
