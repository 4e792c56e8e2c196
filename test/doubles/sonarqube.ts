// A SonarQube server: whom it lets in, its projects, the analyses of scans (`sonarqube-analyses.ts`), and the MCP
// server that newer ones have beside it. Its answers have the real form, as far as the application reads them. There is
// one user with one token, who may do everything, and the MCP server's tools always say the same.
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
  /** The only one that is accepted; null: it was revoked. */
  token: string | null
  /** "2027-03-01T10:00:00+0000" */
  tokenExpiry: string | null
  version: string
  edition: 'community' | 'developer' | 'enterprise' | 'datacenter'
  organizations: string[]
  /** Without an MCP server, its address leads to a page of the web application. */
  hostsMcp: boolean
  /** Their keys. */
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
  const state: Omit<SonarQubeDouble, 'url' | 'close' | keyof Analyses> = {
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
    state.calls.push(call)
    const planned = plans.take(call)
    if (planned === 'silence') return new Promise<never>(() => {})
    return planned ? c.body('', planned as 400) : next()
  })

  const accepts = (authorization?: string) =>
    state.token !== null && authorization === `Bearer ${state.token}`
  app.get('/api/server/version', c => c.text(state.version))
  app.get('/api/users/current', c => {
    if (!accepts(c.req.header('authorization'))) return c.body(null, 401)
    if (state.tokenExpiry) c.header('sonarqube-authentication-token-expiration', state.tokenExpiry)
    return c.json({ isLoggedIn: true, login: 'ines.halden' })
  })
  app.get('/api/organizations/search', c =>
    c.json({ organizations: state.organizations.map(key => ({ key, name: key })) }),
  )
  const analyses = addAnalyses(app, { accepts, projects: state.projects })
  app.get('/api/navigation/global', c => c.json({ edition: state.edition, version: state.version }))

  app.all('/mcp', async c => {
    if (!state.hostsMcp) return c.html('<html></html>')
    if (!accepts(c.req.header('authorization'))) return c.json({ error: 'Authentication denied' }, 401)
    const tools = {
      search_my_sonarqube_projects: () => ({ paging: { total: state.projects.length } }),
      get_project_quality_gate_status: () => ({ status: 'OK' }),
      search_sonar_issues_in_projects: () => ({ issues: [] }),
    }
    if (c.req.method !== 'POST') return c.body(null, 405)
    return answerTools(c.req.raw, await c.req.json(), { tools, pageSize: 2 })
  })
  return Object.assign(state, analyses, await serve(app.fetch))
}
