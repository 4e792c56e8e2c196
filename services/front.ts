// What stands behind the one listener, and who is let in: nothing here may be asked by a page of another origin.

import { Hono } from 'hono'
import { accountsApp } from './accounts/accounts-app'
import { attempts } from './accounts/attempts'
import { identityApp, tokenApp } from './accounts/identity'
import { type House, PIPELINE_PATH, portalAddress } from './house'
import { pipelineApp } from './pipeline-app'

/** Addresses by the variables that the application reads them from. */
export type Addresses = Record<
  | 'PLOVIN_B2C_URL'
  | 'PLOVIN_PIPELINE_API_URL'
  | 'PLOVIN_FIREBASE_IDENTITY_URL'
  | 'PLOVIN_FIREBASE_SECURETOKEN_URL'
  | 'PLOVIN_FIREBASE_SDK_URL'
  | 'PLOVIN_ACCOUNT_URL'
  | 'PLOVIN_DOCS_URL'
  | 'PLOVIN_RELEASES_URL',
  string
>

/** `identityPath` is where people sign in: a secret of this process while anybody who can sign in may be the first. */
export function front(house: House, identityPath: string): { app: Hono; addresses: Addresses } {
  const app = new Hono()
  const portal = portalAddress(house)

  app.use(async (c, next) => {
    const origin = c.req.header('origin')
    if (
      origin &&
      origin !== house.address &&
      origin !== portal &&
      !c.req.path.startsWith(`${LIBRARY_PATH}/`)
    ) {
      return c.text('Pages of other origins can’t ask here.', 403)
    }
    // A name that somebody else points at this computer must not lead here.
    if (house.embedded && !isOwnHost(house, c.req.header('host'))) return c.text('Unknown host.', 421)
    await next()
  })

  const tries = attempts(house.now)
  const serve = (path: string, service: { fetch: Hono['fetch'] }) =>
    app.all(`${path}/*`, c => service.fetch(c.req.raw, c.env))
  serve(PIPELINE_PATH, pipelineApp(house))
  app.route('/api', accountsApp(house, tries))
  app.route(identityPath, identityApp(house, tries))
  app.route(TOKEN_PATH, tokenApp(house))

  return {
    app,
    addresses: {
      PLOVIN_B2C_URL: house.address,
      PLOVIN_PIPELINE_API_URL: house.address + PIPELINE_PATH,
      PLOVIN_FIREBASE_IDENTITY_URL: house.address + identityPath,
      PLOVIN_FIREBASE_SECURETOKEN_URL: house.address + TOKEN_PATH,
      PLOVIN_FIREBASE_SDK_URL: house.address + LIBRARY_PATH,
      PLOVIN_ACCOUNT_URL: portal,
      PLOVIN_DOCS_URL: `${house.address}/docs/`,
      PLOVIN_RELEASES_URL: `${house.address}/releases`,
    },
  }
}

const TOKEN_PATH = '/tokens/v1'
const LIBRARY_PATH = '/sign-in-library'

function isOwnHost(house: House, host: string | undefined): boolean {
  const port = new URL(house.address).port
  return host === `127.0.0.1:${port}` || host === `localhost:${port}`
}
