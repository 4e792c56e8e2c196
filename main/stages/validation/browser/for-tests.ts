// For the tests of the validation's browser: a small shop, with a page for each way in which a product that doesn't work may
// look as if it did. Customers sign in at another address.

import { createServer, type IncomingMessage, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'
import { testBrowser } from '../../../integrations/for-tests'
import type { TestAccount } from '../records'
import { ValidationBrowser } from './browser'

/**
 * The apostrophe, space and double quotes give this password other spellings in quoted text and in
 * addresses: quoting as JSON turns `"` into `\"`, and an address has `%20` or `+` for the space.
 * The page `/members` checks only that it begins with `it's`.
 */
export const ANA: TestAccount = { username: 'shop', password: `it's "S3cret"` }

/**
 * Resolves to an address without a slash at its end, so callers append a path. It has to be called
 * while a test runs, because the server is closed when that test finishes. Port 0 lets the system
 * pick a free port, which can be read only once the server listens.
 */
async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener)
  onTestFinished(() => {
    server.close()
    // `close()` only refuses new connections, and a request to `/endless` is never answered, so
    // what is still open has to be cut off.
    server.closeAllConnections()
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

const html = (title: string, body: string, language = 'en') =>
  `<!doctype html><html lang="${language}"><title>${title}</title><body>${body}</body></html>`

/**
 * A GET has no body and gives a form of size 0, which the sign-in server takes for a first visit.
 */
async function formOf(request: IncomingMessage): Promise<URLSearchParams> {
  let text = ''
  for await (const part of request) text += part
  return new URLSearchParams(text)
}

/** The shop's customer is greeted by what the page finds in its own storage, and known to the server by a cookie. */
const HOME = `<h1>Welcome  to the
  shop</h1><a href="/login">Sign in</a> <a href="/empty">About</a> <a href="/gone">Our team</a><p id="hello"></p>
<a href="/leave" onclick="localStorage.clear(); sessionStorage.clear()">Sign out</a>
<script>
  const code = new URLSearchParams(location.search).get('code')
  if (code) { localStorage.token = code; sessionStorage.token = code; history.replaceState(null, '', '/') }
  const where = [localStorage.token && 'here', sessionStorage.token && 'in this tab'].filter(Boolean)
  if (where.length) document.querySelector('#hello').textContent = 'Hello Ana, known ' + where.join(' and ')
</script>`

/**
 * Without a status a page answers 200. The shop looks here last, after the paths that depend on
 * the cookie or redirect.
 */
const PAGES: Record<string, [body: string, status?: number]> = {
  '/': [HOME],
  '/pricing': ['<h1>Pricing</h1>', 404],
  '/news': ['<a href="/paid" target="_blank">Read more</a>'],
  '/empty': ['<h2>Nothing</h2><a href="/contact"><img alt=""></a>'],
  '/help': ['<a href="/gone">Payments help</a> <p>Pay at the door.</p>'],
  '/cart': ['<a href="/gone">Payments help</a> <a href="/paid">Pay</a>'],
  '/paid': ['<p>Thank you</p>'],
  '/shut': ['<a href="http://127.0.0.1:1/">Pay elsewhere</a>'],
  '/unpaid': ['<p>Unpaid: 13 tickets for <b>Ana</b>, <i>Ben</i></p>'],
  '/slow': [
    `<button onclick="setTimeout(() => { document.body.append('Done at last') }, 900)">Start</button>`,
  ],
  '/sold-out': ['<button disabled>Buy</button>'],
  '/upload': ['<button onclick="file.click()">Choose</button><input id="file" type="file" hidden>'],
  '/advert': ['<script>open("/paid")</script><a href="/empty">Go on</a>'],
  // Sends itself, at its leisure, and stays where it is.
  '/members': [
    `<p role="alert">Demo</p><form><input name="login"><input type="password"><button>Log in</button></form>
    <script>
      const form = document.querySelector('form')
      form.onsubmit = () => {
        const isRight = form.querySelector('[type=password]').value.startsWith("it's")
        for (const field of form.querySelectorAll('input')) field.disabled = true
        setTimeout(() => { form.outerHTML = isRight ? 'Members only' : 'Go away <input type="password">' }, 1500)
        return false
      }
    </script>`,
  ],
  '/code': ['<input autocomplete="one-time-code">'],
  '/ask': [`<button onclick="document.body.append(confirm('Sure?') ? 'Deleted' : 'Kept')">Delete</button>`],
}

/**
 * Each server redirects to the other: the sign-in reads `shop` only when a request comes, and by
 * then it is set. A sign-in goes from `/login` through name, password and consent to `/back`,
 * which sets the cookie and leads to `/?code=42`, where the home page's script stores 42. The
 * returned arrays keep growing as requests arrive.
 */
export async function testShop() {
  /** `isKnown`: the browser has the page already, and only asks whether it has changed. */
  const asked: { path: string; language: string | undefined; isKnown: boolean }[] = []
  const typed: Record<string, string>[] = []
  const signIn = await serve(async (request, response) => {
    const answer = (body: string) =>
      response.writeHead(200, { 'content-type': 'text/html' }).end(html('Accounts', body))
    const form = await formOf(request)
    if (form.size) typed.push(Object.fromEntries(form))
    const user = form.get('user')
    // The consent form sends neither name nor password, so it has to be recognised before the
    // checks below, which would start again with the name. A 303 makes the browser go on with a
    // GET.
    if (form.has('allow')) {
      response.writeHead(303, { location: `${shop}/back` }).end()
    } else if (form.get('password') === ANA.password) {
      answer('<form method="post"><input type="hidden" name="allow" value="1"><button>Allow</button></form>')
    } else if (form.has('password') || !user) {
      // A wrong password leads back to the first step, with an alert that repeats what was typed.
      // An empty name shows the same form without the alert.
      answer(
        `${form.has('password') ? `<p role="alert">Nobody has ${form.get('password')}!</p>` : ''}<form method="post">
        <input name="user" autocomplete="username"><button>Next</button></form>`,
      )
    } else {
      // The server remembers nothing between the steps, so the name travels along in a hidden
      // field and is posted again with the password.
      answer(
        `<form method="post"><input type="hidden" name="user" value="${user}">
        <input type="password" name="password"><button>Log in</button></form>`,
      )
    }
  })
  const shop = await serve((request, response) => {
    const { pathname } = new URL(request.url!, 'http://shop')
    const { 'accept-language': language, 'if-none-match': known, cookie } = request.headers
    asked.push({ path: request.url!, language, isKnown: known !== undefined })
    const send = (status: number, body: string) => {
      // The path in quotes is the page's ETag. When the browser sends `"/news"` back, it gets a
      // 304 without a body, while `/pricing` stays a 404 each time.
      const isUnchanged: boolean = status === 200 && known === `"${pathname}"`
      response.writeHead(isUnchanged ? 304 : status, { 'content-type': 'text/html', etag: `"${pathname}"` })
      return response.end(isUnchanged ? undefined : html('Tickets', body, 'pt-BR'))
    }
    const isCustomer = cookie?.includes('customer=')
    if (pathname === '/endless') return
    if (pathname === '/tickets.csv') {
      return response.writeHead(200, { 'content-disposition': 'attachment' }).end('1;Ana')
    }
    // Built anew for each request, so the entry that a visitor's `/account` adds below doesn't
    // affect a customer later.
    const moves: Record<string, string> = {
      '/login': `${signIn}/`,
      '/expired': `${signIn}/`,
      '/back': '/?code=42',
      '/leave': '/',
      '/loop': '/loop',
    }
    if (pathname === '/account' && !isCustomer) moves[pathname] = '/empty'
    if (moves[pathname]) {
      // Other redirects find nothing here and leave the cookie alone. `Max-Age=0` makes the
      // browser drop it, after which `isCustomer` is false.
      const customer = { '/back': 'customer=ana; HttpOnly', '/leave': 'customer=; Max-Age=0' }[pathname]
      const headers = { location: moves[pathname], ...(customer && { 'set-cookie': customer }) }
      return response.writeHead(302, headers).end()
    }
    if (pathname === '/account') return send(500, '<h1>Your account</h1>')
    if (pathname === '/orders') {
      return send(isCustomer ? 200 : 403, `<h1>Orders of ${isCustomer ? 'Ana' : 'nobody'}</h1>`)
    }
    const [body, status = 200] = PAGES[pathname] ?? ['<h1>Not found</h1>', 404]
    return send(status, body)
  })
  return { shop, signIn, asked, typed }
}

/**
 * Has to be called within a test, which disposes of the browser at its end. `lines` collects the
 * log as "cmd: browser_snapshot {}", and `cancel` aborts the signal that the browser was given.
 */
export function testValidationBrowser(base: string, executable?: string | null) {
  const tools = testBrowser(executable)
  const lines: string[] = []
  const stop = new AbortController()
  const browser = new ValidationBrowser({
    base,
    // How long it waits for what never comes.
    env: { ...tools.env, PLAYWRIGHT_MCP_TIMEOUT_ACTION: '2000' },
    signal: stop.signal,
    line: (text, level) => lines.push(`${level}: ${text}`),
  })
  onTestFinished(() => browser.dispose())
  return { ...tools, browser, lines, cancel: () => stop.abort() }
}
