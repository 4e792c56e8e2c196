// How soon a stage can show what a long log says: from its lines to the view as the page gets it. Reading the lines comes on
// top, and is shown beside it. `node bench/run.mjs stages`

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { appendRunLogs, approveStage, createPhases, getAllRunLogs, patchRun, startRun } from '../main/session'
import { must } from '../main/session/for-tests'
import type { Run } from '../main/session/records'
import type { Stage06Memory } from '../main/stages/build/phases/memory'
import type { PhaseRow } from '../main/stages/build/phases/records'
import { log, ofPhase, store as stage06 } from '../main/stages/build/phases/store'
import { termKey } from '../main/stages/build/phases/terminal'
import { line } from '../main/stages/common/log'
import { stage01, stage02 } from '../main/stages/definition'
import { serverProcess } from '../services/for-tests/process'
import { median, timed } from './figures'
import { approve, startProject } from './project'

/**
 * Each list below must divide LINES_AT_ONCE evenly. The chat has 5 lines and is repeated 200 times
 * per batch, the curation has 100 and is repeated 10 times. A list of 3 would be cut to 333
 * repeats, so fewer lines would be logged than the report prints.
 */
const LINES = 20_000
const LINES_AT_ONCE = 1000
const TIMES = 15
/**
 * For stages 01 and 02 this limits the time without reading the lines, for stage 06 the whole
 * opening with reading included.
 */
const GOAL_MS = 300

/** What the log of stage 01 says again and again: a talk with an agent. */
const chat = [
  line.user('What about the phones of the people at the door?'),
  line.tool('Read .vask/specs/brainstorm.md'),
  line.tool('WebSearch ticket scanners for small venues'),
  line.assistant(`They scan with what they have. ${'It works without a signal, too. '.repeat(8)}`),
  line.event({ type: 'turn', ok: true, costUsd: 0.05, durationMs: 60_000, error: null }),
]
/**
 * Has no id, since the curation gives it f0 to f39. Its 59 decisions wrap around after f39, so f0
 * to f18 are decided twice, with the same answer both times because 40 is even.
 */
const feature = {
  name: 'Check-in',
  description: 'Scan tickets.',
  priority: 'must',
  dependsOn: [],
  acceptance: [],
}
/** The same for stage 02: features, and what the user decides about them. */
const curation = [
  line.event({ type: 'generated', summary: 'Sells tickets.', count: 40 }),
  ...Array.from({ length: 40 }, (_, index) =>
    line.event({ type: 'feature', item: { ...feature, id: `f${index}` } }),
  ),
  ...Array.from({ length: 59 }, (_, index) =>
    line.event({
      type: 'decision',
      decision: { kind: 'include', featureId: `f${index % 40}`, included: index % 2 > 0 },
    }),
  ),
]

/**
 * Has no vaskId: logPhase adds one for each task.
 */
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

/** How long the work usually takes, in milliseconds. */
const medianTime = async (work: () => Promise<unknown>): Promise<number> => {
  const times: number[] = []
  // One run ends before the next begins, so they don't slow each other down.
  while (times.length < TIMES) times.push(await timed(work))
  return median(times)
}

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await serverProcess(join(folder, 'services'))

/** Has a run of the stage log these lines again and again, and answers whether its view is there soon enough. */
async function measureLog(id: string, number: 1 | 2): Promise<boolean> {
  const stage = number === 1 ? stage01 : stage02
  const lines = number === 1 ? chat : curation
  const run = must(await startRun(id, number, { trigger: 'user' }))
  for (let count = 0; count < LINES; count += LINES_AT_ONCE) {
    // The batch repeats the same line objects, it doesn't copy them.
    const part = Array.from({ length: LINES_AT_ONCE / lines.length }, () => lines).flat()
    must(await appendRunLogs(run.id, part))
  }
  must(await patchRun(run.id, { status: 'needs_review' }))

  // Turning the view into JSON counts too, as the page gets it in that form.
  const wholeMs = await medianTime(async () => JSON.stringify(await stage.state(id, true)))
  const readingMs = await medianTime(() => getAllRunLogs(run.id))
  // The difference of two medians, each from runs of its own. With 380 ms in all and 100 ms of
  // reading, 280 ms are left, which meets the goal.
  const viewMs = wholeMs - readingMs
  console.log(
    `Stage 0${number}, ${LINES} lines: in the view after ${viewMs.toFixed()} ms, and ${readingMs.toFixed()} ms to read them`,
  )
  must(await approveStage(id, number, {}))
  return viewMs < GOAL_MS
}

/** The same for a build of eight phases. Its agents have filled more than 12,000 lines, most of them with their terminals. */
async function measureBuild(id: string): Promise<boolean> {
  // Stages 01 and 02 have been approved by measureLog before, so this has to run after both of its
  // calls.
  for (const number of [3, 4, 5]) await approve(id, number)
  const plan = Array.from({ length: 8 }, (_, index) => ({
    number: index + 1,
    name: `Part ${index + 1}`,
    weeks: 1,
    features: ['Check-in'],
    exitCriteria: [],
    risks: [],
  }))
  must(await createPhases(id, { phases: plan }))
  const run = must(await startRun(id, 6, { trigger: 'user' }))
  const record = must(await stage06.recordOf(id))
  for (const phase of record.phases) {
    logPhase(record, run, phase)
    // Awaited after each phase, before the next one logs anything.
    await stage06.delivered(record)
  }

  // Each timed run overwrites it, so the last one counts. It is in characters, which makes the
  // printed kB approximate.
  let viewLength = 0
  const openingMs = await medianTime(async () => {
    viewLength = JSON.stringify(await stage06.driver.state(id, true)).length
  })
  const lineCount = must(await getAllRunLogs(run.id)).length
  // Builds the view from the record already in memory. This time is only printed, the result
  // depends on the opening alone.
  const viewMs = await medianTime(async () => JSON.stringify(stage06.reply(record)))
  console.log(
    `Stage 06, ${lineCount} lines: opened in ${openingMs.toFixed()} ms, a view of ${(viewLength / 1000).toFixed()} kB, made in ${viewMs.toFixed(1)} ms`,
  )
  return openingMs < GOAL_MS
}

/** Logs what a phase of twelve finished tasks has left behind. */
function logPhase(record: Stage06Memory, run: Run, phase: PhaseRow): void {
  const ofThisPhase = ofPhase(phase)
  const usage = { costUsd: 0.5, tokens: 9000, model: 'sonnet' }
  // Keeps ids distinct across phases: phase 1 has 012 to 023, phase 2 has 024 to 035, and phase 8
  // ends with 107.
  const taskIds = Array.from({ length: 12 }, (_, index) =>
    String(12 * phase.api.number + index).padStart(3, '0'),
  )
  const tasks = taskIds.map(vaskId => ({ ...task, vaskId }))
  log(record, run, { type: 'plan', tasks, features: [], ...usage, ...ofThisPhase })

  for (const taskId of taskIds) {
    log(record, run, { type: 'task-start', task: taskId, ...ofThisPhase })

    const text = 'x'.repeat(120)
    const terminal = Array.from({ length: 4 }, () => ({ kind: 'text', text }) as const)
    const key = termKey(phase.api.number, taskId)
    // Most lines come from here: 125 for a task beside 4 others, so 129 × 12 plus the plan is 1549
    // for a phase, and 12,392 for eight.
    for (let count = 0; count < 125; count++) stage06.log(record, run, line.terminal(key, terminal))

    // Three digits repeated 13 times give 39 characters, different for each task. The commit, the
    // end of the task and the message all carry it.
    const sha = taskId.repeat(13)
    const commit = { sha, subject: 'feat: x', at: '', additions: 1, deletions: 1, files: 1, pushed: true }
    log(record, run, { type: 'commit', task: taskId, ...commit, ...ofThisPhase })
    const end = { reason: null, durationMs: 1, files: ['a.ts'], commit: sha }
    log(record, run, { type: 'task-end', task: taskId, outcome: 'done', ...end, ...usage, ...ofThisPhase })
    const message = { id: sha, mode: 'comment', text } as const
    log(record, run, { type: 'message', task: taskId, ...message, ...ofThisPhase })
  }
}

try {
  const repositoryUrl = 'https://example.com/acme/shop'
  const { id } = await startProject(folder, server, { repositoryUrl })
  // Measured strictly one after another, and a slow stage doesn't keep the later ones from being
  // measured.
  const results = [await measureLog(id, 1), await measureLog(id, 2), await measureBuild(id)]
  const isQuick = !results.includes(false)
  console.log(isQuick ? 'As quick as it should be.' : 'TOO SLOW')
  // Sets only the code instead of exiting at once, so that the cleanup below still runs.
  process.exitCode = isQuick ? 0 : 1
} finally {
  // The server has its folder inside the one removed next, so it has to end first.
  await server.kill()
  rmSync(folder, { recursive: true, force: true })
}
