/*
 * Plays through a claim for mending against test services, twice on the same run. First the
 * service is stopped while the run's log line and its failed status go into the outbox, so
 * `mendRun` has to deliver them before it claims. Then the claim's answer is held back until the
 * mending is over. Both times the collected ending must leave the run without a drive.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { device } from '../../core/device'
import {
  createProject,
  driveMark,
  getAllRunLogs,
  getProject,
  getRun,
  inDrive,
  outboxOf,
  startRun,
} from '../../session'
import { must, testServices } from '../../session/for-tests'
import { holdWorkspace } from '../../session/workspace/active'
import { mendRun } from './mending'
import type { StageRecord } from './record'

test('how a run has ended arrives before an agent mends it, though the service was away just then', async () => {
  const { stop, start } = await testServices()
  holdWorkspace(null, 'usr_ines')
  const source = {
    mode: 'create',
    repositoryName: 'acme/shop',
    repositoryUrl: 'https://example.com/shop',
  } as const
  const { id } = must(await createProject({ name: 'Shop', premise: 'Sell', source }))
  const run = must(await startRun(id, 1, { trigger: 'user', device: device() }))

  // The same project and stage as in `record` below, so this is the outbox that `mendRun` flushes.
  const box = outboxOf(id, 1)
  await stop()
  // Both entries carry the mark of the run's first drive, not that of the later claim.
  inDrive(driveMark(run), () => {
    box.log(run.id, [{ stream: 'system', text: 'Why it failed', ts: '' }])
    box.post({ method: 'PATCH', path: `/runs/${run.id}`, body: { status: 'failed' } })
  })
  await box.flush()
  await start()

  const project = must(await getProject(id))
  const record = {
    project,
    stage: project.stages[0],
    runs: [run],
    sideWork: new Map(),
    working: null,
    held: false,
  }
  /** What the application does once each mending is over. */
  const endings: (() => Promise<unknown>)[] = []
  const mend = () =>
    mendRun(record as unknown as StageRecord, {
      signal: new AbortController().signal,
      say() {},
      lose() {},
      atEnd: ending => endings.push(() => ending(null)),
    })

  await mend()
  await endings[0]!()
  await box.flush()
  expect(must(await getRun(run.id))).toMatchObject({ status: 'failed', drive: null })
  // The whole list is compared, so a line delivered twice would fail as well.
  expect(must(await getAllRunLogs(run.id)).map(({ text }) => text)).toEqual(['Why it failed'])

  // A mending may be over before the service has answered whose the run is.
  const { fetch } = globalThis
  let answer = () => {}
  const answered = new Promise<void>(resolve => {
    answer = resolve
  })
  // Only the next request is held. The service handles it at once, so the claim stands there
  // before `mendRun` learns of it.
  vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
    const response = await fetch(...request)
    await answered
    return response
  })
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers().restoreAllMocks())

  const mending = mend()
  // Lets the time limit in `mendRun` run out, since the claim can't settle yet.
  await vi.advanceTimersByTimeAsync(5000)
  await mending
  // Not awaited before `answer()`: the ending itself waits for the claim, and would hang.
  const ended = endings[1]!()
  answer()
  await ended
  expect(must(await getRun(run.id)).drive).toBeNull()
})
