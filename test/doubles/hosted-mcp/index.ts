// An MCP server that a vendor hosts on the web, such as Vercel's or Cloudflare's. Programs sign in to it as to a real
// one (`sign-in.ts`), and then use its tools. It has none of its own: a test gives them, or takes those of an account
// (`vercel.ts`, `cloudflare.ts`).

import { getRequestListener } from '@hono/node-server'
import { Hono } from 'hono'
import { recordCall } from '../log'
import { makePlans, type Plans } from '../plans'
import { type Serve, startWebDoubles } from '../web'
import { addSignIn, Grants } from './sign-in'
import { answerTools, type Tools } from './tools'

export type { Tools } from './tools'

/** "break" closes the connection without an answer. */
export type PlannedPage = { status?: number; body?: string; headers?: Record<string, string> } | 'break'

export interface HostedMcpDouble {
  url: string
  /** `call` is a method with a path, as in the log: "POST /token", "GET /authorize". */
  plan: Plans<PlannedPage>['plan']
  /**
   * Makes tokens as after an approval, for tests that begin signed in. The application keeps them with
   * `writeSealed(toolId, 'oauth', { tokens })`.
   */
  issueTokens: Grants['issue']
  /** All tokens are refused from now on, but can still be renewed. */
  expireTokens(): void
  /** The user has to approve again. */
  revokeTokens(): void
  close(): Promise<void>
}

interface Options {
  /** The file that takes every request. */
  log: string
  tools?: Tools
  /** How many tools are listed at once. */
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
  app.post('/mcp', async c => {
    if (!grants.accepts(c.req.header('authorization'))) return c.json({ error: 'invalid_token' }, 401)
    return answerTools(c.req.raw, await c.req.json(), { tools, pageSize })
  })
  app.all('/mcp', c => c.body(null, 405))

  const answer = getRequestListener(app.fetch)
  /** `start`: what the web doubles have taken off the path, where the application above wants to see it. */
  const serve =
    (start: string): Serve =>
    (request, response, path) => {
      request.url = start + path
      return answer(request, response)
    }
  // Programs look at the root of the host for how to sign in.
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
