// Whole releases of a validated product: on a real host, behind a proxy that really forwards, told to the real services.

import { expect, test, vi } from 'vitest'
import { describeOnHost } from '../../../../test/deploy-host'
import { passedName } from '../../../deploy/host/passed'
import { getProject, startIteration } from '../../../session'
import { must } from '../../../session/for-tests'
import { server } from '../../test-deploy/drive/for-tests'
import { saveNotes } from '../notes/save'
import { confirm } from '../operations/confirm'
import { deploy, redeploy, retry, rollback } from '../operations/control'
import { approves } from '../record/for-tests'
import { store } from '../store'
import { after, LOOP, ready, release, rest, validatedShop } from './for-tests'

// The tests share this one host, but each makes its own shop with `validatedShop`. That is why the
// Docker calls below pick containers by project, version or name.
await describeOnHost('production', host => {
  test('a version goes live once the word is typed, a broken one doesn’t, and one click brings the old one back', async () => {
    const t = await validatedShop(host)
    const one = await t.validated(server('one'))
    const mark = await ready(t)
    for (const word of ['deploy', ' DEPLOY', null]) {
      // The mark is the right one here, so only the word can be the reason for the refusal. It has
      // to match exactly: lower case, a leading space and no word at all are turned down.
      expect(await deploy(t.id, word, null, mark)).toMatchObject({ error: { code: 'validation_failed' } })
    }
    // The right word isn't enough either: the mark ties the click to what the user was shown, and
    // any other mark is a conflict.
    expect(await deploy(t.id, 'DEPLOY', null, 'another')).toMatchObject({ error: { code: 'conflict' } })
    const first = await release(t)
    expect(first).toMatchObject({
      phase: 'live',
      error: null,
      production: { live: { version: one }, previous: null },
    })
    expect(await t.buy()).toBe('200 one')
    expect(must(await getProject(t.id)).stages[9]?.status).toBe('done')

    // This version works on the test address, and fails with production's own name.
    const says = `process.env.SHOP ? 500 : 200`
    // The condition is put into the server's own code and is evaluated when a request comes in:
    // without SHOP it answers 200, and with `SHOP=production` 500.
    await t.validated(server('two').replace('writeHead(200)', `writeHead(${says})`))
    await t.setUp({ env: 'SHOP=production' })
    const seen = new Set<string>()
    // The set keeps each different answer once. A single error page or an answer of version two
    // during the failing release would be a second member, and the comparison below would fail.
    const customer = setInterval(() => void t.buy().then(answer => seen.add(answer)), 50)
    const second = await release(t)
    clearInterval(customer)
    expect([...seen]).toEqual(['200 one'])
    expect(second).toMatchObject({ phase: 'failed', leftovers: [], production: { live: { version: one } } })
    expect(await t.buy()).toBe('200 one')

    const three = await t.validated(server('three'))
    must(await deploy(t.id, 'DEPLOY', null, await ready(t)))
    // Another one passes its test in the same moment, and some other work's end has the record know it.
    const record = must(await store.recordOf(t.id))
    // `drive` has taken `record.image` before its work started. This puts a new object in its
    // place and leaves the taken one as it was, so the release must still bring version three
    // live, and not the one with the 0 behind it.
    record.image = {
      ...record.image!,
      name: `${record.image!.name}0`,
      version: `${three}0`,
      deploymentId: 'dep_later',
    }
    // The third version's notes are written only now.
    must(await saveNotes(t.id, { version: 'v1.1.0', body: 'Three.' }))
    const third = await rest(t)
    // The name comes from `takeNumber`, which reads the notes only when the release succeeds. The
    // previous version is one, since the failed second one never became live.
    expect(third).toMatchObject({
      phase: 'live',
      production: { live: { version: three, called: 'v1.1.0' }, previous: { version: one } },
    })
    expect(await t.buy()).toBe('200 three')
    const { deploymentId } = third.production.previous!
    const since = performance.now()
    must(await rollback(t.id, deploymentId))
    // Only the time until visitors get the old version is measured. The rest of the rollback, such
    // as stopping version three, is waited for afterwards.
    await expect.poll(t.buy, { interval: 50 }).toBe('200 one')
    console.log(`Back on the old version after ${Math.round(performance.now() - since)} ms`)
    expect(await rest(t)).toMatchObject({
      production: { live: { version: one } },
      outcome: { title: `Rolled back to ${one}` },
    })
    // The one that was left must not go on with its jobs, on production's data.
    const own = [
      '--filter',
      `label=plovin.project=${t.id}`,
      '--filter',
      'label=plovin.environment=production',
    ]
    // `docker ps` lists running containers only, one line each. If version three still ran beside
    // the old one, there would be two lines. `succeed` stops the replaced container before a
    // rollback ends, instead of keeping it for an hour or a day.
    expect(host.engine.docker('ps', ...own, '--format', '{{.Label "plovin.version"}}')).toBe(one)
  })

  test.each([
    ['run', /"needs_review"/],
    ['approval', /approve$/],
  ])('a version is live also when the service is away for the last words: the %s', async (_, about) => {
    const t = await validatedShop(host)
    const one = await t.validated(server('one'))
    // The real function is kept before the spy takes its place, as the mock would otherwise call
    // itself.
    const { fetch } = globalThis
    const away = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      const [url, init] = request
      if (about.test(String(url)) || about.test(String(init?.body))) throw new TypeError('fetch failed')
      return fetch(...request)
    })
    const unsaid = await release(t)
    away.mockRestore()
    expect(await t.buy()).toBe('200 one')
    // The result is noted and the changes are made final before the stage is approved. So the
    // deployment has succeeded and nothing is left to put back, though the phase is still
    // interrupted. The text leaves out the first letter to match both “Couldn’t” and “couldn’t”.
    expect(unsaid).toMatchObject({
      phase: 'interrupted',
      error: expect.stringContaining('ouldn’t'),
      leftovers: [],
      deployment: { result: 'succeeded' },
      production: { live: { version: one } },
    })
    expect(await after(t, retry(t.id))).toMatchObject({ phase: 'live', error: null })
    expect(must(await getProject(t.id)).stages[9]?.status).toBe('done')
  })

  test('answers of the service that get lost don’t keep a release from its end', async () => {
    const t = await validatedShop(host)
    const one = await t.validated(server('one'))
    const lost: string[] = []
    const { fetch } = globalThis
    const unsteady = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      // The request is let through first, so the service has already acted when the caller sees a
      // failure. Throwing before this call would test a service that never heard of it.
      const answer = await fetch(...request)
      const [, call] = /(deployments|approve)$/.exec(String(request[0])) ?? []
      // Each of the two calls loses its answer once; a further attempt gets through. Only a POST
      // counts.
      if (request[1]?.method !== 'POST' || !call || lost.includes(call)) return answer
      lost.push(call)
      throw new TypeError('fetch failed')
    })
    const ended = await release(t)
    unsteady.mockRestore()
    expect(lost).toEqual(['deployments', 'approve'])
    // Had the repeated request created a second deployment, two releases would be listed here.
    expect(ended).toMatchObject({ phase: 'live', error: null, releases: [{ version: one }] })
    expect(ended.releases).toHaveLength(1)
  })

  test('once its host was cleaned, production comes up with the next version', async () => {
    const t = await validatedShop(host)
    const one = await t.validated(server('one'))
    await release(t)
    const { docker } = host.engine
    docker('rm', '-f', docker('ps', '-aq', '--filter', `label=plovin.version=${one}`))
    // Every tag that begins with the version is removed, so that the host can't start it from an
    // image it still has.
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
    // The page shows the key that the container was started with, so the answer tells which setup
    // is in force.
    const one = await t.validated(server('one').replace(`'one'`, `'one ' + process.env.KEY`))
    await release(t)
    expect(await t.buy()).toBe('200 one leaked')
    must(await startIteration(t.id, { force: true }))
    await t.setUp({ env: 'KEY=new' })
    const locked = must(store.reply(must(await store.recordOf(t.id, { reload: true }))))
    expect(locked).toMatchObject({ phase: 'locked', redeploy: { version: one } })
    const again = await after(t, redeploy(t.id, 'DEPLOY', null, locked.redeploy?.deploymentId))
    // The stage waits for the next version, so `usesEarlierRun` has the redeployment borrow the
    // run of the earlier release. The stage gets no run of its own and stays locked.
    expect(again).toMatchObject({
      phase: 'locked',
      error: null,
      runs: [],
      production: { live: { version: one } },
    })
    expect(await t.buy()).toBe('200 one new')

    // The application was killed before it could say that the key's release had ended, and the next version is ready by now.
    for (let stage = 2; stage < 8; stage++) {
      if (must(await getProject(t.id)).stages[stage - 1]?.status !== 'done') await approves(t.id, stage)
    }
    await t.validated(server('two'))
    const cutOff = { result: 'in_progress', finished_at: null } as const
    const [newest] = again.releases
    // The row is put back to what a killed application leaves: begun, and without an end. The
    // reload then makes the record read it.
    await t.db.updateTable('deployments').set(cutOff).where('id', '=', newest!.deploymentId).execute()
    await store.recordOf(t.id, { reload: true })
    expect(await after(t, retry(t.id))).toMatchObject({
      phase: 'ready',
      production: { live: { version: one } },
    })
    // Ending the old redeployment must not approve the stage, which now belongs to version two.
    expect(must(await getProject(t.id)).stages[9]?.status).toBe('not_started')
  })

  test('what a version has stored where the next one wouldn’t find it holds the release until somebody says so', async () => {
    const t = await validatedShop(host)
    // The replacement begins and ends inside the quotes of `require('http')`. It becomes
    // `require('fs').appendFileSync('/orders', '1');require('http')`, so the file is written when
    // the server starts, inside the container.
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
    const record = must(await store.recordOf(t.id))
    // The reload sets off a new check, and the row counts only once that has ended. The reply is
    // read from the `record` fetched above, so the reload has to update that same object.
    const storedNow = async () => {
      must(await store.recordOf(t.id, { reload: true }))
      await vi.waitFor(() => expect(record.checking).toBe(false))
      return must(store.reply(record)).preflight.find(({ key }) => key === 'stored_data')
    }
    const inLive = (code: string) => host.engine.docker('exec', record.live!.container!, 'node', '-e', code)
    inLive(`fs.rmSync('/orders')`)
    expect(await storedNow()).toBeUndefined()
    // An empty file is enough to bring the row back.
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
    // Both names have to go: Docker keeps an image as long as another tag points to it.
    host.engine.docker('image', 'rm', image, passedName(image))
    const why = expect.stringContaining(`${one} is gone from `)
    expect(await rollback(t.id, deploymentId)).toMatchObject({ error: { message: why } })
    // After the refused rollback the view no longer offers the earlier version, and gives the same
    // reason in `noWayBack`.
    expect(must(store.reply(must(await store.recordOf(t.id))))).toMatchObject({
      production: { live: { version: two }, previous: null, noWayBack: why },
    })
  })
})
