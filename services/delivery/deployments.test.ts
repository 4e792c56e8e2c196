/*
 * Sends requests to the delivery routes through the `builder` of `testDelivery` and checks the
 * answers, from a deployment's first step to releases, rollbacks and release notes. Most state
 * lives in the house that each call of `testDelivery` hands out, so the requests within a test
 * build on each other and their order matters. Tests about times move `clock.now` by hand, because
 * the server compares reported times with its own. The cases at the end call `checklist` directly
 * with made-up stages.
 */
import { expect, test } from 'vitest'
import type { DeployStep } from '../../main/deploy/records'
import { testDelivery } from './for-tests'
import { checklist } from './preflight'

const statuses = (steps: DeployStep[]) => steps.map(step => step.status)

test('a failed deployment is tried again from one of its steps', async () => {
  const { builder, path, run } = await testDelivery()
  const made = await builder('POST', `${path}/deployments`, {
    environment: 'test',
    imageTag: 'v1',
    commit: 'a'.repeat(40),
    route: 'vercel',
  })
  const deployment = `/deployments/${made.data.id}`
  // The order counts as well as the keys: a retry resets the steps by their position in this list.
  expect(made.data.steps.map((step: DeployStep) => step.key)).toEqual([
    'vercel_project',
    'vercel_deploy',
    'create_dns',
    'vercel_domain',
    'smoke_test',
  ])
  expect(made.data).toMatchObject({ result: 'in_progress', finishedAt: null, runIds: [] })
  expect(new Set(statuses(made.data.steps))).toEqual(new Set(['pending']))

  const runId = await run(1)
  await builder('PATCH', deployment, { runId })
  // The same run reported twice is kept once, so an application can safely repeat a report whose
  // answer it missed.
  expect((await builder('PATCH', deployment, { runId })).data.runIds).toEqual([runId])

  const step = (key: string, body: unknown) => builder('PATCH', `${deployment}/steps/${key}`, body)
  // Both requests rewrite the whole list of steps. Without the lock on the project, one could
  // overwrite the other's change, and the first step would no longer be `succeeded` when the
  // statuses are compared after the retry.
  await Promise.all([
    step('vercel_project', { status: 'succeeded' }),
    step('vercel_deploy', { status: 'running' }),
  ])
  const failed = { status: 'failed', error: 'No build', likelyCauses: ['The script is missing.'] }
  expect((await step('vercel_deploy', failed)).data).toMatchObject({ key: 'vercel_deploy', ...failed })
  await step('create_dns', { status: 'skipped' })
  // `push` isn't among the steps of this route.
  expect((await step('push', { status: 'running' })).error?.code).toBe('validation_failed')

  const retry = (fromStep: string) => builder('POST', `${deployment}/retry`, { fromStep })
  // A failed step doesn't end the deployment. Its result is still `in_progress` here, and a retry
  // needs the result `failed`.
  expect((await retry('vercel_deploy')).error?.code).toBe('invalid_state')
  await builder('PATCH', deployment, { result: 'failed', finishedAt: '2030-01-07T10:00:00.000Z' })
  expect((await retry('push')).error?.code).toBe('validation_failed')
  const again = (await retry('vercel_deploy')).data
  expect(again).toMatchObject({ result: 'in_progress', finishedAt: null })
  // The retry starts at index 1: the step before it keeps its success, and those after it are
  // reset, even `create_dns`, which was skipped.
  expect(statuses(again.steps)).toEqual(['succeeded', 'pending', 'pending', 'pending', 'pending'])
  expect(again.steps[1]).toMatchObject({ startedAt: null, error: null, likelyCauses: [] })
})

test('a release needs the exact word, a tested image and an approved validation', async () => {
  const { builder, path, finish } = await testDelivery()
  const release = { environment: 'production', imageTag: 'v1', commit: null, route: 'vercel' }
  const deploy = (more: object) => builder('POST', `${path}/deployments`, { ...release, ...more })
  // The wrong spelling is refused while the body is read, before the gate is looked at. With the
  // exact word, the next request gets as far as the gate.
  expect((await deploy({ confirmation: 'deploy' })).error?.code).toBe('validation_failed')
  // The message joins the details of all items that didn't pass, so the test looks for one
  // sentence within it.
  expect((await deploy({ confirmation: 'DEPLOY' })).error).toMatchObject({
    code: 'gate_not_satisfied',
    message: expect.stringContaining('Validation isn’t approved yet.'),
  })

  const phase = { kind: 'phase', stageNumber: 6, phaseId: 'ph', phaseNumber: 1, phaseName: 'Cart' }
  const version = { environment: 'test', imageTag: 'v1' }
  const preview = (await builder('POST', `${path}/deployments`, { ...version, source: phase })).data
  await builder('PATCH', `/deployments/${preview.id}`, { result: 'succeeded' })
  // The same image goes out once more without a `source`, so that the test environment no longer
  // shows the preview of a phase.
  const tested = await builder('POST', `${path}/deployments`, version)
  await builder('PATCH', `/deployments/${tested.data.id}`, { result: 'succeeded' })
  await finish(3)
  const options = { postReleaseNotes: true }
  expect((await deploy({ confirmation: 'DEPLOY', options })).data).toMatchObject({ options, commit: null })
  // The first release hasn't been reported as succeeded, so v1 isn't live yet and this one has to
  // pass the gate again.
  expect((await deploy({ confirmation: 'DEPLOY' })).status).toBe(201)

  // A rollback copies the `source` of its target. The version therefore counts as a preview again,
  // although the same image was also deployed without one.
  const back = await builder('POST', `${path}/environments/test/rollback`, { toDeploymentId: preview.id })
  await builder('PATCH', `/deployments/${back.data.id}`, { result: 'succeeded' })
  expect((await deploy({ confirmation: 'DEPLOY' })).error?.message).toMatch(/shows the preview of a phase/)
})

test('the newest version is live, whatever the clocks of the computers say', async () => {
  const { builder, path, clock } = await testDelivery()
  const MINUTE = 60_000
  // One computer's clock is 30 minutes ahead, the other's 30 minutes behind. Taken as reported,
  // the times would make v1 the newest.
  for (const [imageTag, wrongBy] of [
    ['v1', 30 * MINUTE],
    ['v2', -30 * MINUTE],
  ] as const) {
    const { data } = await builder('POST', `${path}/deployments`, { environment: 'test', imageTag })
    clock.now = new Date(clock.now.getTime() + MINUTE)
    const finishedAt = new Date(clock.now.getTime() + wrongBy).toISOString()
    // It is said twice, as when the first answer was lost.
    for (let time = 0; time < 2; time++) {
      // Counting minutes from the start, v1 reports 31 at minute 1 and again at minute 2, and is
      // cut down to the present, so it ends at 2. v2 begins at 3 and reports -26, which is raised
      // to its beginning, 3. So v2 is the later one.
      await builder('PATCH', `/deployments/${data.id}`, { result: 'succeeded', finishedAt })
      clock.now = new Date(clock.now.getTime() + MINUTE)
    }
  }
  expect((await builder('GET', `${path}/environments/test`)).data.liveVersion).toBe('v2')
})

test('a rollback brings a version back and leaves the later ones behind', async () => {
  const { builder, path, clock, house } = await testDelivery()
  // Each call moves the clock on by a minute, so the finishing times differ and show which report
  // was stored last.
  const finish = (id: string) => {
    clock.now = new Date(clock.now.getTime() + 60_000)
    const finishedAt = clock.now.toISOString()
    return builder('PATCH', `/deployments/${id}`, { result: 'succeeded', finishedAt })
  }
  const place = `${path}/environments/production`
  const kept = async () => {
    const { items } = (await builder('GET', `${place}/preflight`)).data
    return items.find(({ key }: { key: string }) => key === 'rollback_target_kept').detail
  }
  expect(await kept()).toMatch(/^Nothing is live yet/)
  // Releases that are there already: what they had to pass is not what this is about.
  const live: string[] = []
  for (const imageTag of ['v1', 'v2']) {
    const { data } = await builder('POST', `${path}/deployments`, {
      environment: 'test',
      imageTag,
      commit: imageTag === 'v1' ? '1234567' : '7654321',
      route: 'github_actions',
    })
    // Moved to production directly in the database, which goes around the gate. This comes before
    // `finish`, so that the success is noted for production.
    await house.db
      .updateTable('deployments')
      .set({ environment: 'production' })
      .where('id', '=', data.id)
      .execute()
    await finish(data.id)
    live.push(data.id)
  }
  expect(await kept()).toMatch(/that is live/)
  expect((await builder('GET', place)).data).toMatchObject({
    liveVersion: 'v2',
    health: 'unknown',
    url: null,
  })

  const back = await builder('POST', `${place}/rollback`, { toDeploymentId: live[0] })
  expect(back.data).toMatchObject({
    imageTag: 'v1',
    commit: '1234567',
    route: 'github_actions',
    rollbackTargetDeploymentId: live[0],
    result: 'in_progress',
  })
  // A rollback is a new deployment and changes what is live only when it succeeds.
  expect((await builder('GET', place)).data.liveVersion).toBe('v2')
  await finish(back.data.id)
  // The repeated report stores a finishing time one minute later, but doesn't mark versions or
  // write to the audit again.
  await finish(back.data.id)
  // A late report for v2, which is rolled back by now, changes nothing. The clock has still moved
  // on, hence the minute taken off below.
  await finish(live[1] ?? '')
  expect((await builder('GET', place)).data).toMatchObject({
    liveVersion: 'v1',
    lastDeployedAt: new Date(clock.now.getTime() - 60_000).toISOString(),
  })
  const listed = (await builder('GET', `${path}/deployments?environment=production`)).data
  // Newest first: the rollback, then v2, then v1. The target itself isn't marked, as only versions
  // after it are.
  expect(listed.map((each: { result: string }) => each.result)).toEqual([
    'succeeded',
    'rolled_back',
    'succeeded',
  ])
  // Matching a list also checks its length, so this proves that there is a single entry. Its
  // target is the version that was live until the rollback.
  expect((await builder('GET', `${path}/audit`)).data).toMatchObject([
    {
      action: 'deployment_rolled_back',
      target: { id: live[1] },
      metadata: { toDeploymentId: live[0] },
      actor: 'Nadia',
    },
  ])
  // Two reasons to refuse: v2 was rolled back in production, and the rollback did succeed, but in
  // production and not on the test environment.
  for (const target of [live[1], back.data.id]) {
    const environment = target === live[1] ? 'production' : 'test'
    const refused = await builder('POST', `${path}/environments/${environment}/rollback`, {
      toDeploymentId: target,
    })
    expect(refused.error?.code).toBe('invalid_state')
  }
})

test('another version on the test environment outdates the validation, which can run again', async () => {
  const { builder, path, finish, run, review, approve, project } = await testDelivery()
  const deployed = async (imageTag: string) => {
    const made = await builder('POST', `${path}/deployments`, { environment: 'test', imageTag })
    await builder('PATCH', `/deployments/${made.data.id}`, { result: 'succeeded' })
  }
  const validation = async () => {
    const { status, stale } = (await project()).stages[2]
    return [status, stale]
  }
  const release = () =>
    builder('POST', `${path}/deployments`, {
      environment: 'production',
      imageTag: 'v2',
      confirmation: 'DEPLOY',
    })
  await deployed('v1')
  await finish(3)
  // Same image and same commit, here none, as what is live: the validation stays valid.
  await deployed('v1')
  expect(await validation()).toEqual(['done', false])

  await deployed('v2')
  expect(await validation()).toEqual(['done', true])
  expect((await release()).error).toMatchObject({
    code: 'gate_not_satisfied',
    message: expect.stringContaining('What Validation was approved for has changed since'),
  })

  await review(3)
  // A new version also outdates a validation that is still waiting for its review, and then it
  // can't be approved.
  await deployed('v3')
  expect(await validation()).toEqual(['needs_review', true])
  expect((await approve(3)).error?.code).toBe('gate_not_satisfied')
  // The run begins while v3 is live, and v2 arrives before it ends. Its result must not pass for a
  // validation of v2, so the stage stays stale.
  const cutAcross = await run(3)
  await deployed('v2')
  await builder('PATCH', `/runs/${cutAcross}`, { status: 'needs_review' })
  expect(await validation()).toEqual(['needs_review', true])
  await finish(3, 3)
  expect(await validation()).toEqual(['done', false])
  const released = await release()
  expect(released.status).toBe(201)

  // What is live can go out again while the next version is on its way, and nothing else.
  await builder('PATCH', `/deployments/${released.data.id}`, { result: 'succeeded' })
  // v4 outdates the validation, yet v2 may be released again: production runs exactly this image
  // and commit, so the gate is skipped.
  await deployed('v4')
  expect((await release()).status).toBe(201)
  // The tag is the live one but the commit isn't, which makes it another version that has to pass
  // the gate.
  const other = { environment: 'production', imageTag: 'v2', commit: '1234567', confirmation: 'DEPLOY' }
  expect((await builder('POST', `${path}/deployments`, other)).error?.code).toBe('gate_not_satisfied')
})

test('approving testing leaves one deployment waiting for the application', async () => {
  const { builder, path, review, approve } = await testDelivery()
  const waiting = async () => (await builder('GET', `${path}/deployments?environment=test`)).data
  await review(1)
  expect((await approve(1)).status).toBe(200)
  expect(await waiting()).toMatchObject([
    { route: 'vercel', imageTag: null, commit: null, triggeredBy: null, result: 'in_progress' },
  ])
  // The second approval finds a deployment in which no step has begun and adds no other.
  await review(1)
  expect((await approve(1)).status).toBe(200)
  const [deployment, ...others] = await waiting()
  expect(others).toEqual([])
  // Naming the version is how an application takes over the waiting deployment. The result stays
  // `in_progress`.
  const named = await builder('PATCH', `/deployments/${deployment.id}`, {
    imageTag: '1a2b3c4',
    commit: '1a2b3c4',
  })
  expect(named.data).toMatchObject({ imageTag: '1a2b3c4', result: 'in_progress' })
})

test('environments and release notes keep what is written, field by field', async () => {
  const { builder, path, clock } = await testDelivery()
  const place = `${path}/environments/test`
  await builder('PATCH', place, { url: 'https://test.example.com', host: '10.0.0.5', health: 'healthy' })
  // Null clears a field, while one that is left out keeps its value.
  expect((await builder('PATCH', place, { host: null })).data).toMatchObject({
    url: 'https://test.example.com',
    host: null,
    health: 'healthy',
    liveVersion: null,
  })
  const notes = `${path}/environments/production/release-notes`
  expect((await builder('GET', notes)).data).toBeNull()
  const written = { version: 'v1', body: 'You can pay now.' }
  await builder('PUT', notes, written)
  const saved = (await builder('GET', notes)).data
  expect(saved).toEqual({ ...written, updatedAt: clock.now.toISOString() })
  // Somebody has written them since a draft was begun.
  for (const replaces of [null, '2020-01-01T00:00:00.000Z']) {
    // `replaces` says which state the draft was based on. Null doesn't match because notes exist
    // by now, and the old time isn't that of the saved notes.
    expect(await builder('PUT', notes, { ...written, body: 'A draft.', replaces })).toMatchObject({
      error: { code: 'conflict' },
    })
  }
  // The refused drafts left both the text and its time as they were.
  expect((await builder('GET', notes)).data).toEqual(saved)
  const draft = { ...written, body: 'A draft.', replaces: saved.updatedAt }
  expect((await builder('PUT', notes, draft)).data).toMatchObject({ body: 'A draft.' })
})

const stage = (
  number: number,
  kind: 'testing' | 'validation' | 'deploy_production',
  status: 'done' | 'running',
) => ({
  number,
  name: kind,
  kind,
  status,
  stale: 0 as const,
})
test.each([
  [
    'a validation stage that comes earlier counts',
    [stage(1, 'validation', 'done'), stage(2, 'testing', 'running')],
    true,
  ],
  ['else the stage right before', [stage(1, 'testing', 'running')], false],
  ['a release that comes first needs no approval', [], true],
])('%s', (_, before, approved) => {
  // The release stage comes last and takes the next number: 3, 2 and 1 in the three cases.
  const stages = [...before, stage(before.length + 1, 'deploy_production', 'running')]
  const { items } = checklist(stages, { version: 'v1', isPreview: true }, { isLive: false })
  // `image_signed_scanned` is open in each case, so the cases differ in the other two items. With
  // testing still running right before the release, both of these stay open.
  expect(items.filter(item => !item.passed).map(item => item.key)).toEqual(
    approved
      ? ['image_signed_scanned']
      : ['image_signed_scanned', 'validation_approved', 'migrations_reviewed'],
  )
})
