// Two people at one test environment, and applications that die in the middle of a deployment: at the address there is always
// a version that answers, or the application brings one back by itself.

import { cpSync, existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { describeOnHost, freePort } from '../../../../test/deploy-host'
import { Died, startApplication, survives } from '../../whole-applications'
import { BY_HAND, server, testedShop, waiting } from './for-tests'

await describeOnHost('the test environment', host => {
  /** An ssh that ends the application behind the first `docker stop` after the file was made. */
  const deadly = join(host.engine.folder, 'deadly')
  // The script reads `deadly` as a switch. While that file exists, the next command with `docker
  // stop` in it still runs to its end, and only then is the application killed, so the old version
  // is down and nothing has replaced it. The file is removed before the kill, so a restarted
  // application can use the same ssh without dying again.
  const sshCommand = join(host.engine.folder, 'deadly-ssh')
  writeFileSync(
    sshCommand,
    `#!/bin/sh
case "$*" in *"docker stop"*) test -e ${deadly} && dies=1;; esac
if [ -z "$dies" ]; then exec ${host.sshCommand} "$@"; fi
rm ${deadly}
${host.sshCommand} "$@"
kill -9 $DYING_APPLICATION
`,
    { mode: 0o755 },
  )

  test('a colleague only watches until they take over, and a crash leaves the address answering', async () => {
    const port = await freePort()
    // With a fixed host port, two containers can't run side by side, because Docker publishes a
    // port for one of them only. The old version has to stop before the next one starts, and this
    // test is about that gap.
    const t = await testedShop(
      { ...host, sshCommand },
      { ports: [{ host: port, container: 3000 }], env: { READY: '1' } },
      BY_HAND,
    )
    const settings = t.addresses
    const person = await t.colleague()
    let ines = await startApplication(t, { settings })
    const ben = await startApplication(t, { person, settings })
    const look = () => ben.view('deploy_test', true)

    t.commit(server('one'))
    // Nobody asks for a start here: looking is enough, as `state` begins a waiting deployment by
    // itself.
    await ines.view('deploy_test')
    await expect.poll(async () => (await look()).phase).toBe('running')
    expect(await look()).toMatchObject({ working: null, elsewhere: { quietMs: expect.any(Number) } })
    await expect(ben.ask('deploy_test.start', t.id)).rejects.toThrow('Another computer is working')
    expect(await ines.idle('deploy_test')).toMatchObject({ phase: 'live', runs: [{ number: 1 }] })
    // Ben has no setup on his computer yet, so `config` is null, but he sees the live version and
    // nothing keeps him from approving it.
    expect(await look()).toMatchObject({ phase: 'live', config: null, gateReasons: [] })
    expect(await t.visit()).toBe('200 one')

    t.commit(waiting('two'))
    writeFileSync(deadly, '')
    await ines.ask('deploy_test.start', t.id)
    await expect(ines.idle('deploy_test')).rejects.toThrow(Died)
    // That the file is gone shows that the application died at `docker stop` and not from
    // something else.
    expect(existsSync(deadly)).toBe(false)
    expect(await t.visit()).toMatch(/^502/)
    ines = await startApplication(t, { settings })
    // Nobody has looked at the project yet.
    await expect.poll(t.visit).toBe('200 one')
    // Bringing the old version back doesn't go on with the deployment: that takes the `resume`
    // below.
    expect(await ines.idle('deploy_test')).toMatchObject({ phase: 'interrupted', error: null })
    await ines.ask('deploy_test.resume', t.id)
    expect(await ines.idle('deploy_test')).toMatchObject({ phase: 'live', error: null })
    expect(await t.visit()).toBe('200 two')

    // Ben sets the environment up as well, and goes on with what Ines can't finish.
    for (const name of readdirSync(t.userData)) {
      // This has to come before Ines saves her setup again, so that Ben keeps the one with which
      // version two went live.
      if (/^(?:integration-.*|stage08)$/.test(name)) {
        cpSync(join(t.userData, name), join(person.userData, name), { recursive: true })
      }
    }
    await ines.ask('deploy_test.saveSetup', t.id, { env: '' })
    t.commit(waiting('three'))
    await ines.ask('deploy_test.start', t.id)
    const said = async () => (await ines.view('deploy_test')).steps[2]?.lines.map(({ text }) => text).join()
    // Waiting for this line makes the takeover fall into the middle of a deployment, when a
    // container is just being started.
    await expect.poll(said).toContain('docker run')
    await ben.ask('pipeline:take-over', (await look()).run?.id)
    await ben.ask('deploy_test.resume', t.id)
    expect(await ben.idle('deploy_test')).toMatchObject({ phase: 'live', error: null })
    expect(await ines.idle('deploy_test')).toMatchObject({ error: null })
    expect(await t.visit()).toBe('200 three')
    expect((await ines.view('deploy_test', true)).phase).toBe('live')

    t.commit(waiting('four'))
    await ines.ask('deploy_test.start', t.id)
    await expect.poll(said).toContain('docker run')
    await ines.ask('quit')
    // The address is polled before `ines.end()`, so version three has to answer again without a
    // new start of her application.
    await expect.poll(t.visit).toBe('200 three')
    ines.end()

    // Somebody stops the run from where all runs are shown.
    ines = await startApplication(t, { settings })
    expect((await ines.idle('deploy_test')).phase).toBe('interrupted')
    await ines.ask('deploy_test.resume', t.id)
    const step = async () => (await ines.view('deploy_test')).working?.step
    await expect.poll(step).toBe('start_container')
    await ben.ask('pipeline:cancel-run', (await look()).run?.id)
    // A run canceled from outside counts as failed, not as interrupted, and version three still
    // has to come back.
    expect(await ines.idle('deploy_test')).toMatchObject({ phase: 'failed', run: { status: 'canceled' } })
    await expect.poll(t.visit).toBe('200 three')
  })

  test('a kill around the end of a deployment, or of its run, costs one click', async () => {
    const t = await testedShop(host, {}, BY_HAND)
    t.commit(server('one'))
    // The pattern ends behind the id, so it matches a PATCH of a deployment or a run itself, but
    // not of anything below it, such as `/deployments/dep_1/steps/build`.
    const died = await survives(t, {
      stage: 'deploy_test',
      diesBy: { requests: /^PATCH .*\/(?:deployments|runs)\/[^/]+$/ },
      settings: t.addresses,
      triesEvery: 3,
      clicks: ({ phase, approves }) => {
        if (phase === 'interrupted') return ['resume']
        if (phase === 'failed') return ['retry']
        // What has passed is never deployed again to be approved.
        if (phase === 'live') expect(approves).not.toBeNull()
        return approves ? null : ['start']
      },
    })
    // Without this check, the test would also pass if the pattern matched no request and nothing
    // was ever killed.
    expect(died).toBeGreaterThan(1)
    expect(await t.visit()).toBe('200 one')
  })
})
