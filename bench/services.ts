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

const PROJECTS = 200
const RUNS_PER_STAGE = 10
const LOG_LINES = 200_000
const LINES_AT_ONCE = 1000
const CLIENTS = 50
const CLIENTS_TIME_MS = 10_000
const TIMES = 200
const GOAL_MS = 10

type Send = (method: string, path: string, body?: unknown) => Promise<Response>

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
    const { project, run } = await fill(send, database ?? join(folder, 'data.db'))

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
    let good = true
    for (const [what, request] of Object.entries(requests)) {
      const times = await oneByOne(() => send(...request))
      good &&= at(times, 0.5) < GOAL_MS
      report(what, times)
    }
    const { times, errors } = await together(send, Object.values(requests))
    report(
      `${CLIENTS} clients`,
      times,
      `${Math.round((times.length / CLIENTS_TIME_MS) * 1000)}/s, ${errors} errors`,
    )
    return good && errors === 0
  } finally {
    await server.kill()
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Projects and the log come in as from an application; the runs of years are written at once. */
async function fill(send: Send, database: string): Promise<{ project: string; run: string }> {
  const projects: Project[] = []
  for (let at = 1; at <= PROJECTS; at++) {
    const made = await send('POST', '/projects', {
      name: `Project ${at}`,
      premise: 'A product that has been on its way for a while.',
      description: 'What it is for, in one sentence.',
      template: 'standard',
      source: { mode: 'create', repositoryName: `acme/project-${at}`, repositoryUrl: '' },
    })
    projects.push((await made.json()).data)
  }
  const first = projects[0]
  if (!first) throw new Error('There are no projects.')
  const started = await send('POST', `/projects/${first.id}/stages/1/runs`, { trigger: 'user' })
  const run: string = (await started.json()).data.id

  const db = await openDatabase(database)
  const workspace = await db.selectFrom('workspaces').select('id').executeTakeFirstOrThrow()
  for (const { id, stages } of projects) {
    const runs = stages.flatMap(({ number: stage }) =>
      Array.from({ length: RUNS_PER_STAGE }, (_, at) => ({
        id: `run_${id}_${stage}_${at}`,
        workspace_id: workspace.id,
        project_id: id,
        stage_number: stage,
        number: at + 2,
        iteration: 1,
        status: 'done' as const,
        trigger: 'user' as const,
        triggered_by: null,
        teammate_id: null,
        attempt: 1,
        inputs: '{"params":{}}',
        created_at: first.lastActivity,
        started_at: first.lastActivity,
        finished_at: first.lastActivity,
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

  for (let seq = 0; seq < LOG_LINES; seq += LINES_AT_ONCE) {
    const chunks = Array.from({ length: LINES_AT_ONCE }, (_, at) => ({
      stream: at % 100 === 0 ? 'system' : 'stdout',
      text: `${seq + at} ${'x'.repeat(100)}`,
      ts: first.lastActivity,
    }))
    await send('POST', `/runs/${run}/logs`, { chunks })
  }
  return { project: first.id, run }
}

async function timed(request: () => Promise<Response>): Promise<{ ms: number; ok: boolean }> {
  const start = performance.now()
  const response = await request()
  await response.arrayBuffer()
  return { ms: performance.now() - start, ok: response.ok }
}

async function oneByOne(request: () => Promise<Response>): Promise<number[]> {
  const times: number[] = []
  for (let turn = 0; turn < TIMES; turn++) {
    const { ms, ok } = await timed(request)
    if (!ok) throw new Error('A request was refused.')
    times.push(ms)
  }
  return times
}

async function together(send: Send, requests: Parameters<Send>[]) {
  const times: number[] = []
  let errors = 0
  const end = performance.now() + CLIENTS_TIME_MS
  const client = async (_: unknown, number: number) => {
    for (let turn = number; performance.now() < end; turn++) {
      const request = requests[turn % requests.length]
      const { ms, ok } = await timed(() => send(...(request ?? ['GET', '/projects']))).catch(() => ({
        ms: 0,
        ok: false,
      }))
      if (ok) times.push(ms)
      else errors++
    }
  }
  await Promise.all(Array.from({ length: CLIENTS }, client))
  return { times, errors }
}

const at = (times: number[], share: number) =>
  times.toSorted((a, b) => a - b)[Math.floor(times.length * share)] ?? 0

const report = (what: string, times: number[], more = '') =>
  console.log(
    `  ${what.padEnd(18)} median ${at(times, 0.5).toFixed(1)} ms, 95% ${at(times, 0.95).toFixed(1)} ms  ${more}`,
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
