// Several computers of a workspace may notice the same event, such as a stage that waits, and each could post a
// message about it. So each asks here before, and only the first does.

import { z } from 'zod'
import type { House } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import type { App } from '../http/caller'
import { updateKept } from '../storage/passing'

const REMEMBERED_MS = 24 * 60 * 60_000

const Claim = z.object({ by: z.string().min(1).max(80) })

/**
 * Answers who was the first. The event's name is the request's idempotency key. This route comes before the handler that repeats its first
 * answer to a sender who uses such a key again.
 */
export function firstRoutes(app: App, house: House): void {
  app.post('/team/first', async c => {
    let { by } = await readBody(c, Claim)
    const event = c.req.header('idempotency-key')
    if (event) {
      await updateKept<string>(house, `first ${c.get('caller').workspaceId}`, event, first => {
        by = first ?? by
        return first ? null : { value: by, lastsMs: REMEMBERED_MS }
      })
    }
    return answer(c, { by })
  })
}
