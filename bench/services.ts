// How quick the services are for an installation that has been used for years, asked over real connections by one
// client and by many, on both databases. `node bench/run.mjs services`

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sql } from 'kysely'
import type { Project } from '../main/session/records'
import { findPostgres } from '../scripts/postgres.mjs'
import { firstPerson, serverProcess } from '../services/for-tests/process'
import { engineOf, openDatabase } from '../services/storage/database'
import startPostgres from '../test/postgres-server'
import { median, quantile } from './figures'

const PROJECTS = 200
const RUNS_PER_STAGE = 10
const LOG_LINES = 200_000
const LINES_AT_ONCE = 1000
const CLIENTS = 50
const CLIENTS_TIME_MS = 10_000
const REQUESTS_OF_EACH_KIND = 200
const GOAL_MS = 10

type Send = (method: string, path: string, body?: unknown) => Promise<Response>

/** Answers whether the goal was reached. Without an address of a database, the services use SQLite. */
async function measure(name: string, database?: string): Promise<boolean> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const server = await serverProcess(folder, database)
  try {
    const headers = await firstPerson(server.addresses)
    const send: Send = (method, path, body) =>
      fetch(server.addresses.PLOVIN_PIPELINE_API_URL + path, {
        method,
        headers,
        ...(body !== undefined && { body: JSON.stringify(body) }),
      })
    console.log(
      `\n${name}: ${PROJECTS} projects, ${PROJECTS * 10 * RUNS_PER_STAGE} runs, ${LOG_LINES} log lines`,
    )
    const { project, run } = await addYearsOfWork(send, database ?? join(folder, 'data.db'))

    const chunks = [{ stream: 'stdout', text: 'x'.repeat(100), ts: new Date().toISOString() }]
    const requests: Record<string, Parameters<Send>> = {
      'project list': ['GET', '/projects'],
      project: ['GET', `/projects/${project}`],
      'stage list': ['GET', `/projects/${project}/stages`],
      'runs, newest': ['GET', '/runs?limit=100'],
      'log, first page': ['GET', `/runs/${run}/logs?limit=100`],
      'log, last page': ['GET', `/runs/${run}/logs?limit=100&cursor=${LOG_LINES - 100}`],
      'log, one stream': ['GET', `/runs/${run}/logs?limit=100&stream=system`],
      'log, append': ['POST', `/runs/${run}/logs`, { chunks }],
      'run, change': ['PATCH', `/runs/${run}`, { durationMs: 1 }],
    }
    let isQuick = true
    for (const [what, request] of Object.entries(requests)) {
      const times = await askOneByOne(() => send(...request))
      isQuick &&= median(times) < GOAL_MS
      report(what, times)
    }

    const { times, errors } = await askTogether(send, Object.values(requests))
    report(
      `${CLIENTS} clients`,
      times,
      `${Math.round((times.length / CLIENTS_TIME_MS) * 1000)}/s, ${errors} errors`,
    )
    return isQuick && errors === 0
  } finally {
    await server.kill()
    rmSync(folder, { recursive: true, force: true })
  }
}

/**
 * Answers the ids of a project and of its run, which has a long log. Projects and the log come in as from an application;
 * the other runs are written straight into the database, since one by one they would take hours.
 */
async function addYearsOfWork(send: Send, database: string): Promise<{ project: string; run: string }> {
  const projects: Project[] = []
  for (let number = 1; number <= PROJECTS; number++) {
    const created = await send('POST', '/projects', {
      name: `Project ${number}`,
      premise: 'A product that has been on its way for a while.',
      description: 'What it is for, in one sentence.',
      template: 'standard',
      source: { mode: 'create', repositoryName: `acme/project-${number}`, repositoryUrl: '' },
    })
    projects.push((await created.json()).data)
  }
  const first = projects[0]
  if (!first) throw new Error('There are no projects.')
  const started = await send('POST', `/projects/${first.id}/stages/1/runs`, { trigger: 'user' })
  const run: string = (await started.json()).data.id

  await writeFinishedRuns(database, projects, first.lastActivity)

  for (let seq = 0; seq < LOG_LINES; seq += LINES_AT_ONCE) {
    const chunks = Array.from({ length: LINES_AT_ONCE }, (_, index) => ({
      stream: index % 100 === 0 ? 'system' : 'stdout',
      text: `${seq + index} ${'x'.repeat(100)}`,
      ts: first.lastActivity,
    }))
    await send('POST', `/runs/${run}/logs`, { chunks })
  }
  return { project: first.id, run }
}

async function writeFinishedRuns(database: string, projects: Project[], when: string): Promise<void> {
  const db = await openDatabase(database)
  const workspace = await db.selectFrom('workspaces').select('id').executeTakeFirstOrThrow()
  for (const { id, stages } of projects) {
    const runs = stages.flatMap(({ number: stage }) =>
      Array.from({ length: RUNS_PER_STAGE }, (_, index) => ({
        id: `run_${id}_${stage}_${index}`,
        workspace_id: workspace.id,
        project_id: id,
        stage_number: stage,
        // The first project has a run already.
        number: index + 2,
        iteration: 1,
        status: 'done' as const,
        trigger: 'user' as const,
        triggered_by: null,
        teammate_id: null,
        attempt: 1,
        inputs: '{"params":{}}',
        created_at: when,
        started_at: when,
        finished_at: when,
        duration_ms: 1000,
        pause_mode: null,
        error: null,
        cost: null,
        outputs: '[]',
        hold_reasons: '[]',
        log_lines: 0,
      })),
    )
    await db.insertInto('runs').values(runs).execute()
  }
  // By itself, the server looks at new data only after a minute.
  if (engineOf(db) === 'postgres') await sql`analyze`.execute(db)
  await db.destroy()
}

/** How long the whole answer takes, and whether it was one that a client can use. */
async function timeAnswer(request: () => Promise<Response>): Promise<{ ms: number; ok: boolean }> {
  const start = performance.now()
  const response = await request()
  await response.arrayBuffer()
  return { ms: performance.now() - start, ok: response.ok }
}

async function askOneByOne(request: () => Promise<Response>): Promise<number[]> {
  const times: number[] = []
  while (times.length < REQUESTS_OF_EACH_KIND) {
    const { ms, ok } = await timeAnswer(request)
    if (!ok) throw new Error('A request was refused.')
    times.push(ms)
  }
  return times
}

/** Many clients ask at once, and each goes through all kinds of requests again and again. */
async function askTogether(send: Send, requests: Parameters<Send>[]) {
  const times: number[] = []
  let errors = 0
  const end = performance.now() + CLIENTS_TIME_MS
  const runClient = async (number: number) => {
    // Each begins with another request.
    for (let turn = number; performance.now() < end; turn++) {
      const request = requests[turn % requests.length]!
      const answer = await timeAnswer(() => send(...request)).catch(() => null)
      if (answer?.ok) times.push(answer.ms)
      else errors++
    }
  }
  await Promise.all(Array.from({ length: CLIENTS }, (_, number) => runClient(number)))
  return { times, errors }
}

const report = (what: string, times: number[], more = '') =>
  console.log(
    `  ${what.padEnd(18)} median ${median(times).toFixed(1)} ms, 95% ${quantile(times, 0.95).toFixed(1)} ms  ${more}`,
  )

const results = [await measure('SQLite')]
if (findPostgres()) {
  let address = ''
  const stop = await startPostgres({
    provide(_name, value) {
      address = String(value)
    },
  })
  try {
    results.push(await measure('PostgreSQL', address))
  } finally {
    await stop()
  }
}
if (results.includes(false)) {
  console.log(`\nMissed: every median below ${GOAL_MS} ms, and no errors.`)
  process.exitCode = 1
}
