// The pipeline service: every route that needs a signed-in person, put together from its areas.

import { Hono } from 'hono'
import { getPath } from 'hono/utils/url'
import { sql } from 'kysely'
import { inWorkspace, signedIn } from './accounts/callers'
import { memberRoutes } from './accounts/members'
import { secretRoutes } from './accounts/secrets'
import { renameRoute, workspaceRoutes } from './accounts/workspace'
import { checkRoutes } from './delivery/checks'
import { deploymentRoutes } from './delivery/deployments'
import { environmentRoutes } from './delivery/environments'
import { validationRoutes } from './delivery/validation'
import { type House, PIPELINE_PATH } from './house'
import { answerFailures } from './http/answers'
import type { Vars } from './http/caller'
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

/** Whether something can be stored is looked at no more often than this. */
const WRITTEN_AGAIN_MS = 10_000

export function pipelineApp(house: House): Hono<Vars> {
  const app = new Hono<Vars>({
    getPath: request => {
      const path = getPath(request)
      return path.startsWith(`${PIPELINE_PATH}/`) ? path.slice(PIPELINE_PATH.length) : path
    },
  })
  answerFailures(app)

  let written = Number.NEGATIVE_INFINITY
  /** A full disk still lets everybody read. */
  const checkDatabase = async () => {
    if (performance.now() - written < WRITTEN_AGAIN_MS) return sql`select 1`.execute(house.db)
    await keepBriefly(house, 'health', '', true, WRITTEN_AGAIN_MS)
    written = performance.now()
  }
  app.get('/health', async c => {
    // What stands before several servers sends people to those that can work.
    await checkDatabase().catch(error => {
      console.error('[services] health', error)
      throw new Refusal('database_unavailable', 'The server can’t use its database right now.')
    })
    return c.json({ data: { status: 'ok' } })
  })
  uploadRoute(app, house)
  // First, so that nobody unknown has anything read.
  app.use(signedIn(house))
  app.use(largeInTurn)
  // Routes for people who may not be members of a workspace yet stand above the next line.
  workspaceRoutes(app, house)
  app.use(inWorkspace)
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
