// Whole releases of a validated product: on a real host, behind a proxy that really forwards, told to the real services.

import { expect, test } from 'vitest'
import { describeOnHost } from '../../../../test/deploy-host'
import type { Result } from '../../../core/result'
import { getProject } from '../../../session'
import { must } from '../../../session/testing'
import { isIdle } from '../../common/work'
import { server } from '../../test-deploy/drive/testing'
import { cancel, deploy, redeploy, retry, rollback } from '../operations/control'
import type { Stage10View } from '../records'
import { store } from '../store'
import { LONG_MS, validatedShop } from './testing'

await describeOnHost('production', host => {
  type Shop = Awaited<ReturnType<typeof validatedShop>>

  const rest = async ({ id }: Shop): Promise<Stage10View> => {
    const r = must(await store.recordOf(id))
    expect(await isIdle(r, LONG_MS)).toBe(true)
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
    const third = await release(t)
    expect(third).toMatchObject({
      phase: 'live',
      production: { live: { version: three }, previous: { version: one } },
    })
    expect(await t.buy()).toBe('200 three')
    const { deploymentId } = third.production.previous!
    const since = performance.now()
    must(await rollback(t.id, deploymentId))
    await expect.poll(t.buy, { timeout: 30_000, interval: 50 }).toBe('200 one')
    console.log(`Back on the old version after ${Math.round(performance.now() - since)} ms`)
    expect(await rest(t)).toMatchObject({
      production: { live: { version: one } },
      outcome: { title: `Rolled back to ${one}` },
    })
    void [cancel, redeploy, retry]
  })
})
