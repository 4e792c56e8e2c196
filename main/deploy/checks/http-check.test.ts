/*
 * Sends real requests to small servers on this machine and compares what `httpCheck` makes of the
 * answers: the status, the error in words and whether waiting may help. The last test carries such
 * a result on to `explainFailure`, which names likely causes.
 */
import { createServer, type RequestListener } from 'node:http'
import * as https from 'node:https'
import type { AddressInfo } from 'node:net'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { makeCertificate } from '../../../test/doubles/certificate'
import { loadConfig, setConfig } from '../../core/config'
import type { StepContext } from '../steps/records'
import { httpCheck, isCloudflareCircle } from './http-check'
import { explainFailure, FailedPath } from './smoke-causes'

const { signal } = new AbortController()

beforeEach(() => setConfig(loadConfig({ PLOVIN_DNS_SERVERS: '' })))

async function site(answer: RequestListener, secure = false): Promise<string> {
  const server = secure ? https.createServer(makeCertificate('shop.test'), answer) : createServer(answer)
  onTestFinished(() => void server.close())
  // `close()` alone leaves a connection open while an answer is still being written, as with the
  // page below that doesn't end.
  onTestFinished(() => server.closeAllConnections())
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  return `${secure ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('follows up to five redirects, and needs no more of a page than its status', async () => {
  const asked: unknown[] = []
  const base = await site((request, response) => {
    asked.push(request.headers['user-agent'])
    // The number in the path counts the redirects still to come: "/5" leads to "/4" and so on down
    // to "/0". The location is relative and replaces the last part of the path.
    const left = Number(request.url!.slice(1))
    if (left) return void response.writeHead(302, { location: `${left - 1}` }).end()
    // It goes on as long as somebody listens.
    const more = setInterval(() => response.write('more'), 20)
    response.on('close', () => clearInterval(more))
  })
  expect(await httpCheck(`${base}/5`, signal)).toEqual({
    url: `${base}/5`,
    finalUrl: `${base}/0`,
    status: 200,
    error: null,
    transient: false,
    ms: expect.any(Number),
    headers: expect.any(Object),
  })
  // Five redirects make six requests. This is checked before "/6", whose requests would be added
  // to the list.
  expect(asked).toEqual(Array(6).fill('Plovin-Arbenza smoke test'))
  expect(await httpCheck(`${base}/6`, signal)).toMatchObject({
    status: null,
    error: 'too many redirects',
    transient: false,
  })
})

test('a page that Cloudflare leads to itself for ever is told from other circles', async () => {
  const base = await site(({ url }, response) => {
    const more = {
      '/cloudflare': { 'cf-ray': '8a-FRA' },
      '/cookie': { 'cf-ray': '8a-FRA', 'set-cookie': 'a=1' },
    }
    response.writeHead(301, { location: url, ...more[url as keyof typeof more] }).end()
  })
  const is = async (path: string) => isCloudflareCircle(await httpCheck(base + path, signal))
  // All three paths redirect to themselves. Only the one with Cloudflare's header and without a
  // cookie counts, since a cookie could change the next answer.
  expect([await is('/cloudflare'), await is('/cookie'), await is('/')]).toEqual([true, false, false])
})

test('a failure tells whether waiting may help', async () => {
  const base = await site(({ url = '' }, response) => {
    const [, status, location] = /^\/(\d+)(?:\?(.*))?/.exec(url)!
    response.writeHead(Number(status), location ? { location } : {}).end()
  })
  const check = async (url: string) => {
    const { status, error, transient } = await httpCheck(url, signal)
    return [status, error, transient]
  }
  expect(await check(`${base}/301`)).toEqual([301, 'answered 301', false])
  expect(await check(`${base}/404`)).toEqual([404, 'answered 404', false])
  expect(await check(`${base}/500`)).toEqual([500, 'answered 500', false])
  expect(await check(`${base}/503`)).toEqual([503, 'answered 503', true])
  expect(await check(`${base}/302?http://gone.invalid/`)).toEqual([
    null,
    'gone.invalid doesn’t resolve',
    true,
  ])
  // The login page is reported as 401, although the server itself answered 302.
  const login = 'https://vercel.com/sso-api?url=https%3A%2F%2Fshop.example.com'
  expect(await check(`${base}/302?${login}`)).toEqual([401, 'Vercel asks for a login', false])
  const secure = await site((_, response) => response.end(), true)
  // A certificate that isn't trusted counts as transient, because the right one may still be on
  // its way.
  expect(await check(secure)).toEqual([null, expect.stringMatching(/^TLS: self.signed/), true])
  expect(await check('http://127.0.0.1:1/')).toEqual([null, expect.stringMatching(/^ECONNREFUSED /), true])
  // A canceled check is not transient, or a caller would go on waiting for it.
  expect(await httpCheck(base, AbortSignal.abort())).toMatchObject({ status: null, transient: false })
})

test.each([
  ['test', []],
  ['production', [expect.stringMatching(/^The production name doesn’t reach the proxy yet/)]],
])('where nobody answers, it is said what that may mean in %s', async (environment, causes) => {
  const failed = new FailedPath('/', await httpCheck('http://127.0.0.1:1/', signal))
  // The same refused connection is explained twice, and the environment alone decides whether a
  // cause is named.
  const context = { environment, plan: {} } as unknown as StepContext
  expect(explainFailure(failed, context).causes).toEqual(causes)
})
