/*
 * Checks the metrics routes, the periods and the two report formats from outside, with expected
 * figures small enough to add up on paper. The tests that need a project send turns, runs and
 * interventions through the HTTP interface, move the test clock on by a second, and then read the
 * metrics or reports back. Two of them share the same worked example, so its numbers have to agree
 * with both. The remaining tests call the window, CSV and PDF functions directly, and read a
 * printed page back as a list of its texts.
 */
import { expect, test } from 'vitest'
import { testDelivery } from '../../delivery/for-tests'
import { csvOf } from './csv'
import { textsIn } from './for-tests'
import { pdfOf } from './pdf'
import { type Span, windowOf } from './window'

const HOUR = 3_600_000

/**
 * Records six agent turns in two runs of stage 1, five of them in the last 24 hours, and one
 * retry. The figures asserted below are sums over these rows, so whoever changes a turn has to
 * work them out again.
 */
async function worked() {
  const delivery = await testDelivery()
  const { builder, path, run, clock } = delivery
  // Posts a turn that ended `hoursAgo` before the clock's present time. Unless `more` says
  // otherwise it succeeded, took 60 seconds, used 100 + 20 = 120 tokens and cost 0.5. `startedAt`
  // equals `finishedAt`, so the expected durations can come from `durationMs` alone.
  const turn = (runId: string, hoursAgo: number, more: object = {}) => {
    const finishedAt = new Date(clock.now.getTime() - hoursAgo * HOUR).toISOString()
    return builder('POST', `/runs/${runId}/agent-turns`, {
      agent: 'claude_code',
      engine: 'claude_code',
      model: 'large',
      purpose: 'check',
      taskId: null,
      startedAt: finishedAt,
      finishedAt,
      durationMs: 60_000,
      status: 'succeeded',
      error: null,
      inputTokens: 100,
      outputTokens: 20,
      cacheReadTokens: null,
      costUsd: 0.5,
      ...more,
    })
  }
  const finish = (runId: string, status: string) =>
    builder('PATCH', `/runs/${runId}`, { status, finishedAt: clock.now.toISOString() })

  const first = await run(1)
  // Lies outside the last 24 hours but inside the 24 before them, so it makes up all the
  // `previous` figures. It has the same task as the next two turns: T1 counts once in each period.
  await turn(first, 30, { taskId: 'T1', durationMs: 20_000 })
  await turn(first, 3, { taskId: 'T1' })
  await turn(first, 2, { taskId: 'T1', durationMs: 120_000 })
  // Has neither input tokens nor a cost, yet its 20 output tokens still count. The error starts
  // with "=" and holds a comma and quotes, which the CSV test below looks for.
  await turn(first, 2, { status: 'failed', error: '=1+1, "no"', inputTokens: null, costUsd: null })
  await turn(first, 1, { status: 'canceled', inputTokens: 1000 })
  const note = { stageNumber: 1, runId: first, taskId: null, note: 'Again', at: clock.now.toISOString() }
  await builder('POST', `${path}/interventions`, { ...note, kind: 'retry' })
  await finish(first, 'done')
  const second = await run(1)
  await turn(second, 1, { agent: 'gemini', model: null, costUsd: null, durationMs: 30_000 })
  await finish(second, 'done')
  // A moment later, so that what happened just now lies in the period.
  clock.now = new Date(clock.now.getTime() + 1000)
  return delivery
}

test('the figures are those that one counts by hand', async () => {
  const { builder, reviewer, path } = await worked()
  const all = (await builder('GET', `${path}/metrics?period=24h`)).data
  // Worked out: T1 and the gemini turn are two tasks. Three turns succeeded and one failed, which
  // gives 3 / 4 = 0.75, with the canceled one left out. The average takes the successful turns,
  // (60 + 120 + 30) / 3 = 70 seconds. Tokens and cost do include the canceled turn, so the cost is
  // 3 × 0.5.
  expect(all.kpis).toEqual({
    tasksCompleted: { value: 2, previous: 1 },
    successRate: { value: 0.75, previous: 1 },
    avgTaskDurationMs: { value: 70_000, previous: 20_000 },
    tokens: { value: 120 + 120 + 20 + 1020 + 120, previous: 120 },
    costUsd: { value: 1.5, previous: 0.5 },
    humanInterventions: { value: 1, previous: 0 },
  })
  expect(all.runs.total).toBe(4)
  expect(all.runs.buckets).toHaveLength(24)
  // The last bucket is the hour that has just begun, so turns from 3, 2 and 1 hours ago lie in the
  // three before it. The canceled turn of an hour ago adds to neither count.
  expect(all.runs.buckets.slice(-4)).toMatchObject([
    { succeeded: 1, failed: 0 },
    { succeeded: 1, failed: 1 },
    { succeeded: 1, failed: 0 },
    { succeeded: 0, failed: 0 },
  ])
  // Of the two runs, the one with a failed turn and a retry isn't a first-attempt success, so the
  // rate is 1 / 2. A stage without runs has null, not 0.
  expect(all.stages[0]).toEqual({ stageNumber: 1, name: 'Testing', runs: 2, firstAttemptRate: 0.5 })
  expect(all.stages[1]).toMatchObject({ runs: 0, firstAttemptRate: null })
  // Three runs are the two successes and the failure, while the cost still has the canceled turn's
  // 0.5. An agent whose cost is unknown has null, which differs from having cost nothing.
  expect(all.agents).toMatchObject([
    { agent: 'claude_code', name: null, stages: [1], model: 'large', runs: 3, costUsd: 1.5 },
    { agent: 'gemini', runs: 1, successRate: 1, costUsd: null },
  ])

  const one = (await builder('GET', `${path}/metrics?period=24h&agent=gemini`)).data
  expect(one).toMatchObject({
    agent: 'gemini',
    runs: { total: 1 },
    kpis: { humanInterventions: { value: 0 } },
  })
  // The list to choose from is built before the filter on the agent, so choosing gemini doesn't
  // remove the other one.
  expect(one.availableAgents).toHaveLength(2)

  const estimate = (hours: number) =>
    builder('PUT', `${path}/estimates`, {
      source: { stageNumber: 1, runId: null, artifactId: null, artifactVersion: null },
      stages: [{ stageNumber: 1, hours, basis: 'A week' }],
    })
  await estimate(20)
  // Replaces the estimate of 20 hours, whereas the two reports of activity below are added up: 600
  // + 1200 seconds are 0.5 hours.
  await estimate(40)
  for (const activeSeconds of [600, 1200]) {
    await reviewer('POST', `${path}/stages/1/activity`, { activeSeconds })
  }
  const { delivery } = (await builder('GET', `${path}/metrics`)).data
  expect(delivery).toMatchObject({ hourlyRateUsd: 65, source: { stageNumber: 1 } })
  expect(delivery.stages).toHaveLength(1)
  expect(delivery.stages[0]).toMatchObject({ estimateHours: 40, humanHours: 0.5, agentCostUsd: 2 })
  // All six turns count here, even the one from 30 hours ago, because delivery covers the
  // iteration and not a period: 20 + 60 + 120 + 60 + 60 + 30 = 350 seconds. The cost of 2 is
  // likewise four turns at 0.5.
  expect(delivery.stages[0].agentHours).toBeCloseTo(350 / 3600)
})

test('what a computer with a clock that is ahead reports counts from now on', async () => {
  const { builder, path, run, clock } = await testDelivery()
  const runId = await run(1)
  // Lies 30 hours ahead. Taken as it stands, it would be after the period's end and count nowhere,
  // so the figures below hold only if the server brings such a time back to its own present.
  const finishedAt = new Date(clock.now.getTime() + 30 * HOUR).toISOString()
  const turn = { agent: 'gemini', finishedAt, durationMs: 1, status: 'succeeded' }
  expect((await builder('POST', `/runs/${runId}/agent-turns`, turn)).status).toBe(204)
  await builder('POST', `${path}/interventions`, { stageNumber: 1, kind: 'retry', at: finishedAt })
  clock.now = new Date(clock.now.getTime() + 1000)
  const { kpis } = (await builder('GET', `${path}/metrics?period=24h`)).data
  expect(kpis).toMatchObject({ tasksCompleted: { value: 1 }, humanInterventions: { value: 1 } })
})

test('reports keep what they said when they were made', async () => {
  const { builder, path, clock } = await worked()
  const make = (kind: string, format: string) =>
    builder('POST', `${path}/metrics/reports`, { kind, format, period: '24h', agent: null })
  const pdf = await make('performance', 'pdf')
  expect(pdf.data).toMatchObject({
    title: 'Agent performance',
    status: 'ready',
    to: clock.now.toISOString(),
    fileName: 'shop-performance-2030-01-07.pdf',
  })
  const csv = await make('failures', 'csv')
  const listed = (await builder('GET', `${path}/metrics/reports?limit=100`)).data
  // Both reports were made at the same clock time, so `created_at` couldn't tell which is newer.
  // The order comes from `serial`.
  expect(listed).toEqual([csv.data, pdf.data])
  expect((await builder('GET', `${path}/metrics`)).data.reports).toEqual(listed)

  const page = await builder('GET', `${path}/metrics/reports/${pdf.data.id}/content`)
  expect(page.headers.get('content-type')).toBe('application/pdf')
  expect(page.data).toMatch(/^%PDF-[\s\S]*%%EOF\s*$/)

  const rows = await builder('GET', `${path}/metrics/reports/${csv.data.id}/content`)
  // The apostrophe keeps a spreadsheet from calculating the cell, and the doubled quotes keep its
  // comma inside one cell.
  expect(rows.data).toContain(`,01 · Testing,Claude Code,"'=1+1, ""no"""\r\n`)
  expect((await builder('GET', `${path}/metrics/reports/rep_other`)).error?.code).toBe('not_found')
})

test('a period ends now and has whole days before today, or whole hours before this one', () => {
  // Months count from 0, so this is 31 March, 15:20 local time. Seven days include today, which
  // makes 25 March at midnight the first start.
  const now = new Date(2030, 2, 31, 15, 20)
  const length = (span: Span) => Date.parse(span.to) - Date.parse(span.from)
  const week = windowOf('7d', now)
  const starts = week.buckets.map(({ from }) => new Date(from))
  expect(starts.map(day => [day.getDate(), day.getHours()])).toEqual(
    [25, 26, 27, 28, 29, 30, 31].map(date => [date, 0]),
  )
  expect(week).toMatchObject({ to: now.toISOString(), previous: { to: week.from } })
  // Today isn't over, so the earlier period is just as long as this unfinished one, and the two
  // can be compared.
  expect(length(week.previous)).toBe(length(week))
  const day = windowOf('24h', now)
  expect(day.buckets).toHaveLength(24)
  expect(day.buckets.at(-1)?.from).toBe(new Date(2030, 2, 31, 15).toISOString())
})

test('a cell of a table never becomes two, nor a calculation', () => {
  const columns = [
    { title: 'Note', width: 1 },
    { title: 'Cost', width: 1 },
  ]
  const rows = [
    ['a,"b"\nc', null],
    ['@sum', -1.5],
  ]
  const text = csvOf({ title: 'Notes', facts: [], tables: [{ heading: 'All', columns, rows, empty: '' }] })
  // A line break inside a cell stays within its quotes, and null becomes an empty cell. The number
  // -1.5 gets no apostrophe although it starts with a sign, since only text can be a formula.
  expect(text).toBe(`Notes\r\n\r\nAll\r\nNote,Cost\r\n"a,""b""\nc",\r\n'@sum,-1.5\r\n`)
})

test('a printed report has the letters of Europe, and says where others are missing', async () => {
  const columns = [{ title: 'Error', width: 1 }]
  const print = async (project: string, error: string) => {
    const tables = [{ heading: 'Failed runs', columns, rows: [[error]], empty: '' }]
    return textsIn(await pdfOf({ title: 'Failures', facts: [['Project', project]], tables }))
  }
  const all = ['Failures', 'Project', 'Zażółć gęślą jaźń', 'Failed runs', 'Error']
  // Texts come back in the order in which they were drawn. The line break in the error has become
  // a space, and "->" is still two letters and not an arrow.
  expect(await print('Zażółć gęślą jaźń', 'Помилка -> Σφάλμα\n“x”')).toEqual([
    ...all,
    'Помилка -> Σφάλμα “x”',
  ])
  // The note is written after all tables, so the last two texts are the cell and the note. Each of
  // the two missing characters gets its own sign, and the run of x is cut to the column's width.
  const [error, note] = (await print('x', `検証 ok ${'x'.repeat(10_000)}`)).slice(-2)
  expect(error).toMatch(/^□□ ok x{50,150}…$/)
  expect(note).toMatch(/^□ stands for characters that this page can’t show/)
})
