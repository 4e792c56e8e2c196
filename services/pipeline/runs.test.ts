/*
 * Drives runs, their logs and their gates through the routes, as an application would.
 * `testProject` sets up a project with a caller, `builder`, and helpers that start, review,
 * approve or finish a stage. Each test sends requests in order and reads back the runs and the
 * stages, so it covers the rules together with what is stored. Two tests send requests at the same
 * time, where the outcome depends on locking and not on order.
 */
import { expect, test } from 'vitest'
import { testProject } from './for-tests'

/**
 * Gives the error's code for a refused request and the HTTP status for one that went through, so
 * both fit into one comparison.
 */
const codeOf = ({ status, error }: { status: number; error?: { code: string } }) => error?.code ?? status

test('one application claims a run, and only the newest run moves its stage', async () => {
  const { builder, start, statuses, clock } = await testProject()
  const first = (await start(1)).data
  expect(first).toMatchObject({ number: 1, status: 'queued', startedAt: null, attempt: 1 })
  const claims = await Promise.all(
    [1, 2, 3].map(() => builder('PATCH', `/runs/${first.id}`, { status: 'running' })),
  )
  // Which request wins is open, so the answers are sorted: as text, 200 comes before `conflict`.
  expect(claims.map(codeOf).sort()).toEqual([200, 'conflict', 'conflict'])

  // An automatic start gives way to a run that is under way, while a person's start takes its
  // place and cancels it.
  expect(codeOf(await start(1, { trigger: 'auto' }))).toBe('conflict')
  const second = (await start(1, { trigger: 'user', inputs: { params: { feedback: 'Shorter' } } })).data
  expect(second).toMatchObject({ number: 2, inputs: { params: { feedback: 'Shorter' } } })
  expect((await builder('GET', `/runs/${first.id}`)).data.status).toBe('canceled')
  // The application of the first run may not have noticed that it was replaced. Its late result is
  // refused, and the stage still follows the second run.
  expect(codeOf(await builder('PATCH', `/runs/${first.id}`, { status: 'done' }))).toBe('conflict')
  expect(await statuses()).toMatch(/^queued/)

  await builder('PATCH', `/runs/${second.id}`, { status: 'running' })
  const paused = await builder('POST', `/runs/${second.id}/pause`, { mode: 'after_current_task' })
  // Pausing only leaves a wish on the run, which goes on until its current task is over.
  expect(paused.data).toMatchObject({ status: 'running', pauseMode: 'after_current_task' })
  // Moves the server's time on by a minute, which has to come back as the run's duration.
  clock.now = new Date(clock.now.getTime() + 60_000)
  const ended = await builder('POST', `/runs/${second.id}/cancel`)
  expect(ended.data).toMatchObject({ status: 'canceled', pauseMode: null, durationMs: 60_000 })
  expect(await statuses()).toMatch(/^not_started/)
  expect(codeOf(await builder('POST', `/runs/${second.id}/cancel`))).toBe('conflict')

  const cost = { amount: 1.5, currency: 'USD', inputTokens: 10, outputTokens: 5 }
  // What a run has cost may be known only after it was canceled. The request carries no status, so
  // the ended run takes it and stays canceled.
  expect((await builder('PATCH', `/runs/${second.id}`, { cost })).data).toMatchObject({
    cost,
    status: 'canceled',
  })
})

test('a rework that is canceled leaves the result before it to be approved', async () => {
  const { builder, run, review, approve, statuses, project } = await testProject()
  const first = await review(1)
  // The second round shows that the stage really points to the first run again: only then can the
  // next cancellation find that result once more.
  for (let round = 0; round < 2; round++) {
    await builder('POST', `/runs/${await run(1)}/cancel`)
    expect(await statuses()).toMatch(/^needs_review/)
    expect((await project()).stages[0].currentRunId).toBe(first)
  }
  expect((await approve(1)).status).toBe(200)
  // The approval goes to the run whose result was restored, not to one of the canceled reworks.
  expect((await builder('GET', `/runs/${first}`)).data.status).toBe('done')
})

test('a stage waits for the stages before it and for its tools', async () => {
  const { builder, start, finish } = await testProject()
  // The stages before are checked ahead of the tools, so a person first reads what to approve.
  expect(await start(2)).toMatchObject({
    status: 409,
    error: { code: 'invalid_state', message: 'Approve stage 01 first.' },
  })
  await finish(1)
  await builder('PUT', '/integrations/claude_code', {
    connectionType: 'cli',
    status: 'unreachable',
    config: {},
  })
  // `way` names the place where the problem can be solved, with the tool to open there.
  expect((await start(2)).error).toEqual({
    code: 'integration_unreachable',
    message: 'Claude Code is unreachable. Test its connection in Integrations, then start the stage again.',
    data: { way: { open: 'integrations', toolId: 'claude_code' } },
  })
  await builder('PATCH', '/integrations/claude_code', { status: 'connected' })
  expect((await start(2)).status).toBe(201)
  expect((await start(99)).status).toBe(404)
})

test('runs are listed newest first, by page, while others are added', async () => {
  const { builder, id, path, start, finish } = await testProject()
  // Each start takes the place of the run before it, so the stage ends up with runs 1 to 5.
  for (let at = 0; at < 5; at++) await start(1)
  const numbers = ({ data }: { data: { number: number }[] }) => data.map(run => run.number)
  const first = await builder('GET', `${path}/stages/1/runs?limit=2`)
  expect(numbers(first)).toEqual([5, 4])
  await start(1)
  // Run 6 now stands at the top. The cursor goes on below run 4, so the page holds 3 and 2;
  // counting rows from the top would have shown run 4 twice.
  const second = await builder('GET', `${path}/stages/1/runs?limit=2&cursor=${first.meta?.page?.nextCursor}`)
  expect(numbers(second)).toEqual([3, 2])
  const last = await builder('GET', `${path}/stages/1/runs?limit=2&cursor=${second.meta?.page?.nextCursor}`)
  expect([numbers(last), last.meta?.page]).toEqual([[1], { hasMore: false, nextCursor: null }])

  await finish(1)
  await start(2)
  // A repeated `status` means either of them, which leaves out the runs that were canceled above.
  const query = `/runs?projectId=${id}&status=queued&status=done`
  expect((await builder('GET', query)).data.map((run: { stageNumber: number }) => run.stageNumber)).toEqual([
    2, 1,
  ])
  expect((await builder('GET', `${query}&stage=1&iteration=1`)).data).toHaveLength(1)
  expect((await builder('GET', `${query}&iteration=2`)).data).toHaveLength(0)
  // The cursor holds an encoded apostrophe; it has to be refused as invalid input and not reach
  // the query.
  expect(codeOf(await builder('GET', '/runs?cursor=x%27'))).toBe('validation_failed')
})

test('a log keeps its order and its letters, whoever appends at the same time', async () => {
  const { builder, run } = await testProject()
  const id = await run(1)
  // Seven digits after the second are more than a JavaScript date keeps, so this comes back whole
  // only if it is stored as text.
  const ts = '2030-01-07T09:00:00.1234567Z'
  const line = (text: string, more = {}) => ({ stream: 'stdout', text, ts, ...more })
  const writers = await Promise.all(
    Array.from({ length: 12 }, (_, writer) =>
      builder('POST', `/runs/${id}/logs`, { chunks: [0, 1, 2].map(part => line(`${writer}.${part}`)) }),
    ),
  )
  // Twelve writers add three lines each, so their last numbers are 3, 6 and so on up to 36. They
  // are sorted as numbers, since as text 12 would come before 3.
  expect(writers.map(({ data }) => data.lastSeq).sort((a, b) => a - b)).toEqual(
    Array.from({ length: 12 }, (_, at) => (at + 1) * 3),
  )
  // Holds what is easily changed on the way: an escape that must stay an escape, a real line
  // separator, both line-end characters, a control character, an emoji and a space at the end.
  const odd = 'plovin:event {"a":"\\u2028"}\r\n\t\u001b[31m ünï 🦊\u2028 '
  // A run that has ended still takes lines, so the next request has to succeed.
  await builder('POST', `/runs/${id}/cancel`)
  await builder('POST', `/runs/${id}/logs`, {
    chunks: [line(odd, { stream: 'system', toolInvocationId: 'step_1' })],
  })

  const lines = []
  let cursor: string | null = ''
  while (cursor !== null) {
    // With 37 lines and 10 to a page, the last of four pages holds 7.
    const page = await builder('GET', `/runs/${id}/logs?limit=10&cursor=${cursor}`)
    lines.push(...page.data)
    cursor = page.meta?.page?.nextCursor ?? null
  }
  expect(lines.map(({ seq }) => seq)).toEqual(Array.from({ length: 37 }, (_, at) => at + 1))
  for (let at = 0; at < 36; at += 3) {
    const writer = lines[at].text.split('.')[0]
    expect(lines.slice(at, at + 3).map(({ text }) => text)).toEqual([
      `${writer}.0`,
      `${writer}.1`,
      `${writer}.2`,
    ])
  }
  // A filter doesn't count anew: the line keeps its number in the whole log.
  const last = { seq: 37, stream: 'system', text: odd, ts, toolInvocationId: 'step_1' }
  for (const filter of [
    'stream=system',
    'toolInvocationId=step_1',
    'stream=system&toolInvocationId=step_1',
  ]) {
    expect((await builder('GET', `/runs/${id}/logs?${filter}`)).data).toEqual([last])
  }
})

test('a log of very long lines comes in pages that a server can hold', async () => {
  const { builder, run } = await testProject()
  const id = await run(1)
  const megabytes = [1.5, 1.5, 3, 1, 0.5]
  for (const size of megabytes) {
    const text = 'x'.repeat(size * 1024 * 1024)
    await builder('POST', `/runs/${id}/logs`, { chunks: [{ stream: 'stdout', text, ts: 'now' }] })
  }
  const pages = []
  for (let cursor: string | null = ''; cursor !== null; ) {
    // The limit is far above the five lines, so only their size can end a page.
    const page = await builder('GET', `/runs/${id}/logs?limit=1000&cursor=${cursor}`)
    pages.push(page.data.map(({ text }: { text: string }) => text.length / 1024 / 1024))
    cursor = page.meta?.page?.nextCursor ?? null
  }
  // A page takes 2 MB. Two lines of 1.5 MB are too much together, so each comes alone. The line of
  // 3 MB is over the limit by itself but is sent anyway, or reading would never get past it. The
  // last two make 1.5 MB and share a page.
  expect(pages).toEqual([[1.5], [1.5], [3], [1, 0.5]])
})

test('an automatic gate approves what the run made and starts the next stage, all in one answer', async () => {
  const stages = ['premise', 'testing', 'deploy_test'].map(kind => ({ kind, gate: 'auto' }))
  const content = JSON.stringify({ apiVersion: 'plovin/v1', spec: { stages } })
  const { builder, path, run, project, statuses } = await testProject({ pipelineFile: { content } })
  const id = await run(1)
  const document = { stageNumber: 1, fileName: 'SPEC.md', contentType: 'text/markdown', content: '# Shop' }
  const made = await builder('POST', `${path}/artifacts`, { ...document, producedByRunId: id })
  const outputs = [{ artifactId: made.data.id, version: 1 }]
  // The gate is automatic, but a reason to hold keeps the result in review until a person or a
  // later run settles it.
  const held = await builder('PATCH', `/runs/${id}`, {
    status: 'needs_review',
    outputs,
    holdReasons: ['Who pays?'],
  })
  expect(held.data.status).toBe('needs_review')
  expect((await project()).stages[0].gate.reasons).toEqual(['Who pays?'])

  // A run in review hasn't ended, so the same run can go on and report again.
  await builder('PATCH', `/runs/${id}`, { status: 'running' })
  const commits = ['a'.repeat(40)]
  const passed = await builder('PATCH', `/runs/${id}`, { status: 'needs_review', holdReasons: [], commits })
  // The request asked for a review. With the hold reasons emptied the gate opens at once, so the
  // answer already says done.
  expect(passed.data.status).toBe('done')
  expect((await builder('GET', `/artifacts/${made.data.id}`)).data.approval).toBe('approved')
  const [first, second] = (await project()).stages
  expect(first.gate).toMatchObject({
    approvedAt: expect.any(String),
    approvedBy: null,
    satisfied: true,
    commits,
  })
  // The next run exists by the time the request is answered, and its trigger shows that no person
  // started it.
  expect((await builder('GET', `/runs/${second.currentRunId}`)).data).toMatchObject({
    status: 'queued',
    trigger: 'auto',
  })

  // A finding on the way, even a fixed one, is for a person to see.
  const check = await builder('POST', `/runs/${second.currentRunId}/checks`, {
    toolId: 'semgrep',
    name: 'Semgrep',
  })
  const findings = [{ severity: 'low', title: 'Old package' }]
  const found = await builder('POST', `/checks/${check.data.id}/findings`, { findings })
  await builder('PATCH', `/findings/${found.data[0].id}`, { resolution: 'fixed' })
  await builder('PATCH', `/runs/${second.currentRunId}`, { status: 'done' })
  // The run says done and its only finding is fixed, yet stage 2 waits for a person, and stage 3
  // isn't started.
  expect(await statuses()).toBe('done needs_review not_started')
})
