// Several computers of a workspace may notice the same event, and each could tell others of it. Whoever asks here first does.

import { z } from 'zod'
import { answer } from '../http/answers'
import { readBody } from '../http/body'
import type { App } from '../http/caller'

const Asked = z.object({ by: z.string().min(1).max(80) })

/** The event is the request's idempotency key: all who send the same one get the first one's answer. */
export function firstRoutes(app: App): void {
  app.post('/team/first', async c => answer(c, { by: (await readBody(c, Asked)).by }))
}
