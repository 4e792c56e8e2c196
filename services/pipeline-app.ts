// The pipeline service: every route that needs a signed-in person, put together from its areas.

import { Hono } from 'hono'
import { bodyLimit } from 'hono/body-limit'
import { getPath } from 'hono/utils/url'
import { inWorkspace, signedIn } from './accounts/callers'
import { secretRoutes } from './accounts/secrets'
import { type House, PIPELINE_PATH } from './house'
import type { Vars } from './http/caller'
import { onceByKey } from './http/idempotency'
import { Refusal } from './http/refusal'
import { uploadRoute } from './storage/contents'
import { conversationRoutes } from './team/conversations'
import { integrationRoutes } from './team/integrations'
import { messageRoutes } from './team/messages'
import { presenceRoutes } from './team/presence'

const BODY_BYTES = 16 * 1024 * 1024

export function pipelineApp(house: House): Hono<Vars> {
  const app = new Hono<Vars>({
    getPath: request => {
      const path = getPath(request)
      return path.startsWith(`${PIPELINE_PATH}/`) ? path.slice(PIPELINE_PATH.length) : path
    },
  })
  app.onError((error, c) => {
    const refusal =
      error instanceof Refusal
        ? error
        : new Refusal('internal_error', 'Something went wrong in the pipeline service. Try again.')
    if (refusal !== error) console.error(`[services] ${c.req.method} ${c.req.path}`, error)
    const { code, message, data } = refusal
    return c.json({ error: { code, message, ...(data && { data }) } }, refusal.status as 400)
  })
  // Clients switch a feature off when the message begins like this, so no other refusal may.
  app.notFound(c =>
    c.json({ error: { code: 'not_found', message: `Route ${c.req.method} ${c.req.path} not found` } }, 404),
  )

  app.get('/health', c => c.json({ data: { status: 'ok' } }))
  uploadRoute(app, house)
  app.use(
    bodyLimit({
      maxSize: BODY_BYTES,
      onError: () => {
        throw new Refusal('payload_too_large', 'This is too large to be stored.')
      },
    }),
  )
  app.use(signedIn(house))
  // Routes for people who may not be members of a workspace yet stand above this line.
  app.use(inWorkspace(house))
  app.use(onceByKey(house))
  secretRoutes(app, house)
  integrationRoutes(app, house)
  presenceRoutes(app, house)
  conversationRoutes(app, house)
  messageRoutes(app, house)
  return app
}
