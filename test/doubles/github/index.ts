// GitHub, as far as the application uses it: signing in (`sign-in.ts`), the REST interface (`api.ts`), and git
// (`git-host.ts`). Its repositories are real ones on this computer, so what is pushed, merged or compared really is.
// Workflows don't run: a test says how they end, and they go on each time that somebody looks at them. There is one
// user, and there are no web pages.
//
//   const github = await startGitHub({ folder, log })
//   const repository = await github.addRepository('acme/shop')
//   the application and its git run unchanged, with `github.env` in their environment

import { mkdirSync } from 'node:fs'
import { getRequestListener } from '@hono/node-server'
import { Hono } from 'hono'
import { recordCall } from '../log'
import { makePlans, type Plans } from '../plans'
import { startWebDoubles } from '../web'
import { addApi } from './api'
import { startGitHost } from './git-host'
import type { Files, Repository } from './repository'
import { addSignIn } from './sign-in'
import { CLIENT_ID, GitHubState, type IssuedToken, type PlannedAnswer } from './state'

export type { PullRequest } from './pull-requests'
export type { CommitStatus, Files, Repository } from './repository'
export type { IssuedToken, PlannedAnswer } from './state'
export type { PlannedCheck, PlannedRun } from './workflow-runs'

export interface GitHubDouble {
  /** For the application and whatever runs git. */
  env: Record<string, string>
  user: { login: string; name: string }
  organizations: string[]
  /** Makes a repository with a first commit of these files, by default a README. With null it has no commit. */
  addRepository(fullName: string, files?: Files | null): Promise<Repository>
  /** Finds one that is there, such as one that the application has made. */
  repository(fullName: string): Repository
  removeRepository(fullName: string): void
  /**
   * Renames a repository, or gives it to another owner. GitHub sends whoever comes by the old name on to the new one.
   */
  moveRepository(fullName: string, newName: string): void
  /** A token for tests that begin signed in. */
  issueToken(scopes?: readonly string[]): IssuedToken
  /** All tokens are refused from now on, but can still be renewed. */
  expireTokens(): void
  /** The user has to sign in again. */
  revokeTokens(): void
  /**
   * What a call gets in place of its usual answer. It is a method with a path, as in the log: "GET /user/repos",
   * "POST /acme/shop.git/git-upload-pack".
   */
  plan: Plans<PlannedAnswer>['plan']
  close(): Promise<void>
}

/** `folder` takes the repositories, `log` every call. */
export async function startGitHub({ folder, log }: { folder: string; log: string }): Promise<GitHubDouble> {
  mkdirSync(folder, { recursive: true })
  const plans = makePlans<PlannedAnswer>()
  const state = new GitHubState(folder, log, plans)
  const repositoryCalled = (fullName: string) => {
    const [owner = '', name = ''] = fullName.split('/')
    const repository = state.find(owner, name)
    if (!repository) throw new Error(`The GitHub double has no repository ${fullName}.`)
    return repository
  }

  const gitHost = await startGitHost(state)
  const web = await startWebDoubles(log, {
    'github-api': serve(state, app => addApi(app, state)),
    'github-login': serve(state, app => addSignIn(app, state)),
  })

  return {
    env: {
      PLOVIN_GITHUB_API_URL: web.address('github-api'),
      PLOVIN_GITHUB_LOGIN_URL: web.address('github-login'),
      // Nobody answers there: the tests don't use GitHub's MCP server.
      PLOVIN_GITHUB_MCP_URL: web.address('github-mcp'),
      PLOVIN_GITHUB_CLIENT_ID: CLIENT_ID,
      ...gitHost.env,
    },
    user: state.user,
    organizations: state.organizations,
    addRepository: (fullName, files = { 'README.md': `# ${fullName}\n` }) =>
      state.add(fullName, files ?? undefined),
    repository: repositoryCalled,
    removeRepository(fullName) {
      state.repositories.splice(state.repositories.indexOf(repositoryCalled(fullName)), 1)
    },
    moveRepository(fullName, newName) {
      const repository = repositoryCalled(fullName)
      state.moved.set(fullName.toLowerCase(), repository)
      const [owner = '', name = ''] = newName.split('/')
      repository.owner = owner
      repository.name = name
    },
    issueToken: scopes => state.issueToken(scopes),
    expireTokens() {
      for (const issued of state.tokens) issued.expired = true
    },
    revokeTokens() {
      state.tokens = []
    },
    plan: plans.plan,
    async close() {
      await Promise.all([gitHost.close(), web.close()])
    },
  }
}

/** Logs every request, gives planned answers first, and marks in the log what no route answers. */
// biome-ignore lint/suspicious/noExplicitAny: each part has variables of its own
function serve(state: GitHubState, addRoutes: (app: Hono<any>) => void) {
  const app = new Hono<{ Bindings: { outgoing: import('node:http').ServerResponse } }>()
  app.use(async (c, next) => {
    const { pathname, search } = new URL(c.req.url)
    const call = `${c.req.method} ${pathname}${search}`
    const token = c.req.header('authorization')?.replace(/^Bearer /i, '')
    recordCall(state.log, { double: 'github', call, token, body: (await c.req.text()) || undefined })
    const planned = state.plans.take(call)
    if (!planned) return next()

    if (planned === 'lose') await next()
    if (planned === 'break' || planned === 'lose') c.env.outgoing.destroy()
    // The connection is closed by now, or stays open for good.
    if (typeof planned === 'string') return new Promise<never>(() => {})
    const { status = 200, body = null, headers } = planned
    return typeof body === 'string'
      ? c.text(body, status as 200, headers)
      : c.json(body, status as 200, headers)
  })
  app.notFound(c => {
    const call = `${c.req.method} ${c.req.path}`
    recordCall(state.log, { double: 'github', call, unknown: true })
    return c.json({ message: 'Not Found' }, 404)
  })
  addRoutes(app)
  const answer = getRequestListener(app.fetch)
  return (request: Parameters<typeof answer>[0], response: Parameters<typeof answer>[1], path: string) => {
    request.url = path
    return answer(request, response)
  }
}
