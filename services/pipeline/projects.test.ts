/*
 * Follows projects through the HTTP routes: what their cards in the list say, how releases, pauses
 * and deletion show, who may read or write, and which input makes no project. `testProject` sets
 * up a project named Shop and hands out helpers that bring its stages to a given point, so the
 * order of the calls in each test matters. Stages are numbered from 1 in paths and helpers, but
 * from 0 in the `stages` arrays.
 */
import { expect, test } from 'vitest'
import { NEW_PROJECT, testProject } from './for-tests'

test('the list tells where each project stands', async () => {
  const { builder, id, path, run, review, finish, clock } = await testProject({ description: 'A shop' })
  const second = await builder('POST', '/projects', { ...NEW_PROJECT, name: 'Blog' })
  const card = async () =>
    (await builder('GET', '/projects')).data.find((one: { id: string }) => one.id === id)
  expect(await card()).toMatchObject({
    name: 'Shop',
    repository: 'acme/shop',
    description: 'A shop',
    state: 'running',
    currentStage: 1,
    currentStageName: 'Premise / Need',
    stageCount: 10,
    action: null,
    activity: { stageNumber: 1, runNumber: null },
  })
  // Blog was added later, and the list has the latest activity first.
  expect((await builder('GET', '/projects')).data.map((one: { name: string }) => one.name)).toEqual([
    'Blog',
    'Shop',
  ])

  // From here on Shop's activity is later than Blog's, which is why Shop leads the list further
  // down. The card's `at` is compared with this same time.
  clock.now = new Date('2030-01-08T09:00:00.000Z')
  await review(1)
  const { data: document } = await builder('POST', `${path}/artifacts`, {
    stageNumber: 1,
    fileName: 'SPEC.md',
    contentType: 'text/markdown',
    content: '# Shop',
  })
  const openComments = async () => (await card()).activity.openComments
  // Read once before there is a comment, so that a list kept from this call and not made anew
  // would still say 0 afterwards.
  expect(await openComments()).toBe(0)
  const { data: comment } = await builder('POST', `/artifacts/${document.id}/comments`, { text: 'For whom?' })
  expect(await card()).toMatchObject({
    state: 'waiting_approval',
    stageStatuses: ['needs_review', ...Array(9).fill('not_started')],
    action: { stageNumber: 1 },
    activity: { artifactName: 'SPEC.md', openComments: 1, runNumber: 1, at: clock.now.toISOString() },
  })
  expect((await builder('GET', '/projects')).data[0].id).toBe(id)
  // Only unresolved comments count, so the number falls back to 0 while the stage still waits for
  // approval.
  await builder('PATCH', `/comments/${comment.id}`, { resolved: true })
  expect(await openComments()).toBe(0)

  await finish(1)
  const failed = await run(2)
  await builder('PATCH', `/runs/${failed}`, { status: 'failed', error: { message: 'No agent', code: 'x' } })
  // The card has moved on to stage 2, and its reason is the message of the run's error, not the
  // code.
  expect(await card()).toMatchObject({ state: 'failed', activity: { stageNumber: 2, reason: 'No agent' } })
  await builder('DELETE', `/projects/${second.data.id}`)
  expect((await builder('GET', '/projects')).data).toHaveLength(1)
})

test('a product is in production when its last stage is done, with the version that is live', async () => {
  const { builder, path, finish, statuses, project, approve } = await testProject()
  await finish(10)
  expect(await statuses()).toBe(Array(10).fill('done').join(' '))
  // Each tag goes the whole way: a deployment to test that succeeds, stage 9 finished again, then
  // a confirmed one to production. With two releases that have succeeded, the card must pick the
  // newer: `releasesOf` sorts them by time and serial, and in its map v2 replaces v1.
  for (const imageTag of ['v1', 'v2']) {
    const body = { environment: 'test', imageTag }
    const tested = await builder('POST', `${path}/deployments`, body)
    await builder('PATCH', `/deployments/${tested.data.id}`, { result: 'succeeded' })
    await finish(9, 9)
    const released = await builder('POST', `${path}/deployments`, {
      ...body,
      environment: 'production',
      confirmation: 'DEPLOY',
    })
    expect(released).toMatchObject({ status: 201 })
    await builder('PATCH', `/deployments/${released.data.id}`, { result: 'succeeded' })
  }
  // Set after the releases, and still on the card, since the address is joined from the
  // environment and isn't part of a deployment.
  await builder('PATCH', `${path}/environments/production`, { url: 'https://shop.example.com' })
  expect((await builder('GET', '/projects')).data[0]).toMatchObject({
    state: 'in_production',
    activity: { version: 'v2', url: 'https://shop.example.com' },
  })
  const [live] = (await builder('GET', `${path}/deployments?environment=production`)).data
  // The image's tag is still v2. `called` comes first in the coalesce, so the card changes from
  // `v2` to `1.5.0`.
  await builder('PATCH', `/deployments/${live.id}`, { result: 'succeeded', called: '1.5.0' })
  expect((await builder('GET', '/projects')).data[0].activity.version).toBe('1.5.0')

  // A release of what is live already is approved again, with a time of its own.
  const before = (await project()).stages[9].gate.approvedAt
  expect((await approve(10)).data.gate.approvedAt > before).toBe(true)
  // Unlike stage 10, stage 9 can't be approved a second time at this point.
  expect(await approve(9)).toMatchObject({ status: 409, error: { code: 'gate_not_satisfied' } })
})

test('a paused project starts nothing, and makes up for it afterwards', async () => {
  const { builder, path, start, review, approve, finish, statuses } = await testProject()
  await finish(5)
  await review(6)
  expect((await builder('POST', `${path}/pause`)).data.paused).toBe(true)
  // A pause doesn't hold back the approval itself: stage 6 becomes done, but stage 7 stays
  // `not_started` where it would otherwise go on.
  await approve(6)
  expect(await start(7)).toMatchObject({ status: 409, error: { code: 'invalid_state' } })
  expect(await statuses()).toMatch(/^(done ){6}not_started/)
  const resumed = await builder('POST', `${path}/resume`)
  // Resuming queues stage 7, the start that the pause held back. It is then the current stage, so
  // the next one up is 8.
  expect(resumed.data).toMatchObject({ paused: false, currentStage: 7, nextUp: { stageNumber: 8 } })
  expect(resumed.data.stages[6]).toMatchObject({ status: 'queued' })
})

test('what a deleted project had answers nobody any more', async () => {
  const { builder, id, path, run } = await testProject()
  const runId = await run(1)
  const artifact = await builder('POST', `${path}/artifacts`, {
    stageNumber: 1,
    fileName: 'SPEC.md',
    contentType: 'text/markdown',
    content: 'x',
  })
  expect((await builder('DELETE', path)).status).toBe(204)
  // The run and the artifact are asked for by their own ids, without the project in the path, so
  // these routes too must notice that their project is deleted.
  for (const gone of [
    path,
    `${path}/stages`,
    `/runs/${runId}`,
    `/runs/${runId}/logs`,
    `/artifacts/${artifact.data.id}`,
  ]) {
    expect(await builder('GET', gone)).toMatchObject({ status: 404, error: { code: 'not_found' } })
  }
  // Lists answer with nothing in them, not with 404. The repository goes as well, because no other
  // project uses it.
  expect((await builder('GET', `/runs?projectId=${id}`)).data).toEqual([])
  expect((await builder('GET', '/repositories')).data).toEqual([])
})

test('nobody else reaches a project, and reviewers only read', async () => {
  const { member, workspace, here, builder, path, run } = await testProject()
  // An admin, so that what keeps them out is the other workspace and not a lack of rights.
  const stranger = await member(await workspace('Elsewhere'), 'admin')
  const reviewer = await member(here, 'reviewer')
  const runId = await run(1)
  const artifact = await builder('POST', `${path}/artifacts`, {
    stageNumber: 1,
    fileName: 'SPEC.md',
    contentType: 'text/markdown',
    content: 'x',
  })
  // A phase, a task and a backlog item have to exist, so that the stranger's 404 below can't come
  // from an id that leads nowhere.
  const phase = await builder('POST', `${path}/phases`, { phases: [{ number: 1, name: 'One' }] })
  const task = await builder('POST', `/phases/${phase.data[0].id}/tasks`, { name: 'Do it' })
  const item = await builder('POST', `${path}/backlog`, { title: 'Later' })
  const template = (await builder('GET', '/templates')).data[0]

  const reads = [path, `${path}/stages`, `${path}/stages/1/runs`, `${path}/artifacts`, `${path}/phases`]
  reads.push(`${path}/iterations`, `${path}/backlog`, `${path}/audit`, `${path}/template-sync`)
  reads.push(
    `/runs/${runId}`,
    `/runs/${runId}/logs`,
    `/templates/${template.id}`,
    `/templates/${template.id}/export`,
  )
  // The artifact has a single version, so the diff compares version 1 with itself.
  for (const part of ['', '/versions', '/content', '/diff?from=1&to=1']) {
    reads.push(`/artifacts/${artifact.data.id}${part}`)
  }
  for (const place of reads) {
    // The stranger gets the same 404 as for something that doesn't exist, so the answer doesn't
    // tell that it is there. The place is passed along to name the path when a check fails.
    expect(await stranger('GET', place), place).toMatchObject({ status: 404 })
    expect((await reviewer('GET', place)).status, place).toBe(200)
  }

  const content = { content: 'mine' }
  // Method, path and, where the route takes one, a body. Deleting the project comes last: if it
  // ever went through, the rows after it would get 404 for the wrong reason.
  const writes: [string, string, unknown?][] = [
    ['PATCH', path, { name: 'Mine' }],
    ['POST', `${path}/pause`],
    ['POST', `${path}/stages/1/runs`, { trigger: 'user' }],
    ['POST', `${path}/stages/1/approve`, {}],
    ['PATCH', `/runs/${runId}`, { status: 'failed' }],
    ['POST', `/runs/${runId}/cancel`],
    ['POST', `/runs/${runId}/logs`, { chunks: [] }],
    ['POST', `${path}/artifacts`, { ...content, stageNumber: 1, fileName: 'x', contentType: 'text/plain' }],
    ['POST', `/artifacts/${artifact.data.id}/versions`, content],
    ['PUT', `${path}/phases`, { phases: [] }],
    ['POST', `${path}/phases/${phase.data[0].id}/approve`],
    ['PATCH', `/phases/${phase.data[0].id}`, { status: 'merged' }],
    ['PATCH', `/tasks/${task.data.id}`, { status: 'done' }],
    ['POST', `${path}/iterations`, { force: true }],
    ['PATCH', `${path}/backlog/${item.data.id}`, { title: 'Mine' }],
    ['DELETE', `${path}/backlog/${item.data.id}`],
    ['POST', `${path}/template-switch`, { templateId: template.id, templateVersion: 1 }],
    ['POST', `/templates/${template.id}/publish`],
    ['DELETE', path],
  ]
  for (const write of writes) {
    expect(await stranger(...write), write[1]).toMatchObject({ status: 404 })
    // A reviewer can see the project, so the answer is 403 and not 404. It has to come before the
    // checks of state and input, as some of these writes might be refused for those too.
    expect(await reviewer(...write), write[1]).toMatchObject({ status: 403, error: { code: 'forbidden' } })
  }
  // Two of the writes would have ended this run, so its status shows that they were refused before
  // they changed something.
  expect((await builder('GET', `/runs/${runId}`)).data.status).toBe('running')
})

// Each row replaces or adds one field of an input that is otherwise good. The pipeline file has
// the right version but no stages, so it gets past the version check and fails as invalid.
test.each([
  ['a blank name', { name: ' ' }],
  ['a blank premise', { premise: '' }],
  ['an unknown template', { templateId: 'tpl_none' }],
  ['a broken pipeline file', { pipelineFile: { content: 'apiVersion: plovin/v1' } }],
])('%s makes no project', async (_what, input) => {
  const { builder } = await testProject()
  expect(await builder('POST', '/projects', { ...NEW_PROJECT, ...input })).toMatchObject({
    status: 400,
    error: { code: 'validation_failed' },
  })
  // The one project is Shop from the setup: a refused request leaves no half-made project behind.
  expect((await builder('GET', '/projects')).data).toHaveLength(1)
})
