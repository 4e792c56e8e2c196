/*
 * Follows metrics and reports from the channel to the saved file, and checks the pure parts, which
 * are the table, the query cleaning and the file names, by themselves. Files are really written to
 * the test's downloads folder, and the save dialogs take their answers from a queue, so the order
 * of the questions matters. Two tests put a made-up service behind the handlers, to get answers
 * such as a missing route or an unfinished report.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { must, strangeService } from '../../session/for-tests'
import { shop, testScreens, testShell } from '../for-tests'
import { registerPipelineHandlers } from '../handlers'
import type { AgentMetrics } from '../records'
import { metricsCsv } from './csv'
import { registerMetricsHandlers, reportFileName } from './handlers'
import { cleanQuery, cleanReport } from './query'

test('reports are made, listed and saved, and the metrics go into a table', async () => {
  // The pipeline handlers are needed too, because shop makes its project through them.
  const { ask, shell } = await testScreens(registerPipelineHandlers, registerMetricsHandlers)
  // The comma and the quotes in the name put the quoting in the table to the test.
  const { id } = await shop(ask, 'My, "Shop"')
  const downloads = shell.app.path('downloads')
  mkdirSync(downloads)
  const [pdf, csv, table] = ['a.pdf', 'b.csv', 'c.csv'].map(name => join(downloads, name)) as [
    string,
    string,
    string,
  ]
  // One answer for each dialog, in order: the first report, the second one, where null closes the
  // dialog, then its later download and the metrics table.
  shell.answers.push(pdf, null, csv, table)
  // No format is asked for, so the report becomes a PDF.
  const made = must(await ask('metrics:generate-report', id, { kind: 'failures' }))
  expect(made).toMatchObject({ report: { kind: 'failures', format: 'pdf' }, saved: pdf })
  // Latin-1 turns each byte into one character, so a binary file can be matched as text.
  expect(readFileSync(pdf, 'latin1')).toMatch(/^%PDF-/)
  const unsaved = must(await ask('metrics:generate-report', id, { format: 'csv' }))
  expect(unsaved.saved).toBeNull()
  // The newest report comes first, and the one that wasn't saved is listed as well.
  expect(must(await ask('metrics:list-reports', id)).map(report => report.id)).toEqual([
    unsaved.report.id,
    made.report.id,
  ])
  expect(must(await ask('metrics:download-report', id, unsaved.report.id))).toBe(csv)
  must(await ask('metrics:export-csv', id, { period: '7d' }))
  // The fifth line is the heading of the key figures, after the title, the period, the agent and a
  // blank line. The title's quotes come out doubled, within quotes around the whole cell.
  const [title, , , , kpis] = readFileSync(table, 'utf8').split('\n')
  expect([title, kpis]).toEqual(['Diviz uzaduza,"My, ""Shop"""', 'Metric,Value,Previous period'])
})

test('an older service is said not to count yet', async () => {
  const { ask } = testShell(registerMetricsHandlers)
  // Answers each request with a 404 whose message names the route. That is how a missing route is
  // told from a missing project or report.
  await strangeService(({ path }) => ({
    status: 404,
    body: JSON.stringify({ error: { code: 'not_found', message: `Route ${path} not found` } }),
  }))
  const unsupported = { error: { code: 'metrics_unsupported' } }
  expect(await ask('metrics:get', 'prj_1')).toMatchObject(unsupported)
  expect(await ask('metrics:download-report', 'prj_1', 'rep_1')).toMatchObject(unsupported)
  // The project can't be read here either, but the failure of the metrics is the one that is
  // answered.
  expect(await ask('metrics:export-csv', 'prj_1')).toMatchObject(unsupported)
})

test('a report that isn’t ready opens no dialog', async () => {
  const { ask } = testShell(registerMetricsHandlers)
  // The service below reads this at each request, so the same report can change its status between
  // two questions.
  let status = 'queued'
  await strangeService(() => ({ body: JSON.stringify({ data: { id: 'rep_1', status } }) }))
  // Null, not a failure: the report was accepted and can be fetched later.
  expect(must(await ask('metrics:generate-report', 'prj_1', {}))).toMatchObject({ saved: null })
  const refused = (message: string) => ({ error: { code: 'report_not_ready', message } })
  expect(await ask('metrics:download-report', 'prj_1', 'rep_1')).toMatchObject(
    refused('This report is still being generated.'),
  )
  status = 'failed'
  expect(await ask('metrics:download-report', 'prj_1', 'rep_1')).toMatchObject(
    refused('This report couldn’t be generated.'),
  )
})

test('figures are rounded for people, and no text adds a cell', () => {
  const kpi = (value: number | null, previous: number | null = null) => ({ value, previous })
  // Holds just what the table reads, hence the cast. The values are chosen for their edges: nulls,
  // halves, a line break in a name and a text that starts like a formula.
  const metrics = {
    period: '24h',
    agent: null,
    from: 'then',
    to: 'now',
    kpis: {
      tasksCompleted: kpi(3, 2),
      successRate: kpi(0.875, 0.12345),
      avgTaskDurationMs: kpi(1499),
      tokens: kpi(10),
      costUsd: kpi(3.456, 1.005),
      humanInterventions: kpi(0),
    },
    runs: { buckets: [{ start: 'hour', succeeded: 1, failed: 0 }] },
    stages: [{ stageNumber: 1, name: 'One, two\nthree', runs: 2, firstAttemptRate: null }],
    delivery: {
      hourlyRateUsd: 65,
      stages: [
        {
          stageNumber: 1,
          name: 'One',
          estimateHours: null,
          agentHours: 1.26,
          humanHours: 0.5,
          agentCostUsd: 2,
        },
      ],
    },
    agents: [
      {
        agent: 'codex',
        name: null,
        role: '=1+1',
        stages: [1, 3],
        model: null,
        runs: 4,
        successRate: 1,
        avgDurationMs: 61_500,
        tokens: 7,
        costUsd: null,
      },
    ],
  } as unknown as AgentMetrics
  // A success rate of 0.12345 becomes 12.3, and unknown figures leave empty cells. The line break
  // in the stage's name stays inside its quotes. The apostrophe before =1+1 makes a spreadsheet
  // take it as text. Without a name, the agent's key "codex" is shown.
  expect(metricsCsv(metrics, 'Shop')).toBe(`Diviz uzaduza,Shop
Period,24h,then,now
Agent,All agents

Metric,Value,Previous period
Tasks completed,3,2
Success rate (%),87.5,12.3
Avg. task duration (s),1,
Tokens used,10,
Agent cost (USD),3.46,1
Human interventions,0,

Hour,Succeeded,Failed
hour,1,0

Stage,Name,Runs,First-attempt success (%)
1,"One, two
three",2,

Stage,Name,Estimate (h),Agent (h),Human (h),Agent cost (USD),People cost (USD at 65/h)
1,One,,1.3,0.5,2,32.5

Agent,Role,Stages,Model,Runs,Success (%),Avg. time (s),Tokens,Cost (USD)
codex,'=1+1,1 3,,4,100,62,7,
`)
})

test('what can’t be asked for becomes the ordinary', () => {
  // "90d" isn't among the periods and "a b" contains a space, so both are replaced, without an
  // error.
  expect(cleanQuery({ period: '90d', agent: 'a b' })).toEqual({ period: '14d', agent: null })
  // Capitals and underscores are allowed in an agent's key.
  expect(cleanQuery({ period: '24h', agent: 'Claude_code' })).toEqual({ period: '24h', agent: 'Claude_code' })
  // Each field is judged by itself: "csv" is kept although the kind is unknown and the agent, with
  // 41 characters, is one over the limit.
  expect(cleanReport({ kind: 'all', format: 'csv', agent: 'a'.repeat(41) })).toEqual({
    kind: 'performance',
    format: 'csv',
    period: '14d',
    agent: null,
  })
  const report = { title: 'Cost by agent', from: '2025-03-01T00:00:00.000Z', format: 'pdf' } as const
  expect(reportFileName(report)).toBe('cost-by-agent-2025-03-01.pdf')
  // A name from the service wins over the built one, but loses its folder part.
  expect(reportFileName({ ...report, fileName: '../r.pdf' })).toBe('r.pdf')
})
