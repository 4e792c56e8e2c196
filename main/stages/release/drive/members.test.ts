// Members who may only look from now on, or are taken out of the workspace, while their computer has an address half-way between
// two versions: it brings the one before back, and nobody has to ask for it.

import { cpSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { describeOnHost, freePort } from '../../../../test/deploy-host'
import { beforeDocker, ENDS } from '../../../deploy/host/for-tests'
import { call } from '../../../session'
import type { WorkspaceMember } from '../../../session/account-records'
import { must } from '../../../session/for-tests'
import { BY_HAND, server, testedShop, waiting } from '../../test-deploy/drive/for-tests'
import { type Application, startApplication } from '../../whole-applications'
import { validatedShop } from './for-tests'

/** The product answers once; started again, its container only seems to work. */
const answersOnce = (says: string) => `const files = require('fs')
if (files.existsSync('/tmp/once')) setInterval(() => {}, 1000)
else {
  files.mkdirSync('/tmp', { recursive: true })
  files.writeFileSync('/tmp/once', '')
  ${server(says).replace(ENDS, '')}}
${ENDS}`

/** Both deploy from computers that are set up alike. */
async function twoPeople(t: Awaited<ReturnType<typeof testedShop>>) {
  // The colleague gets copies of the `integration-` entries and of exactly `stage08` and
  // `stage10`; a folder such as `stage09` would stay behind. The copying comes before
  // `startApplication`, so that Ben's application finds this setup from its start. A test
  // therefore has to call this after its shop is set up, or there is nothing to copy.
  const person = await t.colleague()
  for (const name of readdirSync(t.userData)) {
    if (/^(?:integration-.*|stage(?:08|10))$/.test(name)) {
      cpSync(join(t.userData, name), join(person.userData, name), { recursive: true })
    }
  }
  const settings = t.addresses
  const members = must(await call<WorkspaceMember[]>('GET', '/workspace/members'))
  // The id is needed for the two calls below. If the list had no such email, this line would
  // throw, and the test would end here rather than change nobody's role.
  const { id } = members.find(({ email }) => email === person.email)!
  return {
    ines: await startApplication(t, { settings }),
    ben: await startApplication(t, { person, settings }),
    becomes: async (role: string) => must(await call('PATCH', `/workspace/members/${id}`, { role })),
    leaves: async () => must(await call('DELETE', `/workspace/members/${id}`)),
  }
}

/**
 * Releases as one of the two people, through their own application. The mark is read right before
 * asking, since it stands for what a release would bring at that moment: one kept from before a
 * newer version was validated would stand for something else.
 */
async function release(t: Awaited<ReturnType<typeof testedShop>>, by: Application) {
  const { approves } = await by.view('deploy_production', true)
  await by.ask('deploy_production.deploy', t.id, 'DEPLOY', { runFullValidation: false }, approves?.mark)
}

await describeOnHost('whoever deploys has to stop in the middle of it', host => {
  /** The live version has to go first. */
  const onePort = async () => ({ ports: [{ host: await freePort(), container: 3000 }] })

  test('the test environment answers again', async () => {
    // With a fixed port on the host, two versions can't run side by side. The old container has to
    // let go of the port first, and that opens the gap in which the address answers 502.
    const t = await testedShop(host, await onePort(), BY_HAND)
    const { ines, ben, becomes, leaves } = await twoPeople(t)
    t.commit(server('one'))
    // Nothing asks for a start here: looking at the stage is enough for the first version to come
    // up. The second one is started by hand below.
    await ines.view('deploy_test')
    await expect.poll(t.visit).toBe('200 one')
    expect(await ines.idle('deploy_test')).toMatchObject({ phase: 'live' })

    t.commit(waiting('two'))
    await ben.view('deploy_test', true)
    await ben.ask('deploy_test.start', t.id)
    // The 502 proves that version one has gone and version two doesn't answer yet. Changing the
    // role any earlier could stop the work before there was anything to put back.
    await expect.poll(t.visit).toMatch(/^502/)
    await becomes('reviewer')
    await expect.poll(t.visit).toBe('200 one')
    const stopped = await ben.idle('deploy_test')
    expect(stopped).toMatchObject({
      phase: 'interrupted',
      error: expect.stringContaining('An admin has changed your role'),
    })
    expect(stopped.outcome?.body).toMatch(/^Nobody works on it any more\./)

    // The same gap once more, this time left by removing the member. The role has to be given back
    // first, as a reviewer may only look.
    await becomes('product_builder')
    await ben.ask('deploy_test.resume', t.id)
    await expect.poll(t.visit).toMatch(/^502/)
    await leaves()
    await expect.poll(t.visit).toBe('200 one')
  })

  test('production answers again', async () => {
    const t = await validatedShop(host, await onePort())
    // The version is kept to check below that this release, and not the interrupted one, is shown
    // as live.
    const one = await t.validated(server('one'))
    const { ines, ben, becomes, leaves } = await twoPeople(t)
    await release(t, ines)
    expect(await ines.idle('deploy_production')).toMatchObject({ phase: 'live' })
    await t.validated(waiting('two'))
    await release(t, ben)
    await expect.poll(t.buy).toMatch(/^502/)
    await becomes('reviewer')
    await expect.poll(t.buy).toBe('200 one')
    expect((await ben.idle('deploy_production')).error).toContain('An admin has changed your role')
    // Ben could tell nobody what was put back.
    const seen = async () => (await ines.view('deploy_production', true)).leftovers
    // Each poll loads the stage anew in Ines's application, because the list there can empty some
    // time after the address already answers again.
    await expect.poll(seen).toEqual([])
    const shown = await ines.view('deploy_production')
    expect(shown).toMatchObject({ phase: 'interrupted', production: { live: { version: one } } })

    await becomes('product_builder')
    await ben.view('deploy_production', true)
    await ben.ask('deploy_production.retry', t.id)
    await expect.poll(t.buy).toMatch(/^502/)
    await leaves()
    await expect.poll(t.buy).toBe('200 one')
  })
  test('production has its newest version again when a way back is left', async () => {
    const t = await validatedShop(host, await onePort())
    const { ines, ben, becomes } = await twoPeople(t)
    // Version one leaves a file in its container when it first runs. Started again, that same
    // container finds the file and only idles, so a rollback to it stays at 502 until somebody
    // puts production back. Version two has no such limit, and is released last to be the live
    // one.
    for (const version of [answersOnce('one'), server('two')]) {
      await t.validated(version)
      await release(t, ines)
      expect(await ines.idle('deploy_production')).toMatchObject({ phase: 'live' })
    }
    const { live, previous } = (await ben.view('deploy_production', true)).production
    // The first try to start it fails, and Ben sees nothing more of the project.
    const failsOnce = `case "$*" in "start "*${live?.version}*) [ -e "$0.failed" ] || { echo >"$0.failed"; exit 1; };; esac`
    // The script runs before each docker command. The first `start` that names the live version
    // finds no `.failed` file, creates it and exits with 1; the second finds it and goes through.
    // So "200 two" can only come from a further try.
    const restore = beforeDocker(host.engine, failsOnce)
    await ben.ask('deploy_production.rollback', t.id, previous?.deploymentId)
    await expect.poll(t.buy).toMatch(/^502/)
    await becomes('reviewer')
    await expect.poll(t.buy).toBe('200 two')
    restore()
    expect((await ben.idle('deploy_production')).error).toContain('An admin has changed your role')
  })
})
