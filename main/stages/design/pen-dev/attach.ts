// Waits until Pen.dev answers for the project's document. For up to a minute after a session has closed it refuses everybody.

import { realpath } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { used } from '../../../integrations'
import { PenError } from './records'
import { NOTHING } from './scripts'
import { notOpen, type Session, stopped, type Target, withSession } from './session'

const ANSWER_MS = 15_000
const PAUSE_MS = 3000

interface Patience {
  ms: number
  /** Waiting longer wouldn't help. */
  isFinal?(problem: PenError, session: Session): boolean | Promise<boolean>
}

type Attached<T> = { value: T } | { problem: PenError }

/** Rejects with what `use` rejects with, and when it is stopped. */
export async function attach<T>(
  target: Target,
  { ms, isFinal = () => false }: Patience,
  use: (session: Session) => Promise<T>,
): Promise<Attached<T>> {
  const until = Date.now() + ms
  for (;;) {
    if (target.signal?.aborted) throw stopped()
    let isOver = false
    let isInUse = false
    const work = async (session: Session): Promise<Attached<T>> => {
      for (;;) {
        const problem = await problemOf(session, target.document)
        if (!problem) {
          isInUse = true
          used('pen_dev')
          return { value: await use(session) }
        }
        isOver = Date.now() > until || (await isFinal(problem, session))
        // Closed, a session begins the time of refusals anew. One that never found the application won't find it anymore.
        if (isOver || !session.registered || problem.code === 'failed') return { problem }
        await pause(target.signal)
      }
    }
    const outcome = await withSession(target, work).catch((error): Attached<T> => {
      if (isInUse || !(error instanceof PenError) || error.code !== 'unreachable') throw error
      return { problem: error }
    })
    if ('value' in outcome || isOver || Date.now() > until) return outcome
    await pause(target.signal)
  }
}

async function problemOf(session: Session, document: string): Promise<PenError | null> {
  try {
    await session.execute(NOTHING, ANSWER_MS)
    return (await isAnother(await session.shown(), document)) ? notOpen() : null
  } catch (error) {
    return error as PenError
  }
}

/** One that was saved under another name still says that it is this project's. */
async function isAnother(shown: string | null, document: string): Promise<boolean> {
  const [one, other] = await Promise.all(
    [shown, document].map(path => path && realpath(path).catch(() => null)),
  )
  return Boolean(one && other && one !== other)
}

const pause = (signal?: AbortSignal) =>
  wait(PAUSE_MS, undefined, { signal }).catch(() => {
    throw stopped()
  })
