// Two people at one production: one releases, the other can watch and wait, and brings an earlier version back from a computer on
// which production was never set up.

import { cpSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { describeOnHost } from '../../../../test/deploy-host'
import { startIteration } from '../../../session'
import { must } from '../../../session/for-tests'
import { PUBLIC, server } from '../../test-deploy/drive/for-tests'
import { startApplication } from '../../whole-applications'
import { LOOP, validatedShop } from './for-tests'

/**
 * Goes along with each deployment that these tests ask for.
 */
const OPTIONS = { runFullValidation: false }

/** The host and the proxy are set up on both, production on the first alone. */
async function twoComputers(t: Awaited<ReturnType<typeof validatedShop>>) {
  const settings = t.addresses
  const person = await t.colleague()
  // Only the files of the integrations are copied. The setup of production stays behind, so the
  // colleague's computer has none until a test saves one there.
  for (const name of readdirSync(t.userData)) {
    if (name.startsWith('integration-')) cpSync(join(t.userData, name), join(person.userData, name))
  }
  return [await startApplication(t, { settings }), await startApplication(t, { person, settings })] as const
}

await describeOnHost('production', host => {
  test('a colleague waits for a release, and rolls back in the next iteration', async () => {
    const t = await validatedShop(host, {}, LOOP)
    const [ines, ben] = await twoComputers(t)
    const release = async () => {
      // The mark is read from the view just before each release and handed back with the typed
      // word, so it belongs to what Ines was shown last.
      const { approves } = await ines.view('deploy_production', true)
      await ines.ask('deploy_production.deploy', t.id, 'DEPLOY', OPTIONS, approves?.mark)
    }
    const look = () => ben.view('deploy_production', true)

    const one = await t.validated(server('one'))
    await release()
    // Polled, because the release that Ines has begun needn't show at once in Ben's application.
    await expect.poll(async () => (await look()).phase).toBe('running')
    // `working` is null since Ben's own computer does nothing. What he sees is the work of the
    // other one, and for how long it has been quiet.
    expect(await look()).toMatchObject({ working: null, elsewhere: { quietMs: expect.any(Number) } })
    await expect(ben.ask('deploy_production.cancel', t.id)).rejects.toThrow('Another computer')
    expect(await ines.idle('deploy_production')).toMatchObject({ phase: 'live', error: null })
    // A second release gives the rollback a target: "two" is live from here on, and "one" is the
    // version before it.
    await t.validated(server('two'))
    await release()
    expect(await ines.idle('deploy_production')).toMatchObject({ phase: 'live', error: null })
    expect(await t.buy()).toBe('200 two')

    // The new iteration locks the release stage while "two" stays live, so a rollback can't claim
    // a run of this stage.
    must(await startIteration(t.id, { force: true }))
    const bad = await look()
    expect(bad).toMatchObject({ phase: 'locked', production: { previous: { version: one } } })
    // The proxy answers a PUT with 500, so the rollback fails before visitors are led to "one":
    // they still get "two".
    t.proxy.plan('PUT', 500)
    await ben.ask('deploy_production.rollback', t.id, bad.production.previous?.deploymentId)
    const failed = await ben.idle('deploy_production')
    // `runs` is empty because a rollback writes into the log of an earlier release's run instead
    // of getting its own.
    expect(failed).toMatchObject({ phase: 'failed', leftovers: [], runs: [] })
    expect(await t.buy()).toBe('200 two')
    // The retry stays a way back: it asks for no run of the stage, which is locked.
    await ben.ask('deploy_production.retry', t.id)
    await expect.poll(t.buy).toBe('200 one')
    expect(await ben.idle('deploy_production')).toMatchObject({
      error: null,
      runs: [],
      production: { live: { version: one } },
    })
    // Ines did nothing herself: her view has to learn from the shared records that "one" is live
    // again.
    expect(await ines.view('deploy_production', true)).toMatchObject({
      production: { live: { version: one } },
    })
  })

  test('nobody goes on with a release with a setup that its word wasn’t typed for', async () => {
    const t = await validatedShop(host, { env: 'SHOP=production' })
    const [ines, ben] = await twoComputers(t)
    // Ben's computer would start it without any variables.
    await t.validated(server('one').replace('writeHead(200)', 'writeHead(process.env.SHOP ? 500 : 200)'))
    const { approves } = await ines.view('deploy_production', true)
    await ines.ask('deploy_production.deploy', t.id, 'DEPLOY', OPTIONS, approves?.mark)
    // SHOP is "production" in the setup, so the server answers 500 and the release fails. That
    // leaves a release which can be retried.
    expect(await ines.idle('deploy_production')).toMatchObject({ phase: 'failed' })

    // With this setup SHOP would be unset and the same version would answer 200, so only the
    // refusal below keeps Ben's retry from going live.
    await ben.ask('deploy_production.saveSetup', t.id, { hostname: PUBLIC })
    const retry = ben.ask('deploy_production.retry', t.id)
    await expect(retry).rejects.toThrow('This release was begun on another computer')
    // Changes the setup on the computer where the release was begun. There the retry may go on,
    // and without SHOP the server answers 200.
    await t.setUp({ envRemove: ['SHOP'] })
    await ines.ask('deploy_production.retry', t.id)
    expect(await ines.idle('deploy_production')).toMatchObject({ phase: 'live' })
    expect(await t.buy()).toBe('200 one')
  })
})
