// A SonarQube: its web interface as far as its users are concerned, and the MCP server that newer ones have beside it.
//
//   const sonar = await startSonarQube()
//   onTestFinished(() => sonar.close())
//   a user connects it as a "SonarQube Server" at `sonar.url` with `sonar.token`
//
// With `organizations` it is SonarQube Cloud: PLOVIN_SONAR_CLOUD_URL and PLOVIN_SONAR_CLOUD_MCP_URL lead there.

import { Hono } from 'hono'
import { answerTools } from './hosted-mcp/tools'
import { serve } from './listen'
import { makePlans, type Plans } from './plans'
import { type Analyses, addAnalyses } from './sonarqube-analyses'

export interface SonarQubeDouble extends Analyses {
  url: string
  /** The one that is taken; null: it was revoked. */
  token: string | null
  /** "2027-03-01T10:00:00+0000" */
  tokenExpiry: string | null
  version: string
  edition: 'community' | 'developer' | 'enterprise' | 'datacenter'
  organizations: string[]
  hostsMcp: boolean
  projects: string[]
  /** "GET /api/users/current", in order. */
  calls: string[]
  /** The next such call is answered with this status, or not at all. */
  plan: Plans<number | 'silence'>['plan']
  close(): Promise<void>
}

export async function startSonarQube(): Promise<SonarQubeDouble> {
  const plans = makePlans<number | 'silence'>()
  const app = new Hono()
  const world: Omit<SonarQubeDouble, 'url' | 'close' | keyof Analyses> = {
    token: 'squ_token-of-the-double',
    tokenExpiry: null,
    version: '2025.1.0.102418',
    edition: 'enterprise',
    organizations: [],
    hostsMcp: true,
    projects: ['shop', 'shop-admin'],
    calls: [],
    plan: plans.plan,
  }

  app.use(async (c, next) => {
    const call = `${c.req.method} ${c.req.path}`
    world.calls.push(call)
    const planned = plans.take(call)
    if (planned === 'silence') return new Promise<never>(() => {})
    return planned ? c.body('', planned as 400) : next()
  })
  const accepts = (authorization?: string) =>
    world.token !== null && authorization === `Bearer ${world.token}`
  app.get('/api/server/version', c => c.text(world.version))
  app.get('/api/users/current', c => {
    if (!accepts(c.req.header('authorization'))) return c.body(null, 401)
    if (world.tokenExpiry) c.header('sonarqube-authentication-token-expiration', world.tokenExpiry)
    return c.json({ isLoggedIn: true, login: 'ines.halden' })
  })
  app.get('/api/organizations/search', c =>
    c.json({ organizations: world.organizations.map(key => ({ key, name: key })) }),
  )
  const analyses = addAnalyses(app, { accepts, projects: world.projects })
  app.get('/api/navigation/global', c => c.json({ edition: world.edition, version: world.version }))

  // Whatever else is asked for is a page of the web application.
  app.all('/mcp', async c => {
    if (!world.hostsMcp) return c.html('<html></html>')
    if (!accepts(c.req.header('authorization'))) return c.json({ error: 'Authentication denied' }, 401)
    const tools = {
      search_my_sonarqube_projects: () => ({ paging: { total: world.projects.length } }),
      get_project_quality_gate_status: () => ({ status: 'OK' }),
      search_sonar_issues_in_projects: () => ({ issues: [] }),
    }
    return c.req.method === 'POST' ? answerTools(c.req.raw, await c.req.json(), tools, 2) : c.body(null, 405)
  })
  return Object.assign(world, analyses, await serve(app.fetch))
}
