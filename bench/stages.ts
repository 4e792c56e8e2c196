// How soon a stage can show what a long log says: from its lines to the view as the page gets it. Reading the lines comes on
// top, and is shown beside it. `node bench/run.mjs stages`

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { appendRunLogs, approveStage, createPhases, getAllRunLogs, patchRun, startRun } from '../main/session'
import { must } from '../main/session/for-tests'
import { log, ofPhase, store as stage06 } from '../main/stages/build/phases/store'
import { termKey } from '../main/stages/build/phases/terminal'
import { line } from '../main/stages/common/log'
import { stage01, stage02 } from '../main/stages/definition'
import { serverProcess } from '../services/for-tests/process'
import { approve, startProject } from './project'

const LINES = 20_000
const LINES_AT_ONCE = 1000
const TIMES = 15
const GOAL_MS = 300

const chat = [
  line.user('What about the phones of the people at the door?'),
  line.tool('Read .vask/specs/brainstorm.md'),
  line.tool('WebSearch ticket scanners for small venues'),
  line.assistant(`They scan with what they have. ${'It works without a signal, too. '.repeat(8)}`),
  line.event({ type: 'turn', ok: true, costUsd: 0.05, durationMs: 60_000, error: null }),
]
const feature = {
  name: 'Check-in',
  description: 'Scan tickets.',
  priority: 'must',
  dependsOn: [],
  acceptance: [],
}
const curation = [
  line.event({ type: 'generated', summary: 'Sells tickets.', count: 40 }),
  ...Array.from({ length: 40 }, (_, at) =>
    line.event({ type: 'feature', item: { ...feature, id: `f${at}` } }),
  ),
  ...Array.from({ length: 59 }, (_, at) =>
    line.event({
      type: 'decision',
      decision: { kind: 'include', featureId: `f${at % 40}`, included: at % 2 > 0 },
    }),
  ),
]

/** Eight phases of twelve tasks, whose agents have filled 12,600 lines, most of them with their terminals. */
async function longBuild(id: string): Promise<boolean> {
  for (const number of [3, 4, 5]) await approve(id, number)
  const plan = Array.from({ length: 8 }, (_, at) => ({
    number: at + 1,
    name: `Part ${at + 1}`,
    weeks: 1,
    features: ['Check-in'],
    exitCriteria: [],
    risks: [],
  }))
  must(await createPhases(id, { phases: plan }))
  const run = must(await startRun(id, 6, { trigger: 'user' }))
  const r = must(await stage06.recordOf(id))
  for (const row of r.phases) {
    const of = ofPhase(row)
    const spent = { costUsd: 0.5, tokens: 9000, model: 'sonnet' }
    const ids = Array.from({ length: 12 }, (_, at) => String(12 * row.api.number + at).padStart(3, '0'))
    const tasks = ids.map(vaskId => ({ ...task, vaskId }))
    log(r, run, { type: 'plan', tasks, features: [], ...spent, ...of })
    for (const task of ids) {
      const sha = `${task}`.repeat(13)
      const end = { reason: null, durationMs: 1, files: ['a.ts'], commit: sha }
      const text = 'x'.repeat(120)
      const terminal = Array.from({ length: 4 }, () => ({ kind: 'text', text }) as const)
      const key = termKey(row.api.number, task)
      log(r, run, { type: 'task-start', task, ...of })
      for (let at = 0; at < 125; at++) stage06.log(r, run, line.terminal(key, terminal))
      const commit = { sha, subject: 'feat: x', at: '', additions: 1, deletions: 1, files: 1, pushed: true }
      log(r, run, { type: 'commit', task, ...commit, ...of })
      log(r, run, { type: 'task-end', task, outcome: 'done', ...end, ...spent, ...of })
      const message = { id: sha, mode: 'comment', text } as const
      log(r, run, { type: 'message', task, ...message, ...of })
    }
    await stage06.delivered(r)
  }
  let size = 0
  const opening = await median(async () => {
    size = JSON.stringify(await stage06.driver.state(id, true)).length
  })
  const lines = must(await getAllRunLogs(run.id)).length
  const pack = await median(async () => JSON.stringify(stage06.reply(r)))
  console.log(
    `Stage 06, ${lines} lines: opened in ${opening.toFixed()} ms, a view of ${(size / 1000).toFixed()} kB, made in ${pack.toFixed(1)} ms`,
  )
  return opening < GOAL_MS
}

const task = {
  title: 'Scan a ticket at the door',
  feature: 'check-in',
  area: 'app',
  priority: 'high',
  estimate: '2h',
  dependsOn: [],
  file: '.vask/tasks/feature-check-in/001-scan.md',
  vaskStatus: null,
}

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await serverProcess(join(folder, 'services'))

async function median(work: () => Promise<unknown>): Promise<number> {
  const times = []
  for (let time = 0; time < TIMES; time++) {
    const from = performance.now()
    await work()
    times.push(performance.now() - from)
  }
  return times.sort((one, other) => one - other)[Math.floor(TIMES / 2)]!
}

try {
  const repositoryUrl = 'https://example.com/acme/shop'
  const { id } = await startProject(folder, server, { repositoryUrl })

  let good = true
  for (const [index, [lines, stage]] of [[chat, stage01] as const, [curation, stage02] as const].entries()) {
    const run = must(await startRun(id, index + 1, { trigger: 'user' }))
    for (let at = 0; at < LINES; at += LINES_AT_ONCE) {
      const part = Array.from({ length: LINES_AT_ONCE / lines.length }, () => lines).flat()
      must(await appendRunLogs(run.id, part))
    }
    must(await patchRun(run.id, { status: 'needs_review' }))
    const whole = await median(async () => JSON.stringify(await stage.state(id, true)))
    const reading = await median(() => getAllRunLogs(run.id))
    const replay = whole - reading
    good &&= replay < GOAL_MS
    console.log(
      `Stage 0${index + 1}, ${LINES} lines: in the view after ${replay.toFixed()} ms, and ${reading.toFixed()} ms to read them`,
    )
    must(await approveStage(id, index + 1, {}))
  }
  good = (await longBuild(id)) && good
  console.log(good ? 'As quick as it should be.' : 'TOO SLOW')
  process.exitCode = good ? 0 : 1
} finally {
  await server.kill()
  rmSync(folder, { recursive: true, force: true })
}
