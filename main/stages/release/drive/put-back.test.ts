// What was there before a release comes back: when it fails, when somebody wants it, and also when the first try to do so fails.

import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { describeOnHost } from '../../../../test/deploy-host'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import { must } from '../../../session/for-tests'
import { isIdle } from '../../common/work'
import { FOR_BROWSERS, PUBLIC, server } from '../../test-deploy/drive/for-tests'
import { confirm } from '../operations/confirm'
import { cancel, deploy, redeploy, retry, rollback } from '../operations/control'
import { store } from '../store'
import { after, ready, release, rest, validatedShop } from './for-tests'

await describeOnHost('production, put back', host => {
  test('what couldn’t be put back stays to be done, also when the next try doesn’t even begin', async () => {
    const t = await validatedShop(host)
    await t.validated(server('one'))
    await release(t)
    // This version works until somebody comes through the proxy.
    const says = `process.env.SHOP && _.headers['x-forwarded-host'] ? 500 : 200`
    // The condition groups as (SHOP and forwarded header) ? 500 : 200. A request straight to the
    // container gets 200, so the release gets as far as switching the address, and fails only
    // after that.
    const two = await t.validated(server('two').replace('writeHead(200)', `writeHead(${says})`))
    await t.setUp({ env: 'SHOP=production' })
    // `release` would wait for the end. Here the test has to step in between the switch of the
    // address and the attempt to put it back, which is also why the poll below looks every 20 ms.
    must(await deploy(t.id, 'DEPLOY', null, await ready(t)))
    await expect.poll(t.buy, { interval: 20 }).toBe('500 two')
    // One failure for each try to lead the address back: at the end of this release, in the retry
    // and before the third version. Planned before the switch, they would have hit the switch
    // itself. The cancel at the end meets none of them.
    t.proxy.plan('PUT', 500, 500, 500)
    // The empty object matches whatever the first entry says, but the list must still have two
    // entries.
    const left = [{}, { text: `shop.example.com was pointed at ${two}.` }]
    expect(await rest(t)).toMatchObject({ phase: 'failed', leftovers: left })

    // The real function is kept before the spy replaces it; calling the global one from inside the
    // mock would call the mock again, without end.
    const { fetch } = globalThis
    const away = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      if (/retry$/.test(String(request[0]))) throw new TypeError('fetch failed')
      return fetch(...request)
    })
    must(await retry(t.id))
    // `rest` would load the record anew. What counts is that the record as it stands here still
    // holds both changes after the service couldn't be reached.
    const record = must(await store.recordOf(t.id))
    expect(await isIdle(record, PATIENCE_MS)).toBe(true)
    away.mockRestore()
    expect(must(store.reply(record))).toMatchObject({ phase: 'failed', leftovers: left })

    // The service has begun with another one, and nobody here hears of it.
    await t.validated(server('three'))
    const mark = await ready(t)
    const unheard = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      // The request really goes out, and only its answer is dropped. The service therefore has a
      // third deployment for which this computer has written nothing down, and what to put back
      // must be found in the plan of the second.
      const answer = await fetch(...request)
      if (request[1]?.method === 'POST' && /deployments$/.test(String(request[0]))) {
        throw new TypeError('fetch failed')
      }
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
    // Set only after version one is live, so that version one runs without SHOP and keeps
    // answering 200.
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
    // The address still leads to two when this release begins, and three fails in the same way.
    // Going back to what it found would give customers the broken two; it ends at one because it
    // has taken over the changes that two left.
    expect(await release(t)).toMatchObject({ phase: 'failed', leftovers: [] })
    expect(await t.buy()).toBe('200 one')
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
    // The order is the old address, then the new one. The move leaves version one running at the
    // old address.
    expect(await visits()).toEqual(['200 one', '200 two'])
    // Version one was released at the old address. The rollback takes its version but the place of
    // the live release, so the second answer changes and the first stays.
    const back = await after(t, rollback(t.id, moved.production.previous?.deploymentId))
    expect(await visits()).toEqual(['200 one', '200 one'])
    expect(back.outcome).toMatchObject({
      title: `Rolled back to ${one}`,
      body: `${one} is live again on ${FOR_BROWSERS}.`,
    })
  })

  test('a first release takes the place of another site only when somebody says so, and gives it back', async () => {
    const t = await validatedShop(host)
    await t.validated(server('one'))
    const old = createServer((_, answer) => answer.end('old')).listen(0, '127.0.0.1')
    onTestFinished(() => void old.close())
    // The port is chosen by the system, and `address()` has none to give before the server
    // listens.
    await once(old, 'listening')
    const { port } = old.address() as AddressInfo
    const served = { certificate_id: 0, ssl_forced: false, http2_support: false, enabled: true }
    const target = { forward_scheme: 'http', forward_host: '127.0.0.1', forward_port: port }
    // Entered directly at the proxy, so no release knows of this site, and the address counts as
    // taken.
    t.proxy.hosts.push({ id: 77, domain_names: [PUBLIC], ...target, ...served })
    const refused = await deploy(t.id, 'DEPLOY', null, await ready(t))
    expect(refused).toMatchObject({
      error: { message: expect.stringContaining(`another site now, at 127.0.0.1:${port}`) },
    })
    const { preflight } = must(store.reply(must(await store.recordOf(t.id))))
    // The confirmation passes on what the check itself asks, so it holds for the site that was
    // found there.
    must(await confirm(t.id, preflight.find(({ key }) => key === 'address_free')?.asks))
    const live = await release(t)
    expect(await t.buy()).toBe('200 one')
    expect(live.production.previous?.version).toBe(`127.0.0.1:${port}`)
    // With a setup of its own, it gets another port.
    await t.setUp({ env: 'KEY=new' })
    // The site has to stay the way back after a redeploy too, rather than the first start of the
    // same version.
    const again = await after(t, redeploy(t.id, 'DEPLOY', null, live.redeploy?.deploymentId))
    expect(again.production.previous?.version).toBe(`127.0.0.1:${port}`)
    // The redeploy has moved the address to another port than the one noted when the site was
    // replaced. Giving it back has to reckon with the port of today.
    expect(await after(t, rollback(t.id, again.production.previous?.deploymentId))).toMatchObject({
      leftovers: [],
      error: null,
    })
    expect(await t.buy()).toBe('200 old')
  })
})
