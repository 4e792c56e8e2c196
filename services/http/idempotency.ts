// A request that carries a key is carried out once: the same key gets the first answer again for a day.

import type { MiddlewareHandler } from 'hono'
import type { House } from '../house'
import type { Vars } from './caller'
import { Refusal } from './refusal'

const KEPT_MS = 24 * 60 * 60 * 1000
const KEY_LENGTH = 200

export function onceByKey(house: House): MiddlewareHandler<Vars> {
  const underWay = new Map<string, Promise<void>>()
  let swept = 0

  const sweep = async () => {
    const now = house.now().getTime()
    if (now - swept < KEPT_MS / 24) return
    swept = now
    await house.db
      .deleteFrom('answers')
      .where('at', '<', new Date(now - KEPT_MS).toISOString())
      .execute()
  }

  return async (c, next) => {
    const key = c.req.header('idempotency-key')
    if (!key || c.req.method === 'GET') return next()
    if (key.length > KEY_LENGTH) throw new Refusal('validation_failed', 'The idempotency key is too long.')

    const workspace = c.get('caller').workspaceId
    const request = `${c.req.method} ${c.req.path}`
    const place = `${workspace} ${key}`
    while (underWay.has(place)) await underWay.get(place)
    let finished = () => {}
    underWay.set(
      place,
      new Promise(resolve => {
        finished = resolve
      }),
    )
    try {
      const known = await house.db
        .selectFrom('answers')
        .selectAll()
        .where('workspace_id', '=', workspace)
        .where('key', '=', key)
        .executeTakeFirst()
      if (known) {
        if (known.request !== request) {
          throw new Refusal('conflict', 'This idempotency key was used for another request.')
        }
        return c.body(known.body, known.status as 200, { 'content-type': 'application/json' })
      }

      await next()
      // A refusal is not kept: the next try with the same key may succeed.
      if (!c.res.ok) return
      await house.db
        .insertInto('answers')
        .values({
          workspace_id: workspace,
          key,
          request,
          status: c.res.status,
          body: await c.res.clone().text(),
          at: house.now().toISOString(),
        })
        .execute()
      await sweep()
    } finally {
      underWay.delete(place)
      finished()
    }
  }
}
