// Waits until Pen.dev answers for the project's document. That takes patience: for up to a minute after a session has closed, Pen.dev
// refuses everybody.

import { realpath } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { noteSuccessfulUse } from '../../../integrations'
import { PenError } from './records'
import { ONLY_ANSWER } from './scripts'
import { notOpenError, type Session, stoppedError, type Target, withSession } from './session'

const ANSWER_MS = 15_000
const PAUSE_MS = 3000

interface Patience {
  /** How long to wait at most. */
  ms: number
  /** Whether waiting longer wouldn't help. */
  isFinal?(problem: PenError, session: Session): boolean | Promise<boolean>
}

type Attached<T> = { value: T } | { problem: PenError }

/**
 * Gives what `use` gives, once Pen.dev answers for the document, or the problem that has lasted until the end. Rejects with what `use` rejects
 * with, and when it is stopped.
 */
export async function attach<T>(
  target: Target,
  { ms, isFinal = () => false }: Patience,
  use: (session: Session) => Promise<T>,
): Promise<Attached<T>> {
  const until = Date.now() + ms
  for (;;) {
    if (target.signal?.aborted) throw stoppedError()
    let hasGivenUp = false
    let isInUse = false
    const waitAndUse = async (session: Session): Promise<Attached<T>> => {
      for (;;) {
        const problem = await problemOf(session, target.document)
        if (!problem) {
          isInUse = true
          noteSuccessfulUse('pen_dev')
          return { value: await use(session) }
        }
        hasGivenUp = Date.now() > until || (await isFinal(problem, session))
        // Waits in the same session: its end would begin the time of refusals anew. But a session that hasn't found the application yet
        // never will.
        if (hasGivenUp || !session.isRegistered || problem.code === 'failed') return { problem }
        await pause(target.signal)
      }
    }
    const outcome = await withSession(target, waitAndUse).catch((error): Attached<T> => {
      if (isInUse || !(error instanceof PenError) || error.code !== 'unreachable') throw error
      return { problem: error }
    })
    if ('value' in outcome || hasGivenUp || Date.now() > until) return outcome
    await pause(target.signal)
  }
}

/** Why the document can't be worked with now. Null: it can. */
async function problemOf(session: Session, document: string): Promise<PenError | null> {
  try {
    await session.execute(ONLY_ANSWER, ANSWER_MS)
    return (await isOtherDocument(await session.documentShown(), document)) ? notOpenError() : null
  } catch (error) {
    return error as PenError
  }
}

/** Whether Pen.dev shows another file. A copy that was saved under another name has the project's mark, too, so the path has to tell. */
async function isOtherDocument(shown: string | null, document: string): Promise<boolean> {
  const [shownPath, documentPath] = await Promise.all(
    [shown, document].map(path => path && realpath(path).catch(() => null)),
  )
  return Boolean(shownPath && documentPath && shownPath !== documentPath)
}

const pause = (signal?: AbortSignal) =>
  wait(PAUSE_MS, undefined, { signal }).catch(() => {
    throw stoppedError()
  })
