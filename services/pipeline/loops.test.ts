/*
 * Drives whole projects through the service's routes and checks what a loop does between stages,
 * plans and iterations. Each test sets up its own project, moves it along with the helpers that it
 * gets from `testProject`, and then reads the outcome back through `builder`, which answers a
 * status with data or an error. The steps within a test build on each other: a later expectation
 * counts the runs, phases and backlog items that earlier steps have left, so a step can't be moved
 * or dropped alone. Stages are numbered from 1, while the `stages` array starts at 0, so
 * `stages[5]` is stage 6.
 */
import { expect, test } from 'vitest'
import { testProject } from './for-tests'
import { STANDARD } from './template-store'

/** Testing returns to implementation; a release leads to the next iteration at the features. */
const PIPELINE = JSON.stringify({
  apiVersion: 'plovin/v1',
  spec: {
    kind: 'loop',
    stages: STANDARD,
    loop: {
      reentryStageId: 'features',
      phases: [
        {
          id: 'test',
          name: 'Test',
          stageIds: ['testing'],
          onFailure: { action: 'return', returnToStageId: 'implementation', maxAttempts: 1 },
        },
      ],
    },
  },
})
/**
 * Tests that need another gate, more attempts or a pipeline without a loop call `testProject`
 * themselves with their own file.
 */
const loopProject = () => testProject({ pipelineFile: { content: PIPELINE } })

// The pipeline allows one return. The first high finding therefore sends the project from stage 7
// back to 6, and the second one stops at stage 7 until somebody dismisses it.
test('findings go back to the code as tasks, once each, and new code is tested again', async () => {
  const { builder, path, run, finish, approve, project, statuses } = await loopProject()
  await finish(5)
  await builder('POST', `${path}/phases`, { phases: [{ number: 1, name: 'Core' }] })
  // The finding has to be there before the run is closed, since closing is what decides between a
  // return and a review. `closed` holds the answer to that last request, whose status can differ
  // from the `needs_review` that was asked for.
  const testing = async (severity: string) => {
    const id = await run(7)
    const check = await builder('POST', `/runs/${id}/checks`, { toolId: 'semgrep', name: 'Semgrep' })
    const found = await builder('POST', `/checks/${check.data.id}/findings`, {
      findings: [{ severity, title: 'SQL from input' }],
    })
    const closed = await builder('PATCH', `/runs/${id}`, { status: 'needs_review' })
    return { id, finding: found.data[0].id, closed: closed.data }
  }

  await run(6)
  // The only phase of the plan isn't merged yet, which is enough to hold back stage 6. The same
  // approval passes once the loop below has merged it.
  expect(await approve(6)).toMatchObject({ error: { code: 'gate_not_satisfied' } })
  const [phase] = (await builder('GET', `${path}/phases`)).data
  // The second round repeats the approval of a phase that is merged already: it has to answer the
  // same and not fail.
  for (const _ of ['merged', 'said again']) {
    expect((await builder('POST', `${path}/phases/${phase.id}/approve`)).data.status).toBe('merged')
  }
  await approve(6)
  // The statuses come as one string in the order of the stages: six done, the seventh queued, and
  // the eighth beginning with `not`, for `not_started`.
  expect(await statuses()).toMatch(/^(done ){6}queued not/)

  const first = await testing('high')
  expect(first.closed).toMatchObject({
    status: 'failed',
    error: { code: 'returned', message: 'Returned to stage 06 · Implementation.' },
  })
  // The same cause is expected in two places: in the `loopReturn` of stage 6, for people, and in
  // the parameters of the run queued there, for the agent.
  const from = {
    stageNumber: 7,
    runId: first.id,
    reasons: ['1 finding is open.'],
    findingIds: [first.finding],
  }
  const { stages } = await project()
  expect(stages[5]).toMatchObject({
    status: 'queued',
    loopReturn: { iteration: 1, from, attempts: 1, maxAttempts: 1 },
  })
  // Testing starts from nothing after a return: its failed run no longer counts as its current
  // one.
  expect(stages[6]).toMatchObject({ status: 'not_started', currentRunId: null })
  // Attempt 2, because `run(6)` above was the first. Nobody asked for this one, hence the trigger
  // `auto`.
  expect((await builder('GET', `/runs/${stages[5].currentRunId}`)).data).toMatchObject({
    trigger: 'auto',
    attempt: 2,
    inputs: { params: { returnFrom: from } },
  })
  // The plan had one phase, so the phase with the fixes is added behind it as number 2.
  const fixes = (await builder('GET', `${path}/phases`)).data[1]
  expect(fixes).toMatchObject({ number: 2, kind: 'fixes' })
  expect(fixes.tasks).toMatchObject([
    { name: 'Fix: SQL from input', status: 'pending', origin: 'fix_finding', findingId: first.finding },
  ])

  const plan = [
    { number: 1, name: 'Core' },
    { number: 2, name: 'More' },
  ]
  // The new plan claims number 2, which the fixes hold. Core is recognised and keeps its id and
  // its merged status, More is new, and the fixes move to number 3 under the id they had.
  const replanned = await builder('PUT', `${path}/phases`, { phases: plan })
  expect(replanned.data).toMatchObject([
    { id: phase.id, status: 'merged' },
    { name: 'More', status: 'pending' },
  ])
  expect((await builder('GET', `${path}/phases`)).data[2]).toMatchObject({ id: fixes.id, number: 3 })
  // An unmerged phase of the plan held back stage 6 before, so the added one is merged ahead of
  // the next approval.
  await builder('POST', `${path}/phases/${replanned.data[1].id}/approve`)

  // The one attempt is used up: now a person decides.
  await approve(6)
  const second = await testing('high')
  expect(second.closed.status).toBe('needs_review')
  // Waiting for a person doesn't mean that the person can wave it through: the gate stays shut
  // while the finding is open, and opens once it is dismissed with a reason.
  expect((await approve(7)).error).toMatchObject({
    code: 'gate_not_satisfied',
    message: 'One finding is still open.',
  })
  await builder('POST', `/findings/${second.finding}/dismiss`, { reason: 'Test data' })
  expect((await approve(7)).status).toBe(200)
  // Approving the tests has begun a deployment by itself: no person is named as its trigger, and
  // it has no image tag yet.
  const { data: deployments } = await builder('GET', `${path}/deployments?environment=test`)
  expect(deployments).toMatchObject([{ imageTag: null, result: 'in_progress', triggeredBy: null }])
  expect(await statuses()).toMatch(/^(done ){7}queued/)

  // The slice from 4 to 7 gives stages 5, 6 and 7, in that order.
  const stale = async () =>
    (await project()).stages.slice(4, 7).map((stage: { stale: boolean }) => stage.stale)
  // Planning anew makes what was built and tested from the old plan outdated, but not the plan
  // itself.
  await finish(5)
  expect(await stale()).toEqual([false, true, true])
  // All that the new plan asks for is built already.
  await builder('PUT', `${path}/phases`, { phases: plan })
  // The identical plan clears stage 6 only. Testing stays outdated until it runs again.
  expect(await stale()).toEqual([false, false, true])
})

// Follows a handful of features and backlog items through four iterations: the first two are
// released, the third is given up, and the fourth inherits what is left.
test('an iteration ships what was chosen and hands the rest to the next one', async () => {
  const { builder, path, start, review, approve, finish, project, statuses } = await loopProject()
  // A feature that isn't included always goes to the backlog here. The name in capitals tells a
  // title in the backlog from the id of its feature.
  const choice = (featureId: string, included: boolean) => ({
    featureId,
    included,
    movedToBacklog: !included,
    name: featureId.toUpperCase(),
    description: '',
  })
  // One string per item, such as `Faster open null`: title, status and target iteration. The
  // newest item comes first, so the order is part of each expectation.
  const backlog = async () =>
    (await builder('GET', `${path}/backlog`)).data.map(
      (item: { title: string; status: string; targetIteration: number | null }) =>
        `${item.title} ${item.status} ${item.targetIteration}`,
    )
  await finish(1)
  await review(2)
  await approve(2, {
    featureSelection: [choice('cart', true), choice('search', false), choice('gifts', false)],
  })
  await builder('POST', `${path}/backlog`, { kind: 'feedback', title: ' Faster ' })
  // Search was left out before gifts, so gifts is the newer item and stands above it. Cart was
  // chosen and had no item, so it gets none. The spaces around `Faster` are trimmed when the item
  // is read.
  expect(await backlog()).toEqual(['Faster open null', 'GIFTS open null', 'SEARCH open null'])

  const next = (force = false) => builder('POST', `${path}/iterations`, { force })
  expect(await next()).toMatchObject({ status: 409, error: { code: 'iteration_not_shipped' } })
  await start(3)
  // `force` only does without the release. It doesn't get past a stage that has been started.
  expect(await next(true)).toMatchObject({ status: 409, error: { code: 'conflict' } })
  await finish(10, 3)

  // The loop re-enters at the stage with the id `features`, so iteration 2 begins at stage 2 and
  // not at 1.
  expect((await next()).data).toMatchObject({ iteration: 2, currentStage: 2, state: 'running' })
  // The premise, and the two designs that are made once, are carried over.
  expect(await statuses()).toBe(
    'done not_started done done not_started not_started not_started not_started not_started not_started',
  )
  expect((await project()).stages[2]).toMatchObject({
    carried: { fromIteration: 1 },
    gate: { satisfied: true },
  })
  expect(await backlog()).toEqual(['Faster scheduled 2', 'GIFTS scheduled 2', 'SEARCH scheduled 2'])
  // The first record shows the progress written to its row when it ended, and the features that it
  // shipped, which is cart alone. The second is computed from the project as it stands: stages 1,
  // 3 and 4 are done, which makes 3 of 10, and nothing is chosen yet.
  expect((await builder('GET', `${path}/iterations`)).data).toMatchObject([
    { number: 1, status: 'shipped', stagesDone: 10, featureCount: 1, shippedAt: expect.any(String) },
    { number: 2, status: 'running', stagesDone: 3, stagesTotal: 10, featureCount: 0, shippedAt: null },
  ])

  // Cart is live since iteration 1 and is listed as shipped. The backlog holds what is scheduled
  // for iteration 2, newest first.
  const run = await builder('GET', `/runs/${await review(2)}`)
  expect(run.data).toMatchObject({
    number: 2,
    iteration: 2,
    inputs: {
      shipped: [{ id: 'cart', name: 'CART', iteration: 1 }],
      backlog: [
        { title: 'Faster' },
        { source: { type: 'feature_selection', id: 'gifts' } },
        { title: 'SEARCH' },
      ],
    },
  })
  await builder('POST', `${path}/backlog`, { kind: 'incident', title: 'Orders get lost' })
  const [lost, faster] = (await builder('GET', `${path}/backlog`)).data
  // An item added while an iteration runs stays open, because only the start of an iteration
  // schedules the backlog. Here it is scheduled by hand, so that the release has something to give
  // back.
  await builder('PATCH', `${path}/backlog/${lost.id}`, { status: 'scheduled', targetIteration: 2 })
  const chosen = [
    { ...choice('search', true), answers: [faster.id] },
    choice('gifts', false),
    { ...choice('notes', false), answers: [lost.id] },
  ]
  await approve(2, { featureSelection: chosen })
  // Choosing touches only the items that stem from the features themselves. Search stays scheduled
  // for 2, gifts goes from scheduled to open, and notes gets a new item. The two items that
  // features claim to answer wait for the release.
  expect(await backlog()).toEqual([
    'NOTES open null',
    'Orders get lost scheduled 2',
    'Faster scheduled 2',
    'GIFTS open null',
    'SEARCH scheduled 2',
  ])

  // Another premise after all: the features were chosen from the old one. What was carried over stays as it is.
  await review(1)
  await approve(1)
  const outdated = (await project()).stages.filter(({ stale }: { stale: boolean }) => stale)
  expect(outdated.map(({ number }: { number: number }) => number)).toEqual([2])
  // The release brings search, which names Faster among its answers, so both become done in
  // iteration 2. Notes claims to answer the lost orders but was left out, so that item goes from
  // scheduled back to open. Gifts was open already and isn't touched.
  await finish(10, 5)
  // Done is what a released feature answers.
  expect(await backlog()).toEqual([
    'NOTES open null',
    'Orders get lost open null',
    'Faster done 2',
    'GIFTS open null',
    'SEARCH done 2',
  ])
  // Somebody touches up the list after the release: what is live isn't to be built once more, and what is new isn't live.
  await review(2)
  // Search was among the chosen features before, so its done item is left alone. Late is new and
  // has no item, and it gets none yet: only the end of the iteration puts an unbuilt choice into
  // the backlog.
  await approve(2, {
    featureSelection: [choice('search', true), choice('late', true), choice('gifts', false)],
  })

  // Nor does the same product bring it, when it is released once more.
  await review(10)
  // Late was chosen after the last build, so this release can't count it as live. It is added to
  // the backlog when the iteration ends.
  expect(await approve(10)).toMatchObject({ status: 200 })

  // What an iteration without a release was to bring goes on to the one after it.
  await next()
  await review(2)
  await approve(2, { featureSelection: [choice('given-up', true), choice('gifts', true)] })
  // Iteration 3 has no release, hence `force`. Given-up gets an item now, while gifts has one that
  // moves from target 3 to 4. What is done keeps its 2.
  await next(true)
  expect(await backlog()).toEqual([
    'GIVEN-UP scheduled 4',
    'LATE scheduled 4',
    'NOTES scheduled 4',
    'Orders get lost scheduled 4',
    'Faster done 2',
    'GIFTS scheduled 4',
    'SEARCH done 2',
  ])
  const { inputs } = (await builder('GET', `/runs/${await review(2)}`)).data
  expect(inputs.shipped.map(({ id }: { id: string }) => id)).toEqual(['cart', 'search'])
  // The five items scheduled for iteration 4. The two that are done are left out.
  expect(inputs.backlog).toHaveLength(5)
})

test('a feature that was chosen late is live once it is built, whatever is approved anew afterwards', async () => {
  const { builder, path, review, approve, finish } = await loopProject()
  // A choice replaces the one before it, so cart has to be named again when late joins it.
  const choose = async (...ids: string[]) => {
    await review(2)
    const featureSelection = ids.map(featureId => ({
      featureId,
      included: true,
      movedToBacklog: false,
      name: featureId,
      description: '',
    }))
    expect(await approve(2, { featureSelection })).toMatchObject({ status: 200 })
  }
  await finish(1)
  await choose('cart')
  await finish(6, 3)
  await choose('cart', 'late')
  // Planning and building run once more, which is what makes late a built feature. Approving stage
  // 4 again after that mustn't take it back.
  await finish(6, 5)
  await finish(4, 4)
  await finish(10, 7)
  await builder('POST', `${path}/iterations`)
  const { inputs } = (await builder('GET', `/runs/${await review(2)}`)).data
  expect(inputs.shipped.map(({ id }: { id: string }) => id)).toEqual(['cart', 'late'])
  // Both features were built, so the end of the iteration returns neither to the backlog.
  expect(inputs.backlog).toEqual([])
})

test('a new plan keeps what is built and being built, also when it has another phase in its place', async () => {
  const { builder, path } = await loopProject()
  const phase = (number: number, name: string, features: string[], weeks = 1) => ({
    number,
    name,
    features,
    weeks,
  })
  const old = [
    phase(1, 'Core', ['Sign in']),
    phase(2, 'Shop', ['Cart', 'Search']),
    phase(3, 'Mail', ['Letters']),
    phase(4, 'Chat', []),
    phase(5, 'Later', ['Reports']),
    phase(6, 'Begun', ['Wishes']),
  ]
  const { data: before } = await builder('POST', `${path}/phases`, { phases: old })
  await builder('POST', `${path}/phases/${before[0].id}/approve`)
  // Phases 2 to 4 are in progress with a task each, while phase 6 below is in progress without
  // one. That difference decides whether a new plan may put something else in their place.
  for (const { id } of before.slice(1, 4)) {
    await builder('POST', `/phases/${id}/tasks`, { name: 'Begun' })
    await builder('PATCH', `/phases/${id}`, { status: 'in_progress' })
  }
  await builder('PATCH', `/phases/${before[5].id}`, { status: 'in_progress' })
  const { data: after } = await builder('PUT', `${path}/phases`, {
    phases: [
      phase(1, 'Basics', ['Sign in'], 2),
      phase(2, 'Market', ['Search', 'Cart'], 2),
      phase(3, 'Mail', ['Letters', 'Newsletter'], 2),
      phase(4, 'Talk', []),
      phase(5, 'Later', ['Reports']),
      phase(6, 'Not planned yet', ['Gifts']),
    ],
  })
  // Core is merged and keeps even its 1 week. Shop is recognised by its features, in whatever
  // order, and keeps its name but takes the 2 weeks. Mail keeps its task and gains a feature. Chat
  // shares nothing with Talk but has a task, so it holds number 4 and Talk goes to the end as 7.
  // Begun has no task, so its row is given to the new phase 6.
  expect(after).toMatchObject([
    { id: before[0].id, name: 'Core', status: 'merged', weeks: 1 },
    { id: before[1].id, name: 'Shop', status: 'in_progress', weeks: 2, tasks: [{ name: 'Begun' }] },
    { id: before[2].id, features: ['Letters', 'Newsletter'], tasks: [{ name: 'Begun' }] },
    { id: before[3].id, number: 4, name: 'Chat', tasks: [{ name: 'Begun' }] },
    { number: 5, name: 'Later', status: 'pending' },
    { id: before[5].id, number: 6, name: 'Not planned yet', features: ['Gifts'] },
    { number: 7, name: 'Talk', status: 'pending', tasks: [] },
  ])
  // A plan that no longer mentions Core can't remove it, because it is merged.
  const { data: merged } = await builder('PUT', `${path}/phases`, { phases: [phase(1, 'Else', ['All'])] })
  expect(merged[0]).toMatchObject({ id: before[0].id, name: 'Core', status: 'merged' })
  // Dropped before it had any task, it isn't built.
  expect(merged.map(({ id }: { id: string }) => id)).not.toContain(before[5].id)
})

test('whoever takes over a run and plans its tasks once more gets those that are there', async () => {
  const { builder, path } = await loopProject()
  const [phase] = (await builder('POST', `${path}/phases`, { phases: [{ number: 1, name: 'Core' }] })).data
  for (const _ of ['planned', 'planned once more']) {
    // Two of the three are called Cart, and only one has an external id, so they are different
    // tasks. Six requests all answer 201 but leave three tasks.
    for (const task of [{ externalId: 'VASK-1', name: 'Cart' }, { name: 'Cart' }, { name: 'Search' }]) {
      expect(await builder('POST', `/phases/${phase.id}/tasks`, task)).toMatchObject({ status: 201 })
    }
  }
  const [{ tasks }] = (await builder('GET', `${path}/phases`)).data
  expect(tasks).toMatchObject([
    { externalId: 'VASK-1' },
    { externalId: null, name: 'Cart' },
    { externalId: null, name: 'Search' },
  ])
})

test('features that an automatic gate approves count as chosen', async () => {
  const stages = STANDARD.map(stage => (stage.kind === 'features' ? { ...stage, gate: 'auto' } : stage))
  // Parsing gives this test its own copy, so that the pipeline shared by the others stays as it
  // is.
  const pipeline = JSON.parse(PIPELINE)
  const content = JSON.stringify({ ...pipeline, spec: { ...pipeline.spec, stages } })
  const { builder, path, run, finish } = await testProject({ pipelineFile: { content } })
  await finish(1)
  const featureSelection = ['cart', 'gifts'].map(featureId => ({
    featureId,
    name: featureId,
    description: '',
    included: featureId === 'cart',
    movedToBacklog: featureId === 'gifts',
  }))
  const id = await run(2)
  // Not yet: the gate waits for a person.
  await builder('PATCH', `/runs/${id}`, { holdReasons: ['Look at it'], featureSelection })
  // The running iteration lists what is chosen for it, so an empty list shows that the gate hasn't
  // approved anything yet.
  const features = async () => (await builder('GET', `${path}/iterations`)).data[0].features
  expect(await features()).toEqual([])
  // With the reasons for holding gone, the gate approves by itself, and the selection has the same
  // effect as one approved by a person: cart is chosen and gifts goes to the backlog.
  await builder('PATCH', `/runs/${id}`, { status: 'needs_review', holdReasons: [], featureSelection })
  expect(await features()).toMatchObject([{ id: 'cart' }])
  expect((await builder('GET', `${path}/backlog`)).data).toMatchObject([{ title: 'gifts', status: 'open' }])
})

test('a stage that gets another number between two iterations takes its runs and files along', async () => {
  const { builder, path, finish, project } = await loopProject()
  const file = { fileName: 'Report.md', contentType: 'text/markdown' }
  await finish(10)
  // A further round of testing alone gives stage 7 more runs than stage 8. Otherwise the lists
  // compared below could have the same length.
  await finish(7, 7)
  for (const stageNumber of [7, 8, 9]) {
    await builder('POST', `${path}/artifacts`, { stageNumber, ...file, content: `Of ${stageNumber}` })
  }
  await builder('POST', `${path}/iterations`)

  const { spec, ...rest } = JSON.parse(PIPELINE)
  // Without testing, the deployment moves from 8 to 7. The loop's only phase consists of the
  // testing stage, so the phases are emptied as well.
  const stages = STANDARD.filter(({ kind }) => kind !== 'testing')
  const content = JSON.stringify({
    ...rest,
    spec: { ...spec, stages, loop: { reentryStageId: 'features', phases: [] } },
  })
  // Applying the file takes the digest that this check answers.
  const { data: check } = await builder('POST', `${path}/pipeline-file/check`, { content })
  const runsOf = async (stage: number) =>
    (await builder('GET', `${path}/stages/${stage}/runs`)).data.map(({ id }: { id: string }) => id)
  const testing = await runsOf(7)
  const deployment = await runsOf(8)
  expect(testing.length).toBeGreaterThan(deployment.length)
  const applied = await builder('POST', `${path}/pipeline-file`, { content, digest: check.file.digest })
  expect(applied).toMatchObject({ status: 200, data: { stages: { length: 9 } } })

  expect((await project()).stages[6].kind).toBe('deploy_test')
  expect(await runsOf(7)).toEqual(deployment)
  // The runs of a stage that is gone are kept under number 0.
  expect((await builder('GET', `/runs/${testing[0]}`)).data.stageNumber).toBe(0)
  const artifacts = (await builder('GET', `${path}/artifacts`)).data
  // The files of 7, 8 and 9 are now at 0, 7 and 8: the first belonged to testing, the others
  // follow their stages.
  expect(artifacts.map(({ stageNumber }: { stageNumber: number }) => stageNumber)).toEqual([0, 7, 8])
  // The new run is first in the list, and its number equals the length of the list: it goes on
  // counting from the runs that came along from the old number 8.
  const next = await finish(7, 2).then(() => runsOf(7))
  expect((await builder('GET', `/runs/${next[0]}`)).data).toMatchObject({
    stageNumber: 7,
    iteration: 2,
    number: next.length,
  })
})

test('what an iteration takes is compared with its own plan', async () => {
  const { builder, path, run, finish } = await loopProject()
  // Gives stage 2 the same time twice, once as an agent's turn in milliseconds and once as a
  // person's activity in seconds, so both columns show the same hours.
  const work = async (hours: number) => {
    const id = await run(2)
    await builder('POST', `/runs/${id}/agent-turns`, {
      agent: 'claude_code',
      status: 'succeeded',
      finishedAt: new Date(0).toISOString(),
      durationMs: hours * 3_600_000,
    })
    await builder('POST', `${path}/stages/2/activity`, { activeSeconds: hours * 3600 })
    await builder('PATCH', `/runs/${id}`, { status: 'needs_review' })
  }
  const estimate = (hours: number) =>
    builder('PUT', `${path}/estimates`, {
      source: { stageNumber: 5 },
      stages: [1, 2].map(stageNumber => ({ stageNumber, hours })),
    })
  // The first entry tells whether there is an estimate at all. Each row after it reads stage,
  // estimated hours, agent's hours, person's hours.
  const delivery = async () => {
    const { source, stages } = (await builder('GET', `${path}/metrics`)).data.delivery
    const row = (stage: Record<string, number | null>) =>
      [stage.stageNumber, stage.estimateHours, stage.agentHours, stage.humanHours].join(' ')
    return [source !== null, ...stages.map(row)]
  }
  await finish(1)
  await work(1)
  await estimate(10)
  expect(await delivery()).toEqual([true, '1 10 0 0', '2 10 1 1'])

  await builder('POST', `${path}/phases`, { phases: [{ number: 1, name: 'Core' }] })

  await builder('POST', `${path}/iterations`, { force: true })
  // The estimate of iteration 1 doesn't carry over, and neither do its phases, which are only
  // listed when the earlier ones are asked for.
  expect(await delivery()).toEqual([false])
  expect((await builder('GET', `${path}/phases`)).data).toEqual([])
  expect((await builder('GET', `${path}/phases?earlier=1`)).data).toMatchObject([
    { name: 'Core', iteration: 1 },
  ])
  await work(2)
  await work(2)
  await estimate(20)
  // Two runs of 2 hours make 4, and the hour from iteration 1 isn't added. Stage 1 was estimated
  // too but has no row, as this iteration began at stage 2.
  expect(await delivery()).toEqual([true, '2 20 4 4'])
})

// Choosing features writes to the backlog whatever the kind of the project, and the backlog can be
// read without a loop, unlike the iterations, which are answered as an empty list.
test('what was left out of a pipeline that runs once waits there in case it becomes a loop', async () => {
  const { builder, path, finish, review, approve } = await testProject()
  await finish(1)
  await review(2)
  const left = { featureId: 'search', included: false, movedToBacklog: true, name: 'Search', description: '' }
  await approve(2, { featureSelection: [left] })
  expect((await builder('GET', `${path}/backlog`)).data).toMatchObject([{ title: 'Search', status: 'open' }])
})

test('a finding whose fix somebody has skipped waits for a person, and sends nothing back again', async () => {
  // The replacement relies on the compact text that `JSON.stringify` gives. If it didn't match,
  // one attempt would remain and the second round would stop for that reason, without showing
  // anything about the skipped task.
  const patient = PIPELINE.replace('"maxAttempts":1}', '"maxAttempts":3}')
  const { builder, path, run, finish, approve, project } = await testProject({
    pipelineFile: { content: patient },
  })
  const build = async () => {
    await run(6)
    await approve(6)
  }
  // Hides vitest's `test` within this case. It answers the status of stage 7 after the run:
  // `not_started` when the finding went back to the code, `needs_review` when it waits for a
  // person.
  const test = async () => {
    const id = await run(7)
    const check = await builder('POST', `/runs/${id}/checks`, { toolId: 'playwright', name: 'Playwright' })
    await builder('POST', `/checks/${check.data.id}/findings`, {
      findings: [{ severity: 'medium', title: 'No tests' }],
    })
    await builder('PATCH', `/runs/${id}`, { status: 'needs_review' })
    return (await project()).stages[6].status
  }
  await finish(5)
  await builder('POST', `${path}/phases`, { phases: [{ number: 1, name: 'Core' }] })
  const [phase] = (await builder('GET', `${path}/phases`)).data
  await builder('POST', `${path}/phases/${phase.id}/approve`)
  await build()
  expect(await test()).toBe('not_started')

  const [, fixes] = (await builder('GET', `${path}/phases`)).data
  await builder('PATCH', `/tasks/${fixes.tasks[0].id}`, {
    status: 'canceled',
    reason: 'Skipped by the user.',
  })
  await build()
  // Only one of three attempts is used, so it is the canceled task, and not the limit, that keeps
  // the same finding from going back.
  expect(await test()).toBe('needs_review')
})
