/*
 * Checks the routes of checks, findings, fix tasks, scenarios and requirement checks through
 * requests, as the application and people send them. Each test gets its own project from
 * `testing`, with one run and one queued check, and goes on from there as a builder. The last test
 * sends the same requests as a reviewer and as a member of another workspace.
 */
import { expect, test } from 'vitest'
import { refusals, testDelivery } from './for-tests'

const finding = (title: string) => ({ severity: 'high', title, file: 'src/a.ts', line: 3 })

/**
 * Answers the check as the beginning of a path, to which the tests append `/findings` or `/rerun`.
 */
async function testing() {
  const delivery = await testDelivery()
  const run = await delivery.run(1)
  const check = await delivery.builder('POST', `/runs/${run}/checks`, {
    toolId: 'lint_typecheck',
    name: 'Lint',
    status: 'queued',
  })
  return { ...delivery, runId: run, check: `/checks/${check.data.id}` }
}

test('findings keep their order, and count for their check after they are resolved', async () => {
  const { builder, runId, check } = await testing()
  // More than two pages of 100, the largest page that the route gives.
  const titles = Array.from({ length: 250 }, (_, n) => `Finding ${n}`)
  const made = await builder('POST', `${check}/findings`, { findings: titles.map(finding) })
  expect(made.data.map((each: { title: string }) => each.title)).toEqual(titles)

  const listed: string[] = []
  let pages = 0
  // An empty cursor asks for the first page and null marks the end. The pages hold 100, 100 and 50
  // findings, hence 3.
  for (let cursor: string | null | undefined = ''; cursor !== null; pages++) {
    const page = await builder('GET', `${check}/findings?limit=100&cursor=${cursor}`)
    listed.push(...page.data.map((each: { title: string }) => each.title))
    cursor = page.meta?.page?.nextCursor
  }
  expect([listed, pages]).toEqual([titles, 3])

  // Five findings are resolved here, yet the counts below stay at 250: a check counts all that it
  // has reported, not what is still open.
  for (const { id } of made.data.slice(0, 5)) {
    await builder('PATCH', `/findings/${id}`, {
      resolution: 'dismissed',
      resolutionReason: 'Superseded by run #2.',
      superseded: true,
    })
  }
  const [first] = (await builder('GET', `${check}/findings?limit=1`)).data
  expect(first).toMatchObject({ superseded: true })
  const canceled = { status: 'failed', summary: 'Stopped by Ana', canceled: true }
  expect((await builder('PATCH', check, canceled)).data).toMatchObject({ canceled: true })
  // This change doesn't mention `canceled`, and a new status without it takes the mark away again.
  // The duration comes back as a whole number, 1234.6 as 1235.
  await builder('PATCH', check, { status: 'failed', summary: '250 problems', durationMs: 1234.6 })
  expect((await builder('GET', `/runs/${runId}/checks`)).data).toMatchObject([
    { name: 'Lint', status: 'failed', findingCount: 250, durationMs: 1235, canceled: false },
  ])
  // A new attempt clears the summary of the last one but keeps its findings.
  const again = await builder('POST', `${check}/rerun`)
  expect(again.data).toMatchObject({ status: 'queued', summary: null, findingCount: 250 })
})

test('a finding is dismissed with a reason, by a person or by the application, and can be opened again', async () => {
  const { builder, check } = await testing()
  const [{ id }] = (await builder('POST', `${check}/findings`, { findings: [finding('Unused')] })).data
  // Both ways to dismiss share one rule. A reason made of spaces is as good as none.
  for (const [method, path, body] of [
    ['POST', `/findings/${id}/dismiss`, { reason: ' ' }],
    ['PATCH', `/findings/${id}`, { resolution: 'dismissed', resolutionReason: null }],
  ] as const) {
    const refused = await builder(method, path, body)
    expect(refused.error).toMatchObject({
      code: 'validation_failed',
      message: 'Say why the finding is dismissed.',
    })
  }
  const byPerson = await builder('POST', `/findings/${id}/dismiss`, { reason: 'On purpose' })
  expect(byPerson.data).toMatchObject({ resolution: 'dismissed', autoDismissed: false })
  expect(byPerson.data.resolvedBy).toMatch(/^mbr_/)
  // Opening a finding again also forgets who resolved it and when.
  const opened = await builder('PATCH', `/findings/${id}`, { resolution: 'open', resolutionReason: null })
  expect(opened.data).toMatchObject({ resolutionReason: null, resolvedBy: null, resolvedAt: null })
  // The same result as above by the other route, which notes no member. That alone makes the
  // dismissal count as automatic.
  const byItself = await builder('PATCH', `/findings/${id}`, {
    resolution: 'dismissed',
    resolutionReason: 'Not reported by the re-run at 1a2b3c4.',
  })
  expect(byItself.data).toMatchObject({ resolvedBy: null, autoDismissed: true })
})

test('a finding has one fix task at a time, in a phase that outlives the build plan', async () => {
  const { builder, path, check } = await testing()
  const findings = [finding('Unused'), finding('Unsafe')]
  const [one, two] = (await builder('POST', `${check}/findings`, { findings })).data
  const ask = (id: string) => builder('POST', `/findings/${id}/fix-task`)
  // Sent at once on purpose: two requests for the same finding must meet in one task, and the
  // third must not make a second phase for fixes.
  const answers = await Promise.all([ask(one.id), ask(one.id), ask(two.id)])
  const tasks = answers.map(answer => answer.data)
  expect(tasks[0]).toMatchObject({ name: 'Fix: Unused', status: 'pending', findingId: one.id })
  expect(tasks[1].id).toBe(tasks[0].id)

  const phase = { name: 'Shop', weeks: 1, features: [], exitCriteria: [], risks: [] }
  // The plan is replaced twice while the fixes have their phase. That phase survives both times
  // and moves behind the plan: three planned phases put it at number 4.
  await builder('PUT', `${path}/phases`, { phases: [{ number: 1, ...phase }] })
  await builder('PUT', `${path}/phases`, { phases: [1, 2, 3].map(number => ({ number, ...phase })) })
  const phases = (await builder('GET', `${path}/phases`)).data
  expect(phases).toHaveLength(4)
  const fixes = phases.find((each: { kind: string | null }) => each.kind === 'fixes')
  expect(fixes).toMatchObject({ number: 4, name: 'Fixes' })
  expect(fixes.tasks).toHaveLength(2)

  // A task that is done no longer stands for the finding, so asking again makes a new one.
  await builder('PATCH', `/tasks/${tasks[0].id}`, { status: 'done', commitSha: '1a2b3c4', reason: null })
  expect((await ask(one.id)).data.id).not.toBe(tasks[0].id)
})

test('validation keeps the ids of what it reports again', async () => {
  const { builder, runId } = await testing()
  const scenarios = [
    { key: 'pay', feature: 'Cart', name: 'Pay', status: 'failed', durationMs: null, error: 'No button' },
    { key: 'look', feature: 'Shop', name: 'Look', status: 'passed', passedOnRetry: false, durationMs: 12 },
  ]
  const first = (await builder('POST', `/runs/${runId}/scenarios`, { scenarios })).data
  const requirement = {
    requirementId: 'R1',
    requirementText: 'People can pay.',
    verified: false,
    evidenceScenarioIds: [first[0].id],
    note: 'Not yet',
  }
  // The requirement names a scenario by its id as evidence. If reporting the scenario again gave
  // it a new id, this reference would lead nowhere.
  await builder('POST', `/runs/${runId}/requirement-checks`, { requirementChecks: [requirement] })

  // Only the repaired scenario is sent, with its old key. The other one must stay in the list,
  // unchanged and in its place.
  const repaired = [{ ...scenarios[0], status: 'flaky', passedOnRetry: true, error: null }]
  await builder('POST', `/runs/${runId}/scenarios`, { scenarios: repaired })
  const listed = (await builder('GET', `/runs/${runId}/scenarios`)).data
  expect(listed).toEqual([{ ...repaired[0], id: first[0].id }, first[1]])
  const [checked] = (await builder('GET', `/runs/${runId}/requirement-checks`)).data
  expect(checked).toMatchObject(requirement)
})

test('reviewers only read, and another workspace finds nothing', async () => {
  const { builder, reviewer, stranger, path, runId, check } = await testing()
  // The finding and the check really exist, so "not_found" below can only come from the workspace
  // of the person who asks.
  const [{ id }] = (await builder('POST', `${check}/findings`, { findings: [finding('Unused')] })).data
  const reads = [
    `/runs/${runId}/checks`,
    `${check}/findings`,
    `/runs/${runId}/scenarios`,
    `/runs/${runId}/requirement-checks`,
    `${path}/deployments`,
    `${path}/environments/test`,
    `${path}/environments/production/preflight`,
    `${path}/environments/production/release-notes`,
    `${path}/metrics`,
  ].map((address): [string, string] => ['GET', address])
  const writes: [string, string, unknown?][] = [
    ['POST', `/runs/${runId}/checks`, { toolId: 'docker', name: 'Build & run' }],
    ['PATCH', check, { status: 'passed' }],
    ['POST', `/findings/${id}/dismiss`, { reason: 'No' }],
    ['POST', `/findings/${id}/fix-task`],
    ['POST', `/runs/${runId}/scenarios`, { scenarios: [] }],
    ['POST', `${path}/deployments`, { environment: 'test', imageTag: 'v1' }],
    ['PATCH', `${path}/environments/test`, { url: 'https://example.com' }],
    ['PUT', `${path}/environments/production/release-notes`, { body: '' }],
  ]
  // `refusals` gives one entry for each request: the code of the error, or undefined where there
  // was none.
  expect(await refusals(reviewer, reads)).toEqual(reads.map(() => undefined))
  expect(await refusals(reviewer, writes)).toEqual(writes.map(() => 'forbidden'))
  // Even a write is "not_found" here and not "forbidden", which would reveal that the thing
  // exists.
  expect(await refusals(stranger, [...reads, ...writes])).toEqual(
    [...reads, ...writes].map(() => 'not_found'),
  )
})
