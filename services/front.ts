// What stands behind the one listener, and who is let in: nothing here may be asked by a page of another origin.

import { type Context, Hono } from 'hono'
import { accountsApp } from './accounts/accounts-app'
import { forgottenApp } from './accounts/forgotten'
import { identityApp, tokenApp } from './accounts/identity'
import { DOCS_PATH, LIBRARY_PATH, RELEASES_PATH, TOKEN_PATH } from './addresses'
import { type House, PIPELINE_PATH, portalAddress } from './house'
import { answerFailure } from './http/answers'
import { readUpTo, SMALL_BYTES } from './http/large'
import { pipelineApp } from './pipeline-app'
import { releasesApp } from './releases'

/** `identityPath` is where people sign in. Embedded in the application, it is a secret that nobody else knows. */
export function front(house: House, identityPath: string): Hono {
  const app = new Hono()
  const portal = portalAddress(house)
  app.onError(answerFailure)

  app.use(async (c, next) => {
    const origin = c.req.header('origin')
    // The scripts for signing in may be loaded from anywhere: they hold nothing of this installation.
    const isOwnOrigin = !origin || origin === house.address || origin === portal
    if (!isOwnOrigin && !c.req.path.startsWith(`${LIBRARY_PATH}/`)) {
      return c.text('Pages of other origins can’t ask here.', 403)
    }
    // PostgreSQL fails on this character, and no name or id has it.
    if (c.req.url.includes('%00')) return c.text('This address can’t be read.', 400)
    // A name that somebody else points at this computer must not lead here.
    if (house.embedded && !isOwnHost(house, c.req.header('host'))) return c.text('Unknown host.', 421)
    await next()
  })

  // Anybody may send requests here, so they have to be small. The pipeline has a limit of its own, and the gateway
  // passes on what it gets without keeping it.
  app.use(async (c, next) => {
    const isForPipelineOrGateway = /^\/(pipeline\/)?v1\//.test(c.req.path)
    if (isForPipelineOrGateway || (await readUpTo(SMALL_BYTES, c))) return next()
    return c.text('This is too large.', 413)
  })

  const serve = (path: string, service: { fetch: Hono['fetch'] }) =>
    app.all(`${path}/*`, c => service.fetch(c.req.raw, c.env))
  serve(PIPELINE_PATH, pipelineApp(house))
  // Where people ask for a new password. Embedded, only the application may do that, so it stands behind the secret path.
  app.route(house.embedded ? identityPath : '/api/auth', forgottenApp(house))
  app.route('/api', accountsApp(house))
  app.route(identityPath, identityApp(house))
  app.route(TOKEN_PATH, tokenApp(house))
  app.route(RELEASES_PATH, releasesApp(house))

  // What few people ever open is loaded when the first one does: the application starts sooner without it.
  serveWhenAsked(
    app,
    ['/account', '/account/*', '/desktop-passkey', '/oauth/*', '/.well-known/*'],
    async () => (await import('./accounts/portal/portal-app')).portalApp(house),
  )
  serveWhenAsked(app, [DOCS_PATH], async () => (await import('./docs')).docsApp(house))
  serveWhenAsked(app, [`${LIBRARY_PATH}/*`], async () =>
    new Hono().route(LIBRARY_PATH, (await import('./accounts/sign-in-library/library-app')).libraryApp()),
  )
  serveWhenAsked(app, ['/v1/*'], async () => (await import('./gateway/gateway-app')).gatewayApp(house))
  serveWhenAsked(app, ['/mcp'], async () => (await import('./gateway/mcp-app')).mcpApp(house))

  return app
}

/** Serves the paths with a service that is loaded at the first request for one of them. */
function serveWhenAsked(app: Hono, paths: string[], load: () => Promise<{ fetch: Hono['fetch'] }>): void {
  let service: Promise<{ fetch: Hono['fetch'] }> | undefined
  const pass = async (c: Context) => {
    service ??= load()
    return (await service).fetch(c.req.raw, c.env)
  }
  for (const path of paths) app.all(path, pass)
}

function isOwnHost(house: House, host: string | undefined): boolean {
  const port = new URL(house.address).port
  return host === `127.0.0.1:${port}` || host === `localhost:${port}`
}
