// The account pages: choosing a password by a one-time link, passkeys, and letting another program in. Beside them, people
// only meet the documentation (docs.ts) in their browser.

import font from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?inline'
import { Hono } from 'hono'
import { isAllowedAccountOrigin } from '../../../common/account-portal'
import { type House, portalAddress } from '../../house'
import { answerFailures } from '../../http/answers'
import { linkOf, PASSWORD_PAGE } from '../links'
import { ConnectRequest, connections } from './connections'
import { accountPage, allowPage, messagePage, passkeyPage, passwordPage } from './pages'
import style from './portal.css?raw'
import script from './portal.js?raw'
import { portalApi } from './portal-api'

const FILES = [
  ['portal.css', 'text/css; charset=utf-8', style],
  ['portal.js', 'text/javascript; charset=utf-8', script],
  ['inter.woff2', 'font/woff2', Buffer.from(font.slice(font.indexOf(',') + 1), 'base64')],
] as const

/** The address where the application waits for a sign-in with a passkey. Tokens go nowhere else. */
const CALLBACK = /^http:\/\/127\.0\.0\.1:([1-9]\d{0,4})\/done$/

export function portalApp(house: House): Hono {
  const app = new Hono()
  answerFailures(app)
  const origin = portalAddress(house)
  const hasPasskeys = isAllowedAccountOrigin(origin)

  // These come before the redirect below: the docs use them, too, under the server's other name.
  for (const [file, type, content] of FILES) {
    app.get(`/account/${file}`, c =>
      c.body(content, 200, { 'content-type': type, 'cache-control': 'no-cache' }),
    )
  }

  const programs = connections(house)
  app.route('/', programs.app)

  app.use(async (c, next) => {
    // Passkeys belong to the name in the address, so everybody is sent to the same name, as "localhost" for 127.0.0.1.
    const hasOtherName = house.address !== origin && c.req.header('host') === new URL(house.address).host
    if (hasOtherName && c.req.method === 'GET') {
      return c.redirect(c.req.url.replace(house.address, origin))
    }
    await next()
    c.header('cache-control', 'no-store')
    c.header('referrer-policy', 'same-origin')
    c.header('x-content-type-options', 'nosniff')
    c.header(
      'content-security-policy',
      "default-src 'self'; img-src data:; frame-ancestors 'none'; base-uri 'none'",
    )
  })

  app.get('/account', c => c.html(accountPage({ hasPasskeys })))

  app.get('/desktop-passkey', async c => {
    const callback = c.req.query('callback') ?? ''
    if (!isCallback(callback)) {
      return c.html(
        messagePage('This link doesn’t work', 'Start again from the sign-in of Plovin Arbenza.'),
        400,
      )
    }
    const anyPasskey = await house.db.selectFrom('passkeys').select('id').limit(1).executeTakeFirst()
    if (anyPasskey) return c.html(passkeyPage())
    const error = 'No passkey is set up on this server. Sign in with your email and password.'
    return c.redirect(`${callback}#${new URLSearchParams({ error })}`)
  })

  app.get(`${PASSWORD_PAGE}/:link`, async c => {
    const link = await linkOf(house, c.req.param('link'))
    if (link) return c.html(passwordPage(link.email, { hasPasskeys, isTeamServer: !house.embedded }))
    const text =
      'It works once, and only for a while. Ask for a new one with “Forgot password?” in Plovin Arbenza.'
    return c.html(messagePage('This link can’t be used any more', text), 410)
  })

  app.get('/account/allow', c => {
    const request = ConnectRequest.safeParse(c.req.query())
    const program = request.success && programs.clientName(request.data.client_id)
    if (program) return c.html(allowPage(program))
    const text = 'Start again from the program that sent you here.'
    return c.html(messagePage('This request can’t be used', text), 400)
  })

  app.route('/account/api', portalApi(house, programs))
  return app
}

export function isCallback(address: string): boolean {
  const port = CALLBACK.exec(address)?.[1]
  return port !== undefined && Number(port) < 65_536
}
