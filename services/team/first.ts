// Several computers of a workspace may notice the same event, and each could tell others of it. Whoever asks here first does.

import { z } from 'zod'
import type { House } from '../house'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import type { App } from '../http/caller'
import { updateKept } from '../storage/passing'

const KNOWN_MS = 24 * 60 * 60_000

const Asked = z.object({ by: z.string().min(1).max(80) })

/** The event is the request's idempotency key, so this stands before what keeps each sender's answers. */
export function firstRoutes(app: App, house: House): void {
  app.post('/team/first', async c => {
    let { by } = await readBody(c, Asked)
    const event = c.req.header('idempotency-key')
    if (event) {
      await updateKept<string>(house, `first ${c.get('caller').workspaceId}`, event, first => {
        by = first ?? by
        return first ? null : { value: by, lastsMs: KNOWN_MS }
      })
    }
    return answer(c, { by })
  })
}
