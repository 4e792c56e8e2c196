// A vendor's hosted MCP server: standard authorization with refresh tokens that work once, and tools behind it. Whoever
// opens the address of an authorization has approved it.

import { getRequestListener } from '@hono/node-server'
import { Hono } from 'hono'
import { recordCall } from '../log'
import { makePlans, type Plans } from '../plans'
import { type Serve, startWebDoubles } from '../web'
import { addSignIn, Grants } from './sign-in'
import { answerTools, type Tools } from './tools'

export type { Tools } from './tools'

/** "break" closes the connection. */
export type PlannedPage = { status?: number; body?: string; headers?: Record<string, string> } | 'break'

export interface HostedMcpDouble {
  url: string
  /** `call` is a method with a path, as in the log: "POST /token", "GET /authorize". */
  plan: Plans<PlannedPage>['plan']
  /** As after an approval. The application keeps them with `writeSealed(toolId, 'oauth', { tokens })`. */
  issueTokens: Grants['issue']
  /** Refused from now on, but still renewed. */
  expireTokens(): void
  revokeTokens(): void
  close(): Promise<void>
}

interface Options {
  log: string
  tools?: Tools
  /** How many tools a page of the list has. */
  pageSize?: number
}

type Bindings = { Bindings: { outgoing: import('node:http').ServerResponse } }

export async function startHostedMcp({ log, tools = {}, pageSize = 100 }: Options): Promise<HostedMcpDouble> {
  const plans = makePlans<PlannedPage>()
  const grants = new Grants()
  const app = new Hono<Bindings>()

  app.use(async (c, next) => {
    const call = `${c.req.method} ${c.req.path}`
    recordCall(log, { double: 'hosted-mcp', call, body: (await c.req.text()) || undefined })
    const planned = plans.take(call)
    if (!planned) return next()
    if (planned !== 'break') {
      return c.body(planned.body ?? '', (planned.status ?? 200) as 200, planned.headers)
    }
    c.env.outgoing.destroy()
    return new Promise<never>(() => {})
  })
  addSignIn(app, grants)
  app.post('/mcp', async c =>
    grants.accepts(c.req.header('authorization'))
      ? answerTools(c.req.raw, await c.req.json(), tools, pageSize)
      : c.json({ error: 'invalid_token' }, 401),
  )
  app.all('/mcp', c => c.body(null, 405))

  const answer = getRequestListener(app.fetch)
  const serve =
    (below: string): Serve =>
    (request, response, path) => {
      request.url = below + path
      return answer(request, response)
    }
  // What a server tells of its authorization stands at the root of its host.
  const web = await startWebDoubles(log, { vendor: serve(''), '.well-known': serve('/.well-known') })
  return {
    url: `${web.address('vendor')}/mcp`,
    plan: plans.plan,
    issueTokens: () => grants.issue(),
    expireTokens: () => grants.expire(),
    revokeTokens: () => grants.revoke(),
    close: () => web.close(),
  }
}
