// The record on the real services: whoever reads it later, or elsewhere, knows what was known when it happened.

import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startProxyManager } from '../../../../test/doubles/proxy-manager'
import { config, setConfig } from '../../../core/config'
import { createDeployment, finishDeployment, linkRun, updateStep } from '../../../deploy/service'
import { testSetup } from '../../../deploy/steps/for-tests'
import { writeSealed } from '../../../integrations'
import { appendRunLogs, listStageRuns, startRun } from '../../../session'
import { must } from '../../../session/for-tests'
import type { Run } from '../../../session/records'
import { putStep } from '../../common/deploying/journey'
import { testStages } from '../../for-tests'
import { deployment as passedDeployment, planFor } from '../for-tests'
import { saveSetup } from '../setup/store'
import { store } from '../store'
import { view } from '../view/view'
import { putDeployment } from './deployments'
import { planOf } from './fold'
import { remember } from './index-file'
import { loadSlowParts, readStepLines } from './load'
import { eventChunk, stepChunks, stepKey } from './log'
import { setupMarks } from './marks'

// The test plays the deploying side by hand: it writes to the pipeline service, the index file and
// the run's log, then drops the record and checks that loading rebuilds the same view from those
// places.
test('a failed deployment is the same after a restart, and can be looked at without its setup', async () => {
  const t = await testStages({ upTo: 'deploy_test' })
  const proxy = await startProxyManager()
  onTestFinished(() => proxy.close())
  // A host whose Docker knows one container of the project.
  const ssh = join(t.folder, 'ssh')
  // Two of these fields decide the live checks below: 1111111 is the version they expect to find,
  // and 20001 is the port that the proxy's site has to forward to.
  const labels = `${t.id}|test|1111111|20001||2026`
  // The script ignores its arguments and prints the same line for whatever command it is given. It
  // needs the execute bits of 0o755, because it is started in place of ssh.
  writeFileSync(ssh, `#!/bin/sh\necho 'shop-1|running|shop|${labels}'\n`, { mode: 0o755 })
  setConfig({ ...config(), sshCommand: ssh })

  const waiting = must(await store.recordOf(t.id))
  expect(view(waiting)).toMatchObject({
    phase: 'setup',
    deployment: { automatic: true, version: '—' },
    input: { name: expect.any(String), approved: true },
    configProblem: null,
  })
  await writeSealed('docker', 'remote', { host: '10.0.0.5', user: 'ana' })
  await writeSealed('nginx_proxy_manager', 'login', proxy.login)
  // The value of KEY is looked for again near the end, where a view made without the setup must
  // not contain it.
  const { hostname, env } = testSetup({ env: { KEY: 'hunter2!' } })
  const setup = must(await saveSetup(t.id, { hostname, containerPort: 3000, env }, 'docker'))

  // The record in the store was read before the setup was saved, so it has to be read anew before
  // the phase can go from setup to waiting.
  const record = must(await store.recordOf(t.id, { reload: true }))
  expect(view(record).phase).toBe('waiting')
  const run = must(await startRun(t.id, record.stage.number, { trigger: 'user' }))
  // The list was loaded before this run began. Loading tells the stage's own runs from borrowed
  // ones by this list, so the new run has to be in it.
  record.runs = must(await listStageRuns(t.id, record.stage.number))
  const [deployment] = record.deployments as [(typeof record.deployments)[0]]
  const { id } = deployment
  putDeployment(record, must(await linkRun(id, run.id)))
  // The failed version is 2222222 while the container's label says 1111111, so the checks can tell
  // the version that was tried from the one that is live.
  remember(record, id, { version: '2222222', runIds: [run.id] })
  const plan = planFor(deployment, { marks: setupMarks(setup, 'docker'), container: 'shop-2' })
  store.log(record, run, [eventChunk({ type: 'plan', plan }, { isBorrowed: false })])
  const lines = [{ t: '12:00:00', level: 'error' as const, text: 'No space left.' }]
  // The lines are logged under the key "step:build_image", by which readStepLines finds them in a
  // run of this stage. The same array is put into the record by hand, so that the view before the
  // restart already shows them.
  store.log(record, run, stepChunks(stepKey('build_image', id, { isBorrowed: false }), lines))
  record.lines.set('build_image', lines)
  expect(store.driver.peek(t.id)).toMatchObject({ localLogs: { build_image: lines } })
  const failure = { toolId: null, unreachable: false, code: null, status: null }
  store.log(record, run, [
    eventChunk(
      { type: 'step', deploymentId: id, key: 'build_image', status: 'failed', detail: null, failure },
      { isBorrowed: false },
    ),
  ])
  // The failure is kept twice: as an event in the log, and as the step's status in the service.
  // After a restart, events come from the first and the deployment's steps from the second.
  putStep(
    record,
    id,
    'build_image',
    must(await updateStep(id, 'build_image', { status: 'failed', error: 'No space.' })),
  )
  await store.delivered(record)
  putDeployment(record, must(await finishDeployment(id, 'failed')))

  const { facts, ...before } = view(record)
  expect(before).toMatchObject({
    phase: 'failed',
    retryFrom: 'build_image',
    deployment: { version: '2222222' },
  })
  // Without forgetting the record first, recordOf could hand back the one in memory and nothing
  // would be read again.
  const restart = async () => {
    store.driver.forget(t.id)
    return must(await store.recordOf(t.id))
  }
  const again = await restart()
  expect(again).not.toBe(record)
  expect(view(again)).toMatchObject(before)
  expect(must(await readStepLines(again, 'build_image'))).toEqual(lines)
  // Equal events include equal times. Loading sorts by them and uses them to leave out what it has
  // already read.
  expect(again.events).toEqual(record.events)

  // What is live is what the address leads to.
  const target = {
    domain_names: [hostname],
    forward_scheme: 'http',
    forward_host: '10.0.0.5',
    forward_port: 20_001,
  }
  const options = { certificate_id: 0, ssl_forced: false, http2_support: false, enabled: true }
  const site = { id: 1, ...target, ...options }
  proxy.hosts.push(site)
  // Loading alone leaves live at null. Only loadSlowParts asks the host, so each check starts from
  // a new record and then waits for the slow parts.
  const live = async () => {
    const loaded = await restart()
    await loadSlowParts(loaded)
    return loaded.live
  }
  expect(await live()).toEqual({ version: '1111111' })
  // The container runs on, and nothing in it answers.
  const listed = readFileSync(ssh, 'utf8')
  // Only the first line break is replaced, so the case stands before the echo: a command that
  // names port 20001 prints 000 and ends there, while others still list the container.
  writeFileSync(ssh, listed.replace('\n', '\ncase "$*" in *http://127.0.0.1:20001*) echo 000; exit;; esac\n'))
  expect(await live()).toEqual({ version: null })
  writeFileSync(ssh, listed)
  // The proxy double holds this same object, so changing the port here moves the site. It now
  // leads to 20002, where the listed container isn't, and no version is live.
  site.forward_port = 20_002
  expect(await live()).toEqual({ version: null })
  writeFileSync(ssh, '#!/bin/sh\nexit 255\n')
  // Null means that the host couldn't be asked. That differs from a version of null, where it was
  // asked and no live version was found.
  expect(await live()).toBeNull()
  const isUnseen = async () => {
    const loaded = await restart()
    // The loaded record has only the failed deployment, so a passed one takes its place in memory
    // before the host is asked. The service keeps what it has.
    loaded.deployments = [passedDeployment()]
    await loadSlowParts(loaded)
    return loaded.isUnseen
  }
  expect(await isUnseen()).toBe(true)

  // Another computer has neither the setup nor the host.
  rmSync(join(t.userData, 'stage08'), { recursive: true })
  // Without the one, nobody has asked the other.
  expect(await isUnseen()).toBe(false)
  await writeSealed('docker', 'remote', {})
  const last = await restart()
  const elsewhere = view(last)
  // The phase and the first step's lines come from the service and the log, so they survive
  // without the setup. The empty objects match whatever the other steps hold, but there must be
  // six steps in total.
  expect(elsewhere).toMatchObject({
    phase: 'failed',
    config: null,
    steps: [{ status: 'failed', lines }, {}, {}, {}, {}, {}],
  })
  expect(JSON.stringify(elsewhere)).not.toContain('hunter2!')

  // Somebody else looks at a merged phase, whose log stands in the implementation's run.
  const source = { kind: 'phase' as const, stageNumber: 6, phaseId: 'ph', phaseNumber: 1, phaseName: 'Cart' }
  const version = { imageTag: '3333333', commit: null }
  const theirs = must(
    await createDeployment(t.id, { environment: 'test', route: 'docker', source, ...version }),
  )
  const [build] = must(await listStageRuns(t.id, 6)) as [Run]
  // The run belongs to stage 6 and isn't among the record's runs. Its log is therefore searched
  // for lines marked with the deployment's id, which the chunk below carries because it is written
  // as borrowed.
  must(await linkRun(theirs.id, build.id))
  const theirPlan = planFor(theirs, { container: 'shop-3' })
  must(await appendRunLogs(build.id, [eventChunk({ type: 'plan', plan: theirPlan }, { isBorrowed: true })]))
  must(await store.refresh(last))
  // The newest deployment has another id than before, so refreshing empties the lines and reads
  // the events anew. Events of the failed deployment are dropped, which leaves the one plan.
  expect([last.events.length, planOf(last), last.lines.size]).toEqual([1, theirPlan, 0])
  expect(view(last).phaseDeploys).toMatchObject([{ phase: 1, version: '3333333', state: 'interrupted' }])
})
