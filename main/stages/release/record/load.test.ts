// The record on the real services: whoever opens the stage, wherever, finds what has been released and the way back.

import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startProxyManager } from '../../../../test/doubles/proxy-manager'
import { config, setConfig } from '../../../core/config'
import { within } from '../../../core/time-limit'
import { createDeployment, finishDeployment, linkRun } from '../../../deploy/service'
import { writeSealed } from '../../../integrations'
import { appendRunLogs, approveStage, createPhases, patchRun, startRun } from '../../../session'
import { must } from '../../../session/for-tests'
import { testStages } from '../../for-tests'
import { saveSetup as saveTestSetup } from '../../test-deploy/setup/store'
import { entryFor } from '../for-tests'
import { confirm } from '../operations/confirm'
import { saveSetup } from '../setup/save'
import { store } from '../store'
import { view } from '../view/view'
import { approves, passesTest } from './for-tests'
import { remember } from './index-file'
import { eventChunk } from './log'
import { readSummary } from './summary'

// One database and one user folder play several computers here: each reload starts from what the
// service, the files and the host can tell at that moment. The steps build on each other, so their
// order matters.
test('what was released is known on every computer, also while its host doesn’t answer', async () => {
  const t = await testStages({ upTo: 'validation' })
  const proxy = await startProxyManager()
  onTestFinished(() => proxy.close())
  const ssh = join(t.folder, 'ssh')
  // Stands in for the ssh command: the script prints the same whatever it is asked, so one call
  // decides how the host behaves from then on.
  const host = (script: string) => {
    // One that is being started can't be written to.
    writeFileSync(`${ssh}.next`, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    // A rename swaps the file in one step, and a script that still runs keeps the old one.
    renameSync(`${ssh}.next`, ssh)
  }
  // ssh itself ends with 255 when it can't connect, so this is a host out of reach.
  host('exit 255')
  setConfig({ ...config(), sshCommand: ssh })
  // Makes a full-length commit from the tag: v1 becomes forty times 1, v2 forty times 2.
  const tested = (imageTag: string) => passesTest(t.id, { imageTag, commit: imageTag.slice(1).repeat(40) })
  // Drops the record held in memory, so that the next one is loaded anew. Files and database stay.
  const restart = async () => {
    store.driver.forget(t.id)
    return must(await store.recordOf(t.id))
  }

  await tested('v1')
  // The tested image is found already, but the stage stays locked until stage 9 is approved.
  expect(view(must(await store.recordOf(t.id)))).toMatchObject({ phase: 'locked', image: { version: 'v1' } })
  await approves(t.id, 9)
  await writeSealed('docker', 'remote', { host: '10.0.0.5', user: 'ana' })
  await writeSealed('nginx_proxy_manager', 'login', proxy.login)
  const test = { hostname: 'shop.test.example.com', containerPort: 3000, env: { KEY: 'hunter2!' } }
  must(await saveTestSetup(t.id, test, 'docker'))
  const phase = { weeks: 1, features: [], exitCriteria: [], risks: [] }
  const phases = ['Shop', 'Fixes'].map((name, at) => ({ ...phase, name, number: at + 1 }))
  must(await createPhases(t.id, { phases }))
  // Marks the second phase as one of fixes, which is why the summary below counts 1 phase and not
  // 2.
  await t.db.updateTable('phases').set({ kind: 'fixes' }).where('name', '=', 'Fixes').execute()
  const record = await restart()
  expect(view(record)).toMatchObject({ phase: 'setup', image: { version: 'v1' } })
  expect(await readSummary(record)).toMatchObject({ phases: 1 })
  const hostname = 'shop.example.com'
  // Production can't take the hostname that the test setup uses already.
  expect(await saveSetup(record, { hostname: 'shop.test.example.com' })).toMatchObject({ ok: false })
  must(await saveSetup(record, { hostname, env: 'OWN=hunter3!' }))
  expect(view(record)).toMatchObject({
    config: { hostname },
    variables: { own: ['OWN'], inherited: ['KEY'] },
  })

  // Two releases, of which this computer has made the second.
  const releases = []
  for (const imageTag of ['v1', 'v2']) {
    // v1 has been tested and approved above; v2 needs both before its release.
    if (imageTag === 'v2') {
      await tested('v2')
      await approves(t.id, 9)
    }
    const options = { environment: 'production', confirmation: 'DEPLOY', route: 'docker' } as const
    const deployment = must(await createDeployment(t.id, { ...options, imageTag, commit: null }))
    const run = must(await startRun(t.id, 10, { trigger: 'user' }))
    // The log is found through the run that is linked to the deployment, so without this link the
    // release event below would not be looked for there.
    must(await linkRun(deployment.id, run.id))
    const entry = entryFor(deployment, { hostPort: imageTag === 'v1' ? 24_000 : 24_001 })
    must(await appendRunLogs(run.id, [eventChunk({ type: 'release', deploymentId: deployment.id, entry })]))
    // Only v2 gets into this computer's own index. What is known of v1 after the reload has to
    // come from its run's log.
    if (imageTag === 'v2') remember(record, deployment.id, entry)
    must(await patchRun(run.id, { status: 'needs_review' }))
    must(await approveStage(t.id, 10, {}))
    releases.push(must(await finishDeployment(deployment.id, 'succeeded')))
  }
  const [v1, v2] = releases as [(typeof releases)[0], (typeof releases)[0]]
  const known = await restart()
  expect(view(known)).toMatchObject({
    phase: 'live',
    redeploy: { version: 'v2', deploymentId: v2.id },
    production: { hostname, live: { version: 'v2' }, previous: { version: 'v1', deploymentId: v1.id } },
  })

  expect(store.approves(known)).toBeNull()

  // What somebody wants so on another computer counts here too.
  const check = { passed: false, detail: 'It has stored /orders.', toolId: null, asks: 'stored' }
  const local = { stored_data: check }
  // A failed check that asks for consent, so that there is something to agree to.
  known.local = local
  must(await confirm(t.id, 'stored'))
  // The agreement has to have left this computer before its file is deleted, or the reload would
  // not show that it is known elsewhere.
  await store.delivered(known, within(10_000))
  rmSync(join(t.userData, 'stage10', `${t.id}.agreed.json`))
  // The failed check is put back by hand, so it can pass only because of the agreement.
  const told = Object.assign(await restart(), { local })
  expect(view(told).preflight.at(-1)).toMatchObject({ key: 'stored_data', passed: true, asks: null })

  // Once the host answers, what the address leads to counts.
  const listed = ['v1', 'v2'].map(
    (version, at) =>
      `plovin-shop-production-${version}|running|shop|${t.id}|production|${version}|${24_000 + at}||2026`,
  )
  // The quoted END keeps the shell from changing anything in the listing. Both versions run, on
  // 24000 and 24001.
  host(`cat <<'END'\n${listed.join('\n')}\nEND`)
  const target = { domain_names: [hostname], forward_scheme: 'http', forward_host: '10.0.0.5' }
  const options = { certificate_id: 0, ssl_forced: false, http2_support: false, enabled: true }
  // Port 24000 belongs to v1. The proxy therefore leads to v1, although v2 is the newest release.
  proxy.hosts.push({ id: 1, ...target, forward_port: 24_000, ...options })
  const asked = await restart()
  // Loading doesn't wait for the host; its answer reaches the record later, hence the polling.
  await vi.waitFor(() => expect(asked.live?.version).toBe('v1'))
  expect(view(asked).production).toMatchObject({ live: { version: 'v1' }, previous: null })

  // Nobody waits for a host that hangs: what was seen last is shown.
  host('sleep 20')
  const before = performance.now()
  const again = await restart()
  // The host takes 20 seconds, so staying under 15 shows that the loading didn't wait for it.
  expect(performance.now() - before).toBeLessThan(15_000)
  // The new record has no answer from the host yet, so the newest release, v2, counts as live
  // again, even though the proxy still leads to v1.
  expect(view(again)).toMatchObject({
    phase: 'live',
    checking: true,
    production: { live: { version: 'v2' } },
  })

  // Another computer has no setup, no host and no file of its own, and the validation is under way again.
  host('exit 255')
  rmSync(join(t.userData, 'stage08'), { recursive: true })
  rmSync(join(t.userData, 'stage10'), { recursive: true })
  await writeSealed('docker', 'remote', {})
  must(await startRun(t.id, 9, { trigger: 'user' }))
  const elsewhere = view(await restart())
  // With no config left, the hostname can't come from a setup. It comes from what was released.
  expect(elsewhere).toMatchObject({
    phase: 'locked',
    config: null,
    production: { hostname, live: { version: 'v2' }, previous: { version: 'v1', deploymentId: v1.id } },
  })
  // Covers both values: hunter2! from the test setup and hunter3! from production's own variables.
  expect(JSON.stringify(elsewhere)).not.toMatch(/hunter[23]!/)
})
