/*
 * Checks that turns, interventions, estimates and viewing time reach the services, and that
 * trouble there never holds up the work. Some tests use the screens from testScreens and read the
 * data back, others use strangeService and look at the requests that it collected. Turns,
 * interventions and viewing time are handed over without a promise to await, so the tests poll
 * with vi.waitFor or call flushActivity before they look. The last test is apart from this: it
 * drives turnLog on a fake clock and reads its console lines.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { inWorkspace, startRun } from '../../session'
import { must, strangeService } from '../../session/for-tests'
import { shop, testScreens } from '../for-tests'
import { registerPipelineHandlers } from '../handlers'
import { registerMetricsHandlers } from '../metrics/handlers'
import { addActivity, flushActivity } from './activity'
import { type FinishedTurn, putEstimates, recordIntervention, recordTurn } from './records'
import { turnLog } from './turn-log'

const result: FinishedTurn['result'] = {
  ok: true,
  model: 'OpenCode · qwen3',
  error: null,
  code: null,
  durationMs: 90_000,
  costUsd: 0.5,
  usage: { inputTokens: 100, outputTokens: 20 },
}
/**
 * Starts a second in the past, so that a turn whose result says durationMs 0 can still be given a
 * duration of at least 1000 ms.
 */
const turn = (change: Partial<FinishedTurn['result']> = {}, engine: FinishedTurn['engine'] = 'opencode') => ({
  engine,
  startedAt: Date.now() - 1000,
  result: { ...result, ...change },
})

test('what the work took turns up in the project’s metrics', async () => {
  const { ask, shell, db, userData } = await testScreens(registerPipelineHandlers, registerMetricsHandlers)
  const { id } = await shop(ask)
  const run = must(await startRun(id, 1, { trigger: 'user' }))
  recordTurn({ runId: run.id, purpose: 'spec' }, turn())
  recordIntervention(id, {
    stageNumber: 1,
    runId: run.id,
    taskId: null,
    kind: 'retry',
    note: 'x'.repeat(300),
  })
  const source = { stageNumber: 5, runId: null, artifactId: 'art_1', artifactVersion: 1 }
  expect(
    await putEstimates(id, { source, stages: [{ stageNumber: 1, hours: 3, basis: 'Like others' }] }),
  ).toMatchObject({ ok: true })
  // Without stages there is nothing to estimate, and the answer is null instead of a result.
  expect(await putEstimates(id, { source, stages: [] })).toBeNull()
  // Reports 1800 seconds in one go. The row below holds 600, so one report counts for ten minutes
  // at most.
  shell.tell('metrics:activity', id, 1, 1800, null)
  shell.app.quit()
  // The records are still on their way here, so the whole check is repeated until it holds. The
  // 120 tokens are 100 in and 20 out, and the model loses its "OpenCode · " prefix.
  await vi.waitFor(async () => {
    expect(must(await ask('metrics:get', id, { period: '24h' }))).toMatchObject({
      kpis: { tokens: { value: 120 }, costUsd: { value: 0.5 }, humanInterventions: { value: 1 } },
      agents: [{ agent: 'opencode', model: 'qwen3' }],
    })
    const seen = await db.selectFrom('stage_activity').selectAll().execute()
    expect(seen).toMatchObject([{ stage_number: 1, active_seconds: 600 }])
  })
  const device: unknown = JSON.parse(readFileSync(join(userData, 'metrics-device.json'), 'utf8'))
  // toEqual allows no further field, so the file holds the random-looking id and nothing about the
  // person or the computer.
  expect(device).toEqual({ deviceId: expect.stringMatching(/^[\w-]{36}$/) })
})

test('a record that can’t be sent costs the work nothing', async () => {
  const { stop, start, signOut } = await testScreens()
  const rejected = vi.fn()
  // The recording calls return nothing that could be caught here. A failure that they let escape
  // would only show as an unhandled rejection of the process.
  process.on('unhandledRejection', rejected)
  onTestFinished(() => void process.off('unhandledRejection', rejected))
  await stop()
  const began = performance.now()
  recordTurn({ runId: 'run_1', purpose: 'spec' }, turn())
  recordIntervention('prj_1', { stageNumber: 1, runId: null, taskId: null, kind: 'retry', note: null })
  addActivity('prj_1', 1, 30, null)
  // Measured while the service is stopped: the three calls must return without waiting for it.
  expect(performance.now() - began).toBeLessThan(5000)
  await flushActivity()
  // From here on there is no session either, which is another way for a record to fail.
  signOut()
  recordTurn({ runId: 'run_1', purpose: 'spec' }, turn())
  await start()
  expect(rejected).not.toHaveBeenCalled()
})

test('a turn is described as the agents and people know it', async () => {
  const asked = await strangeService(() => ({ body: '' }))
  // Each field forces a fallback: no name after the separator gives a null model, 500 characters
  // of error are cut to 300, a zero duration is replaced by the time since the start, and
  // costUnknown outweighs the 0.5 of the base result.
  const failed = { ok: false, model: 'OpenCode · ', error: 'x'.repeat(500), durationMs: 0, costUnknown: true }
  recordTurn({ runId: 'run_1', purpose: 'identity' }, turn(failed, 'codex'))
  // The code "canceled" makes this a canceled turn, not a failed one. The agent named here is
  // kept, while the turn above gets "chatgpt" from its engine.
  recordTurn(
    { runId: 'run_1', purpose: 'task', taskId: 'T1', agent: 'mate_1' },
    turn({ ok: false, error: 'Ended by Ana.', code: 'canceled' }),
  )
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  const records = asked.map(({ body }) => JSON.parse(body))
  // Looked up by purpose, so the test doesn't depend on which request arrives first.
  expect(records.find(({ purpose }) => purpose === 'identity')).toMatchObject({
    agent: 'chatgpt',
    engine: 'codex',
    model: null,
    status: 'failed',
    error: 'x'.repeat(300),
    durationMs: expect.toSatisfy(ms => ms >= 1000),
    costUsd: null,
    cacheReadTokens: null,
  })
  expect(records.find(({ purpose }) => purpose === 'task')).toMatchObject({
    agent: 'mate_1',
    taskId: 'T1',
    status: 'canceled',
  })
})

test('the time that a stage was looked at is added up, each workspace for itself', async () => {
  const asked = await strangeService(() => ({ body: '' }))
  // Adds up to 675: 30 + 45, then 600 for the 900 that is over the limit, and nothing for 0.4.
  for (const seconds of [30, 45, 900, 0.4]) addActivity('prj_1', 2, seconds, 'wks_one')
  addActivity('prj_1', 2, 10, 'wks_two')
  // Stage 51 must not be sent at all: only two requests are expected below, both for stage 2.
  addActivity('prj_1', 51, 10, 'wks_two')
  // With null the surrounding workspace counts, so these 5 seconds join the 10 of wks_two and make
  // 15.
  inWorkspace('wks_two', () => addActivity('prj_1', 2, 5, null))
  await flushActivity()
  const sent = asked.map(({ path, headers, body }) => [
    path,
    headers['x-workspace-id'],
    JSON.parse(body).activeSeconds,
  ])
  expect(sent.sort()).toEqual([
    ['/projects/prj_1/stages/2/activity', 'wks_one', 675],
    ['/projects/prj_1/stages/2/activity', 'wks_two', 15],
  ])
  // Both workspaces get the same device id, as it belongs to the computer.
  const devices = asked.map(({ body }) => JSON.parse(body).deviceId)
  expect(devices[0]).toMatch(/^[\w-]{36}$/)
  expect(devices[1]).toBe(devices[0])
})

test('a service that doesn’t know a kind of record is left alone with it for half an hour', async () => {
  // Only the date is faked. Real timers have to go on, or vi.waitFor and the requests could hang.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const asked = await strangeService(({ path }) => ({
    status: 404,
    body: JSON.stringify({ error: { code: 'not_found', message: `Route ${path} not found` } }),
  }))
  const source = { stageNumber: 5, runId: null, artifactId: 'art_1', artifactVersion: 1 }
  const put = () => putEstimates('prj_1', { source, stages: [{ stageNumber: 1, hours: 3, basis: '' }] })
  // Both calls answer null, but the second one never reaches the service, as the single request
  // below shows.
  expect([await put(), await put()]).toEqual([null, null])
  expect(asked).toHaveLength(1)
  // A turn is another kind of record, so the pause for estimates doesn't hold it back.
  recordTurn({ runId: 'run_1', purpose: 'spec' }, turn())
  await vi.waitFor(() => expect(asked).toHaveLength(2))
  // One minute past the half hour, so the next estimate is tried again.
  vi.setSystemTime(Date.now() + 31 * 60_000)
  await put()
  expect(asked).toHaveLength(3)
})

test('an approval doesn’t wait for a service that says nothing', async () => {
  await strangeService(() => ({ body: '' }))
  // A request that never settles: only a time limit within putEstimates can end the wait.
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  const source = { stageNumber: 5, runId: null, artifactId: null, artifactVersion: null }
  // Not awaited yet, because the time limit runs on the fake clock, which moves only with the next
  // line.
  const sent = putEstimates('prj_1', { source, stages: [{ stageNumber: 1, hours: 3, basis: null }] })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await sent).toBeNull()
})

test('the console tells how a turn goes, also while nothing is heard of it', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const lines: string[] = []
  const log = turnLog({
    purpose: 'spec',
    runId: 'run_1',
    agent: 'Claude',
    timeoutMs: 600_000,
    out: line => lines.push(line),
  })
  // 59.6 s are shown rounded, as +1m00s.
  vi.advanceTimersByTime(59_600)
  log.block({ kind: 'tool', summary: 'Read\n  SPEC.md' })
  // Cut to 220 characters, the ellipsis included: "So " and 216 of the x make 219.
  log.block({ kind: 'text', text: `So ${'x'.repeat(300)}` })
  // Blank text is neither printed nor counted, so the totals stay at one reply.
  log.block({ kind: 'text', text: ' \n' })
  // Brings the clock to 540 s, the 9m00s of the last line. On the way it passes the first quiet
  // minute and the 8m00s mark, where the timeout warning must come just once.
  vi.advanceTimersByTime(480_400)
  const end = { ok: false, error: null, costUsd: 1.234, model: 'Claude Code · opus', aborted: false }
  log.end(end)
  log.end(end)
  // The timers must have stopped with the end: another line about waiting would take the last
  // place from the "done" line.
  vi.advanceTimersByTime(600_000)
  const head = '[plovin] agent spec run_1 · '
  expect(lines.every(line => line.startsWith(head))).toBe(true)
  const said = lines.map(line => line.slice(head.length))
  expect(said.slice(0, 4)).toEqual([
    'Claude · started (times out at 10m00s)',
    '+1m00s · #1 Read SPEC.md',
    `+1m00s · says: So ${'x'.repeat(216)}…`,
    '+2m00s · waiting on the model, quiet for 1m00s (1 tool call, 1 reply)',
  ])
  expect(said.filter(line => line.includes('near the timeout'))).toEqual([
    '+8m00s · near the timeout: 2m00s left (1 tool call, 1 reply)',
  ])
  expect(said.at(-1)).toBe(
    'done in 9m00s · failed: it stopped · 1 tool call, 1 reply · $1.23 · Claude Code · opus',
  )
})
