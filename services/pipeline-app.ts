// The pipeline service: every route that needs a signed-in person, put together from its areas.

import { Hono } from 'hono'
import { getPath } from 'hono/utils/url'
import { sql } from 'kysely'
import { inWorkspace, signedIn, withToken } from './accounts/callers'
import { memberRoutes } from './accounts/members'
import { secretRoutes } from './accounts/secrets'
import { renameRoute, workspaceRoutes } from './accounts/workspace'
import { checkRoutes } from './delivery/checks'
import { deploymentRoutes } from './delivery/deployments'
import { environmentRoutes } from './delivery/environments'
import { validationRoutes } from './delivery/validation'
import { type House, PIPELINE_PATH } from './house'
import { answerFailures } from './http/answers'
import type { RequestVariables } from './http/caller'
import { onceByKey } from './http/idempotency'
import { largeInTurn } from './http/large'
import { Refusal } from './http/refusal'
import { projectAreaRoutes } from './pipeline/routes'
import { uploadRoute } from './storage/contents'
import { keepBriefly } from './storage/passing'
import { assignmentRoutes } from './team/assignments'
import { commentRoutes } from './team/comments'
import { conversationRoutes } from './team/conversations'
import { firstRoutes } from './team/first'
import { integrationRoutes } from './team/integrations'
import { messageRoutes } from './team/messages'
import { metricsRoutes } from './team/metrics/routes'
import { usageRoutes } from './team/metrics/usage'
import { overviewRoutes } from './team/overview'
import { presenceRoutes } from './team/presence'
import { talkRoutes } from './team/talk'
import { teammateRoutes } from './team/teammates'

/** Whether the database can be written to is tried no more often than this. */
const WRITE_AGAIN_MS = 10_000

/** The order of the lines below counts: each `use` holds for the routes after it. */
export function pipelineApp(house: House): Hono<RequestVariables> {
  const app = new Hono<RequestVariables>({
    getPath: request => {
      const path = getPath(request)
      return path.startsWith(`${PIPELINE_PATH}/`) ? path.slice(PIPELINE_PATH.length) : path
    },
  })
  answerFailures(app)
  healthRoute(app, house)
  uploadRoute(app, house)

  // Strangers are kept out before anything of the request is read: they can't make the server work.
  app.use(withToken(house))
  app.use(largeInTurn)
  app.use(signedIn(house))
  // For people who may not be members of a workspace yet.
  workspaceRoutes(app, house)

  app.use(inWorkspace)
  // This route has a use of its own for the key that `onceByKey` knows requests by, so it comes before.
  firstRoutes(app, house)

  app.use(onceByKey(house))
  renameRoute(app, house)
  memberRoutes(app, house)
  secretRoutes(app, house)
  projectAreaRoutes(app, house)
  integrationRoutes(app, house)
  presenceRoutes(app, house)
  overviewRoutes(app, house)
  conversationRoutes(app, house)
  messageRoutes(app, house)
  commentRoutes(app, house)
  teammateRoutes(app, house)
  assignmentRoutes(app, house)
  talkRoutes(app, house)
  usageRoutes(app, house)
  metricsRoutes(app, house)
  checkRoutes(app, house)
  validationRoutes(app, house)
  deploymentRoutes(app, house)
  environmentRoutes(app, house)
  return app
}

/** A load balancer asks here, and sends people to those servers that can work. */
function healthRoute(app: Hono<RequestVariables>, house: House): void {
  let lastWrite = Number.NEGATIVE_INFINITY
  const checkDatabase = async () => {
    if (performance.now() - lastWrite < WRITE_AGAIN_MS) return sql`select 1`.execute(house.db)
    // Reading alone wouldn't notice a full disk. What is written doesn't matter.
    await keepBriefly(house, 'health', '', true, WRITE_AGAIN_MS)
    lastWrite = performance.now()
  }

  app.get('/health', async c => {
    await checkDatabase().catch(error => {
      console.error('[services] health', error)
      throw new Refusal('database_unavailable', 'The server can’t use its database right now.')
    })
    return c.json({ data: { status: 'ok' } })
  })
}
