// A request that carries a key is carried out once: its sender gets the first answer again for a day. The key is
// stored before the work begins, so that this also holds while the answer isn't there yet, and for a second server.

import { randomUUID } from 'node:crypto'
import type { MiddlewareHandler } from 'hono'
import { sql, type UpdateObject } from 'kysely'
import type { House } from '../house'
import { databaseTime, engineOf } from '../storage/database'
import type { Tables } from '../storage/tables'
import type { Vars } from './caller'
import { Refusal } from './refusal'

const KEPT_MS = 24 * 60 * 60 * 1000
const KEY_LENGTH = 200
/** How long a server that works on a request may keep silent, until another one takes it for dead. */
const SILENCE_MS = 20_000
const LOOK_MS = 50
const UNANSWERED = { status: 0, body: '' }

export function onceByKey(house: House): MiddlewareHandler<Vars> {
  const { db } = house
  const server = randomUUID()
  let begun = 0
  const soon = sql<number>`${databaseTime(db)} + ${SILENCE_MS}`
  const isSilent = sql<boolean>`answers.until < ${databaseTime(db)}`
  // A file has one server at a time: whoever else began something there is gone.
  const isGone =
    engineOf(db) === 'sqlite'
      ? sql<boolean>`(${isSilent} or answers.server not like ${`${server}%`})`
      : isSilent
  let swept = 0

  const sweep = async () => {
    const now = house.now().getTime()
    if (now - swept < KEPT_MS / 24) return
    swept = now
    await db
      .deleteFrom('answers')
      .where('at', '<', new Date(now - KEPT_MS).toISOString())
      .execute()
  }

  return async (c, next) => {
    const key = c.req.header('idempotency-key')
    if (!key || c.req.method === 'GET') return next()
    if (key.length > KEY_LENGTH) throw new Refusal('validation_failed', 'The idempotency key is too long.')

    const request = `${c.req.method} ${c.req.path}`
    const { workspaceId, memberId } = c.get('caller')
    const place = { workspace_id: workspaceId, key: `${memberId} ${key}` }
    // Each try has a name of its own: an earlier one of this server may have been unable to say how it ended.
    const mine = { ...place, server: `${server} ${begun++}` }
    const begin = () =>
      db
        .insertInto('answers')
        .values({ ...mine, request, until: soon, ...UNANSWERED, at: house.now().toISOString() })
        .onConflict(known =>
          known
            .columns(['workspace_id', 'key'])
            .doUpdateSet({ server: mine.server, until: soon })
            .where('answers.request', '=', request)
            .where('answers.status', '=', UNANSWERED.status)
            .where(isGone),
        )
        .returning('key')
        .executeTakeFirst()

    while (!(await begin())) {
      const known = await db
        .selectFrom('answers')
        .select(['request', 'status', 'body'])
        .where(row => row.and(place))
        .executeTakeFirst()
      if (known && known.request !== request) {
        throw new Refusal('conflict', 'This idempotency key was used for another request.')
      }
      if (known && known.status !== UNANSWERED.status) {
        return known.body
          ? c.body(known.body, known.status as 200, { 'content-type': 'application/json' })
          : c.body(null, known.status as 204)
      }
      await new Promise(resolve => setTimeout(resolve, LOOK_MS))
    }

    const change = (to: UpdateObject<Tables, 'answers'>) =>
      db
        .updateTable('answers')
        .set(to)
        .where(row => row.and(mine))
        .execute()
    const alive = setInterval(() => void change({ until: soon }).catch(() => {}), SILENCE_MS / 4)
    try {
      await next()
    } finally {
      clearInterval(alive)
    }
    // A refusal is not kept: the next try with the same key may succeed.
    const noted = c.res.ok
      ? change({ status: c.res.status, body: await c.res.clone().text() })
      : db
          .deleteFrom('answers')
          .where(row => row.and(mine))
          .execute()
    // The work is done, whether or not this can be noted: who is told of a failure now would do it twice.
    await noted.catch(error => console.error('[services]', error))
    house.inBackground(sweep())
  }
}
