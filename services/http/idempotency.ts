// A request that carries a key is carried out once: its sender gets the first answer again for a day. The key is
// stored before the work begins, so that this also holds while the answer isn't there yet, and for a second server.

import { randomUUID } from 'node:crypto'
import type { MiddlewareHandler } from 'hono'
import { sql, type UpdateObject } from 'kysely'
import type { House } from '../house'
import { databaseTime, engineOf } from '../storage/database'
import type { Database } from '../storage/records'
import type { Tables } from '../storage/tables'
import type { RequestVariables } from './caller'
import { Refusal } from './refusal'

const KEPT_MS = 24 * 60 * 60 * 1000
const KEY_LENGTH = 200
/** How long a server that works on a request may keep silent, until another one takes it for dead. */
const SILENCE_MS = 20_000
/** How often a request looks whether the one with its key has been answered. */
const LOOK_MS = 50
/** A row whose answer isn't there yet. */
const UNANSWERED = { status: 0, body: '' }

export function onceByKey(house: House): MiddlewareHandler<RequestVariables> {
  const { db } = house
  const server = randomUUID()
  const aliveUntil = sql<number>`${databaseTime(db)} + ${SILENCE_MS}`
  const removeOld = oldAnswersRemover(house)
  let tries = 0

  /** Answers whether the work on the request is this try's. Otherwise somebody else works on it, or has answered it. */
  const begin = async (place: Place, request: string, tryName: string): Promise<boolean> => {
    const row = await db
      .insertInto('answers')
      .values({
        ...place,
        server: tryName,
        request,
        until: aliveUntil,
        ...UNANSWERED,
        at: house.now().toISOString(),
      })
      .onConflict(conflict =>
        conflict
          .columns(['workspace_id', 'key'])
          .doUpdateSet({ server: tryName, until: aliveUntil })
          .where('answers.request', '=', request)
          .where('answers.status', '=', UNANSWERED.status)
          .where(isAbandoned(db, server)),
      )
      .returning('key')
      .executeTakeFirst()
    return row !== undefined
  }

  return async (c, next) => {
    const key = c.req.header('idempotency-key')
    if (!key || c.req.method === 'GET') return next()
    if (key.length > KEY_LENGTH) throw new Refusal('validation_failed', 'The idempotency key is too long.')

    const request = `${c.req.method} ${c.req.path}`
    const { workspaceId, memberId } = c.get('caller')
    const place: Place = { workspace_id: workspaceId, key: `${memberId} ${key}` }
    // Each try has a name of its own: an earlier one of this server may have been unable to say how it ended.
    const tryName = `${server} ${tries++}`

    while (!(await begin(place, request, tryName))) {
      const earlier = await db
        .selectFrom('answers')
        .select(['request', 'status', 'body'])
        .where(row => row.and(place))
        .executeTakeFirst()
      if (earlier && earlier.request !== request) {
        throw new Refusal('conflict', 'This idempotency key was used for another request.')
      }
      if (earlier && earlier.status !== UNANSWERED.status) {
        return earlier.body
          ? c.body(earlier.body, earlier.status as 200, { 'content-type': 'application/json' })
          : c.body(null, earlier.status as 204)
      }
      await new Promise(resolve => setTimeout(resolve, LOOK_MS))
    }

    const ownRow = { ...place, server: tryName }
    const changeRow = (change: UpdateObject<Tables, 'answers'>) =>
      db
        .updateTable('answers')
        .set(change)
        .where(row => row.and(ownRow))
        .execute()
    const signs = setInterval(() => void changeRow({ until: aliveUntil }).catch(() => {}), SILENCE_MS / 4)
    try {
      await next()
    } finally {
      clearInterval(signs)
    }

    // A refusal is not kept: the next try with the same key may succeed.
    const noted = c.res.ok
      ? changeRow({ status: c.res.status, body: await c.res.clone().text() })
      : db
          .deleteFrom('answers')
          .where(row => row.and(ownRow))
          .execute()
    // The work is done, whether or not this can be noted: whoever heard of a failure now would do it twice.
    await noted.catch(error => console.error('[services]', error))
    house.inBackground(removeOld())
  }
}

/** What finds the row of a request: the key belongs to one member. */
interface Place {
  workspace_id: string
  key: string
}

/** SQL for whether nobody works on a request any more, whose row says that somebody does. */
function isAbandoned(db: Database, server: string) {
  const isSilent = sql<boolean>`answers.until < ${databaseTime(db)}`
  if (engineOf(db) === 'postgres') return isSilent
  // A SQLite file has one server at a time: whatever another one has begun there was given up.
  const ownTries = `${server}%`
  return sql<boolean>`(${isSilent} or answers.server not like ${ownTries})`
}

/** Removes what is older than a day, at most once an hour. */
function oldAnswersRemover({ db, now }: House): () => Promise<void> {
  let removedAt = 0
  return async () => {
    const time = now().getTime()
    if (time - removedAt < KEPT_MS / 24) return
    removedAt = time
    await db
      .deleteFrom('answers')
      .where('at', '<', new Date(time - KEPT_MS).toISOString())
      .execute()
  }
}
