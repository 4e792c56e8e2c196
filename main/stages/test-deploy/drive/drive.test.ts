// Whole deployments of a tested product: on a real host, behind a proxy that really forwards, told to the real services.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { describeOnHost, freePort } from '../../../../test/deploy-host'
import { PATIENCE_MS } from '../../../../test/patience.mjs'
import type { Result } from '../../../core/result'
import { listDeployments } from '../../../deploy/service'
import { getProject } from '../../../session'
import { must } from '../../../session/for-tests'
import { isIdle } from '../../common/work'
import { autoFixes } from '../autopilot/state'
import { stage08 } from '../operations'
import { whatWasDeployed } from '../record/deployed'
import type { Stage08View } from '../records'
import { store } from '../store'
import { BY_HAND, FOR_BROWSERS, HOSTNAME, server, testedShop, waiting } from './for-tests'

await describeOnHost('the test environment', host => {
  type Shop = Awaited<ReturnType<typeof testedShop>>

  /** What the stage shows when nothing goes on any more. */
  const rest = async ({ id }: Shop): Promise<Stage08View> => {
    const record = must(await store.recordOf(id))
    // A wait that runs out fails here, so callers of rest never read the view of a deployment that
    // is still under way.
    expect(await isIdle(record, PATIENCE_MS)).toBe(true)
    return must(store.reply(record))
  }
  // The operations answer while the deployment is still running, so must only proves that it was
  // accepted. Whether the version passed shows in the view that rest returns.
  const after = async (shop: Shop, answer: Promise<Result<unknown>>) => {
    must(await answer)
    return rest(shop)
  }

  test('a tested product goes live by itself, outlives a version that fails, and comes back', async () => {
    const secret = 'a very secret token'
    const t = await testedShop(host, { env: { API_TOKEN: secret, GREETING: 'hello' } })
    t.commit(server('one'))
    // Looking at the stage is enough.
    expect(must(await stage08.state(t.id)).working).toMatchObject({ step: null })
    const first = await rest(t)
    expect(first).toMatchObject({
      phase: 'approved',
      error: null,
      stage: { status: 'done' },
      run: { number: 1, status: 'done' },
      environment: {
        url: `http://${HOSTNAME}:${t.proxy.port}`,
        live: { version: first.deployment?.version },
      },
    })
    // Together these are the six steps of the Docker route. A skipped step doesn't keep a
    // deployment from passing.
    expect(first.counts).toMatchObject({ done: 5, skipped: 1 })
    expect(await t.visit()).toBe('200 one')

    // This version prints the token before it serves anything, which puts the secret into the
    // output of a failing container. The search for the token at the end of the test depends on
    // that.
    t.commit(`console.log(process.env.API_TOKEN)\n${server('two', 500)}`)
    const seen = new Set<string>()
    const visitor = setInterval(() => void t.visit().then(answer => seen.add(answer)), 50)
    const second = await after(t, stage08.start(t.id))
    clearInterval(visitor)
    // The set holds each distinct answer once. A single 502 between two good visits would add a
    // second entry, and no answer at all would leave it empty, so both fail here.
    expect([...seen]).toEqual(['200 one'])
    expect(second).toMatchObject({
      phase: 'failed',
      run: { status: 'failed', error: { code: 'deploy_failed' } },
    })
    expect(second.outcome?.body).toContain(`(${first.deployment?.version}) is still live`)
    expect(await t.visit()).toBe('200 one')

    // The file lies outside of any volume. After a version passes, such files are looked up in its
    // container, and the view turns them into the warning about production.
    t.commit(`require('fs').writeFileSync('/shop/orders.db', '')\n${server('three')}`)
    const third = await after(t, stage08.start(t.id))
    // The way back leads to the first version and not to the second, which was newer but never
    // passed.
    expect(third).toMatchObject({
      phase: 'approved',
      rollbackTarget: { version: first.deployment?.version },
      production: expect.stringContaining('start without /shop/orders.db'),
    })
    const [newest] = must(await listDeployments(t.id, 'test'))
    // Only the names of the variables are expected here, not their values.
    expect(await whatWasDeployed(t.id, newest!)).toMatchObject({
      given: { variables: ['API_TOKEN', 'GREETING'], hosts: [], mounts: [], settings: [] },
    })
    expect(await t.visit()).toBe('200 three')
    const back = await after(t, stage08.rollback(t.id, third.rollbackTarget!.deploymentId))
    expect(back).toMatchObject({ phase: 'approved', deployment: { rollbackTo: first.deployment?.version } })
    expect(await t.visit()).toBe('200 one')

    // Somebody has put the product's real address on the same proxy host.
    t.proxy.hosts[0]?.domain_names.push('www.shop.example.com')
    // The address is checked after the plan is made and before the first step runs. The refusal is
    // therefore shown at step 0, and the live version hasn't been touched.
    const refused = await after(t, stage08.start(t.id))
    expect(refused.steps[0]?.error).toContain('www.shop.example.com leads to the same place')
    expect(await t.visit()).toBe('200 one')

    const file = join(t.folder, 'deploy.log')
    t.shell.answers.push(file)
    expect(must(await stage08.downloadLogs(t.id))).toBe(file)
    expect(readFileSync(file, 'utf8')).toContain('[build_image] failed')
    // The token could leak in two places, the log and the deployments as the service lists them,
    // so both are searched as one text.
    const told = [...(await t.log(8)), JSON.stringify(must(await listDeployments(t.id, 'test')))].join('\n')
    expect(told).not.toContain(secret)
    // Index 7 is the eighth stage. It stays done although the last deployment was refused.
    expect(must(await getProject(t.id)).stages[7]?.status).toBe('done')
  })

  test('a version that answers and crashes, page after page, has not passed', async () => {
    const t = await testedShop(host)
    t.commit(server('one'))
    await stage08.state(t.id)
    expect(await rest(t)).toMatchObject({ phase: 'approved' })
    // Each answer is sent in full, and 200 ms later the process exits with code 1, the extra
    // argument of setTimeout. This needs server to write exactly .end('two'): otherwise nothing is
    // replaced and the version passes.
    t.commit(server('two').replace(`.end('two')`, `.end('two', () => setTimeout(process.exit, 200, 1))`))
    const second = await after(t, stage08.start(t.id))
    expect(second).toMatchObject({ phase: 'failed', error: null })
    expect(second.steps.at(-1)?.error).toContain('crashed')
    expect(await t.visit()).toBe('200 one')
  })

  test('an address that was changed is free again, and the version that a rollback has left comes back', async () => {
    const t = await testedShop(host)
    t.commit(server('one'))
    await stage08.state(t.id)
    const first = await rest(t)
    // The copy differs from the product's own host only in its id, its domain and its empty
    // advanced_config. It must survive the change of address below.
    t.proxy.hosts.push({
      ...t.proxy.hosts[0]!,
      id: 99,
      domain_names: ['by-hand.example.com'],
      advanced_config: '',
    })

    must(await stage08.saveSetup(t.id, { hostname: FOR_BROWSERS }))
    t.commit(server('two'))
    const second = await after(t, stage08.start(t.id))
    expect(second).toMatchObject({ phase: 'approved', environment: { hostname: FOR_BROWSERS } })
    expect(await t.proxy.visit(FOR_BROWSERS)).toBe('200 two')
    // The proxy needs a moment to load what was changed.
    await expect.poll(t.visit).toContain('Congratulations')
    // In order: the host of the old address is switched off, the one made by hand is left alone,
    // and the one for the new address is on.
    expect(t.proxy.hosts.map(({ enabled }) => enabled)).toEqual([false, true, true])

    const { rollbackTarget } = second
    expect(rollbackTarget?.version).toBe(first.deployment?.version)
    t.commit('throw new Error("no database")')
    await after(t, stage08.start(t.id))
    const back = await after(t, stage08.rollback(t.id, rollbackTarget!.deploymentId))
    // The first version went live under the old address. A rollback brings back the version but
    // keeps the address of the present setup.
    expect(await t.proxy.visit(FOR_BROWSERS)).toBe('200 one')
    // The newest commit crashes, and the version that was left is the one to have.
    expect(back).toMatchObject({
      rollbackTarget: null,
      rollbackTargets: [{ version: second.deployment?.version }],
    })
    await after(t, stage08.rollback(t.id, back.rollbackTargets[0]!.deploymentId))
    expect(await t.proxy.visit(FOR_BROWSERS)).toBe('200 two')
  })

  test('a canceled version gives its port back, a retry brings it, and the user approves what answers', async () => {
    // With a fixed host port, two versions can't run side by side: the live one has to stop before
    // the next one starts. That is why visitors get a 502 below.
    const port = await freePort()
    const setup = { ports: [{ host: port, container: 3000 }] }
    const t = await testedShop(host, setup, BY_HAND)
    const first = t.commit(server('one'))
    await stage08.state(t.id)
    const live = await rest(t)
    expect(live).toMatchObject({ phase: 'live', approves: { what: first.slice(0, 7) }, gateReasons: [] })

    t.commit(waiting('two'))
    must(await stage08.start(t.id))
    const steps = async () => must(await stage08.state(t.id)).steps
    // Canceling before the container is started would leave nothing to put back, so the test waits
    // until the third step has logged its docker run.
    await expect
      .poll(async () => (await steps())[2]?.lines.map(({ text }) => text).join())
      .toContain('docker run')
    await expect(t.visit()).resolves.toMatch(/^502/)
    expect(await stage08.retry(t.id)).toMatchObject({ error: { code: 'busy' } })
    const canceled = await after(t, stage08.cancel(t.id))
    expect(canceled).toMatchObject({
      phase: 'failed',
      error: null,
      run: { status: 'canceled' },
      retryFrom: 'start_container',
      outcome: { title: 'Deployment canceled at step 3 of 6' },
    })
    // The old container has been started again, but may need a moment before it answers.
    await expect.poll(t.visit).toBe('200 one')

    must(await stage08.saveSetup(t.id, { env: { READY: '1' } }))
    // The retry keeps the commit and begins at start_container, now with READY in the setup.
    const second = await after(t, stage08.retry(t.id))
    expect(second).toMatchObject({ phase: 'live', error: null, counts: { failed: 0, pending: 0 } })
    expect(await t.visit()).toBe('200 two')

    // This mark belongs to the first version. Approving with it is a conflict, because another
    // version is live by now.
    expect(await stage08.approve(t.id, null, live.approves?.mark)).toMatchObject({
      error: { code: 'conflict' },
    })
    // The container created last is that of the second version, as long as nothing else creates
    // one on this host meanwhile.
    const container = host.engine.docker('ps', '--latest', '--quiet')
    host.engine.docker('stop', container)
    const mark = second.approves?.mark
    expect(await stage08.approve(t.id, null, mark)).toMatchObject({
      error: {
        code: 'gate_not_satisfied',
        message: `Nothing answers at ${HOSTNAME}: deploy again, or roll back.`,
      },
    })
    // Starting the same container again keeps the mark valid, so no new deployment is needed
    // before approving.
    host.engine.docker('start', container)
    await expect.poll(t.visit).toBe('200 two')
    expect(must(await stage08.approve(t.id, '  ', mark))).toMatchObject({ phase: 'approved' })
    await expect.poll(async () => must(await getProject(t.id)).stages[8]?.status).toBe('queued')
  })

  test('a version that misses a variable is given it, and goes live without a click', async () => {
    const t = await testedShop(host)
    autoFixes.choose(t.id, true)
    const missing = `console.error('Missing environment variable: APP_URL')\nprocess.exit(1)`
    t.commit(`if (!process.env.APP_URL) {\n${missing}\n}\n${server('one')}`)
    await stage08.state(t.id)
    // Polling is needed here instead of rest: the stage may be idle for a moment between the
    // failed deployment and the one that follows the fix.
    await expect.poll(async () => must(await stage08.state(t.id)).phase).toBe('approved')
    expect(await t.visit()).toBe('200 one')
    // Filling in a missing variable is listed in the trail as a fix, but doesn't use up an
    // attempt.
    expect(must(await stage08.state(t.id)).autoFix).toMatchObject({
      attempts: 0,
      trail: [{ source: 'missing-variables' }, { title: 'Passed after 1 automatic fix' }],
    })
  })
})
