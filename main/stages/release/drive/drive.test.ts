// Whole releases of a validated product: on a real host, behind a proxy that really forwards, told to the real services.

import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { describeOnHost } from '../../../../test/deploy-host'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import type { Result } from '../../../core/result'
import { passedName } from '../../../deploy/host/passed'
import { getProject, startIteration } from '../../../session'
import { must } from '../../../session/for-tests'
import { isIdle } from '../../common/work'
import { FOR_BROWSERS, PUBLIC, server } from '../../test-deploy/drive/for-tests'
import { confirm } from '../operations/confirm'
import { cancel, deploy, redeploy, retry, rollback } from '../operations/control'
import type { Stage10View } from '../records'
import { store } from '../store'
import { LOOP, validatedShop } from './for-tests'

await describeOnHost('production', host => {
  type Shop = Awaited<ReturnType<typeof validatedShop>>

  const rest = async ({ id }: Shop): Promise<Stage10View> => {
    const r = must(await store.recordOf(id))
    expect(await isIdle(r, PATIENCE_MS)).toBe(true)
    return must(store.reply(must(await store.recordOf(id, true))))
  }
  const after = async (shop: Shop, answer: Promise<Result<unknown>>) => {
    must(await answer)
    return rest(shop)
  }
  const ready = async (shop: Shop) => {
    const view = must(store.reply(must(await store.recordOf(shop.id, true))))
    return view.approves?.mark ?? ''
  }
  const release = async (shop: Shop) => after(shop, deploy(shop.id, 'DEPLOY', null, await ready(shop)))

  test('a version goes live once the word is typed, a broken one doesn’t, and one click brings the old one back', async () => {
    const t = await validatedShop(host)
    const one = await t.validated(server('one'))
    const mark = await ready(t)
    for (const word of ['deploy', ' DEPLOY', null])
      expect(await deploy(t.id, word, null, mark)).toMatchObject({ error: { code: 'validation_failed' } })
    expect(await deploy(t.id, 'DEPLOY', null, 'another')).toMatchObject({ error: { code: 'conflict' } })
    const first = await release(t)
    expect(first).toMatchObject({
      phase: 'live',
      error: null,
      production: { live: { version: one }, previous: null },
    })
    expect(await t.buy()).toBe('200 one')
    expect(must(await getProject(t.id)).stages[9]?.status).toBe('done')

    // It works on the test address, and fails with production's own name.
    const says = `process.env.SHOP ? 500 : 200`
    await t.validated(server('two').replace('writeHead(200)', `writeHead(${says})`))
    await t.setUp({ env: 'SHOP=production' })
    const seen = new Set<string>()
    const customer = setInterval(() => void t.buy().then(answer => seen.add(answer)), 50)
    const second = await release(t)
    clearInterval(customer)
    expect([...seen]).toEqual(['200 one'])
    expect(second).toMatchObject({ phase: 'failed', leftovers: [], production: { live: { version: one } } })
    expect(await t.buy()).toBe('200 one')

    const three = await t.validated(server('three'))
    must(await deploy(t.id, 'DEPLOY', null, await ready(t)))
    // Another one passes its test in the same moment, and some other work's end has the record know it.
    const r = must(await store.recordOf(t.id))
    r.image = { ...r.image!, name: `${r.image!.name}0`, version: `${three}0`, deploymentId: 'dep_later' }
    const third = await rest(t)
    expect(third).toMatchObject({
      phase: 'live',
      production: { live: { version: three }, previous: { version: one } },
    })
    expect(await t.buy()).toBe('200 three')
    const { deploymentId } = third.production.previous!
    const since = performance.now()
    must(await rollback(t.id, deploymentId))
    await expect.poll(t.buy, { interval: 50 }).toBe('200 one')
    console.log(`Back on the old version after ${Math.round(performance.now() - since)} ms`)
    expect(await rest(t)).toMatchObject({
      production: { live: { version: one } },
      outcome: { title: `Rolled back to ${one}` },
    })
  })

  test('what couldn’t be put back stays to be done, also when the next try doesn’t even begin', async () => {
    const t = await validatedShop(host)
    await t.validated(server('one'))
    await release(t)
    // It works until somebody comes through the proxy.
    const says = `process.env.SHOP && _.headers['x-forwarded-host'] ? 500 : 200`
    const two = await t.validated(server('two').replace('writeHead(200)', `writeHead(${says})`))
    await t.setUp({ env: 'SHOP=production' })
    must(await deploy(t.id, 'DEPLOY', null, await ready(t)))
    await expect.poll(t.buy, { interval: 20 }).toBe('500 two')
    t.proxy.plan('PUT', 500, 500, 500)
    const left = [{}, { text: `shop.example.com was pointed at ${two}.` }]
    expect(await rest(t)).toMatchObject({ phase: 'failed', leftovers: left })

    const { fetch } = globalThis
    const away = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      if (/retry$/.test(String(request[0]))) throw new TypeError('fetch failed')
      return fetch(...request)
    })
    must(await retry(t.id))
    const r = must(await store.recordOf(t.id))
    expect(await isIdle(r, PATIENCE_MS)).toBe(true)
    away.mockRestore()
    expect(must(store.reply(r))).toMatchObject({ phase: 'failed', leftovers: left })

    // The service has begun with another one, and nobody here hears of it.
    await t.validated(server('three'))
    const mark = await ready(t)
    const unheard = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      const answer = await fetch(...request)
      if (request[1]?.method === 'POST' && /deployments$/.test(String(request[0])))
        throw new TypeError('fetch failed')
      return answer
    })
    must(await deploy(t.id, 'DEPLOY', null, mark))
    const cutOff = await rest(t)
    unheard.mockRestore()
    expect(cutOff).toMatchObject({ phase: 'interrupted', leftovers: left })
    must(await cancel(t.id))
    expect(await rest(t)).toMatchObject({ phase: 'failed', leftovers: [] })
    expect(await t.buy()).toBe('200 one')
  })

  test('the version that customers had is still there when only the next release can lead them back to it', async () => {
    const t = await validatedShop(host)
    await t.validated(server('one'))
    await release(t)
    await t.setUp({ env: 'SHOP=production' })
    const broken = (answer: string) =>
      server(answer).replace(
        'writeHead(200)',
        `writeHead(process.env.SHOP && _.headers['x-forwarded-host'] ? 500 : 200)`,
      )
    await t.validated(broken('two'))
    must(await deploy(t.id, 'DEPLOY', null, await ready(t)))
    await expect.poll(t.buy, { interval: 20 }).toBe('500 two')
    // Neither at its end nor before the next one.
    t.proxy.plan('PUT', 500, 500)
    expect((await rest(t)).leftovers).not.toEqual([])
    await t.validated(broken('three'))
    expect(await release(t)).toMatchObject({ phase: 'failed', leftovers: [] })
    expect(await t.buy()).toBe('200 one')
  })

  test.each([
    ['run', /"needs_review"/],
    ['approval', /approve$/],
  ])('a version is live also when the service is away for the last words: the %s', async (_, about) => {
    const t = await validatedShop(host)
    const one = await t.validated(server('one'))
    const { fetch } = globalThis
    const away = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      const [url, init] = request
      if (about.test(String(url)) || about.test(String(init?.body))) throw new TypeError('fetch failed')
      return fetch(...request)
    })
    const unsaid = await release(t)
    away.mockRestore()
    expect(await t.buy()).toBe('200 one')
    expect(unsaid).toMatchObject({
      ...{ phase: 'interrupted', error: expect.stringContaining('ouldn’t'), leftovers: [] },
      ...{ deployment: { result: 'succeeded' }, production: { live: { version: one } } },
    })
    expect(await after(t, retry(t.id))).toMatchObject({ phase: 'live', error: null })
    expect(must(await getProject(t.id)).stages[9]?.status).toBe('done')
  })

  test('after a move, the version before comes back where visitors are now', async () => {
    const t = await validatedShop(host)
    const one = await t.validated(server('one'))
    await release(t)
    await t.setUp({ hostname: FOR_BROWSERS })
    expect(await rest(t)).toMatchObject({ production: { live: { version: one } } })
    await t.validated(server('two'))
    const moved = await release(t)
    const visits = () => Promise.all([PUBLIC, FOR_BROWSERS].map(t.proxy.visit))
    expect(await visits()).toEqual(['200 one', '200 two'])
    const back = await after(t, rollback(t.id, moved.production.previous?.deploymentId))
    expect(await visits()).toEqual(['200 one', '200 one'])
    expect(back.outcome).toMatchObject({
      title: `Rolled back to ${one}`,
      body: `${one} is live again on ${FOR_BROWSERS}.`,
    })
  })

  test('answers of the service that get lost don’t keep a release from its end', async () => {
    const t = await validatedShop(host)
    const one = await t.validated(server('one'))
    const lost: string[] = []
    const { fetch } = globalThis
    const unsteady = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      const answer = await fetch(...request)
      const [, call] = /(deployments|approve)$/.exec(String(request[0])) ?? []
      if (request[1]?.method !== 'POST' || !call || lost.includes(call)) return answer
      lost.push(call)
      throw new TypeError('fetch failed')
    })
    const ended = await release(t)
    unsteady.mockRestore()
    expect(lost).toEqual(['deployments', 'approve'])
    expect(ended).toMatchObject({ phase: 'live', error: null, releases: [{ version: one }] })
    expect(ended.releases).toHaveLength(1)
  })

  test('once its host was cleaned, production comes up with the next version', async () => {
    const t = await validatedShop(host)
    const one = await t.validated(server('one'))
    await release(t)
    const { docker } = host.engine
    docker('rm', '-f', docker('ps', '-aq', '--filter', `label=plovin.version=${one}`))
    docker(
      'image',
      'rm',
      ...docker('image', 'ls', '--format', '{{.Repository}}:{{.Tag}}')
        .split('\n')
        .filter(name => name.includes(`:${one}`)),
    )
    expect(await t.buy()).toMatch(/^502/)
    const two = await t.validated(server('two'))
    expect(await release(t)).toMatchObject({ phase: 'live', production: { live: { version: two } } })
    expect(await t.buy()).toBe('200 two')
  })

  test('while the next version is worked on, a leaked key is replaced', async () => {
    const t = await validatedShop(host, { env: 'KEY=leaked' }, LOOP)
    const one = await t.validated(server('one').replace(`'one'`, `'one ' + process.env.KEY`))
    await release(t)
    expect(await t.buy()).toBe('200 one leaked')
    must(await startIteration(t.id, true))
    await t.setUp({ env: 'KEY=new' })
    const locked = must(store.reply(must(await store.recordOf(t.id, true))))
    expect(locked).toMatchObject({ phase: 'locked', redeploy: { version: one } })
    const again = await after(t, redeploy(t.id, 'DEPLOY', null, locked.redeploy?.deploymentId))
    expect(again).toMatchObject({
      phase: 'locked',
      error: null,
      runs: [],
      production: { live: { version: one } },
    })
    expect(await t.buy()).toBe('200 one new')
  })

  test('a first release takes the place of another site only when somebody says so, and gives it back', async () => {
    const t = await validatedShop(host)
    await t.validated(server('one'))
    const old = createServer((_, answer) => answer.end('old')).listen(0, '127.0.0.1')
    onTestFinished(() => void old.close())
    await once(old, 'listening')
    const { port } = old.address() as AddressInfo
    const served = { certificate_id: 0, ssl_forced: false, http2_support: false, enabled: true }
    const target = { forward_scheme: 'http', forward_host: '127.0.0.1', forward_port: port }
    t.proxy.hosts.push({ id: 77, domain_names: [PUBLIC], ...target, ...served })
    const refused = await deploy(t.id, 'DEPLOY', null, await ready(t))
    expect(refused).toMatchObject({
      error: { message: expect.stringContaining(`another site now, at 127.0.0.1:${port}`) },
    })
    const { preflight } = must(store.reply(must(await store.recordOf(t.id))))
    must(await confirm(t.id, preflight.find(({ key }) => key === 'address_free')?.asks))
    const live = await release(t)
    expect(await t.buy()).toBe('200 one')
    expect(live.production.previous?.version).toBe(`127.0.0.1:${port}`)
    // With a setup of its own, it gets another port.
    await t.setUp({ env: 'KEY=new' })
    const again = await after(t, redeploy(t.id, 'DEPLOY', null, live.redeploy?.deploymentId))
    expect(again.production.previous?.version).toBe(`127.0.0.1:${port}`)
    expect(await after(t, rollback(t.id, again.production.previous?.deploymentId))).toMatchObject({
      leftovers: [],
      error: null,
    })
    expect(await t.buy()).toBe('200 old')
  })

  test('what a version has stored where the next one wouldn’t find it holds the release until somebody says so', async () => {
    const t = await validatedShop(host)
    const keeps = (says: string) =>
      server(says).replace('http', "fs').appendFileSync('/orders', '1');require('http")
    const one = await t.validated(keeps('one'))
    await release(t)
    const two = await t.validated(server('two'))
    const mark = await ready(t)
    expect(await deploy(t.id, 'DEPLOY', null, mark)).toMatchObject({
      error: { code: 'gate_not_satisfied', message: expect.stringContaining(`${one} has stored /orders in`) },
    })
    // Mended on the host, and looked at once more.
    const r = must(await store.recordOf(t.id))
    const storedNow = async () => {
      must(await store.recordOf(t.id, true))
      await vi.waitFor(() => expect(r.checking).toBe(false))
      return must(store.reply(r)).preflight.find(({ key }) => key === 'stored_data')
    }
    const inLive = (code: string) => host.engine.docker('exec', r.live!.container!, 'node', '-e', code)
    inLive(`fs.rmSync('/orders')`)
    expect(await storedNow()).toBeUndefined()
    inLive(`fs.writeFileSync('/orders', '')`)
    const row = await storedNow()
    expect(await confirm(t.id, 'another')).toMatchObject({ ok: false })
    must(await confirm(t.id, row?.asks))
    const { production } = await release(t)
    expect(production).toMatchObject({ live: { version: two }, previous: { version: one } })

    // Somebody cleans the host.
    const { deploymentId = '' } = production.previous ?? {}
    const { container, image } = must(await store.recordOf(t.id)).entries[deploymentId]!.plan
    host.engine.docker('rm', '-f', container)
    host.engine.docker('image', 'rm', image, passedName(image))
    const why = expect.stringContaining(`${one} is gone from `)
    expect(await rollback(t.id, deploymentId)).toMatchObject({ error: { message: why } })
    expect(must(store.reply(must(await store.recordOf(t.id))))).toMatchObject({
      production: { live: { version: two }, previous: null, noWayBack: why },
    })
  })
})
