// The store of a stage's records: when they are loaded, and what happens to their work.

import { expect, onTestFinished, test, vi } from 'vitest'
import { ok, type Result } from '../../core/result'
import { call, inWorkspace, onRemoved, pauseProject, readMe, resumeProject, startRun } from '../../session'
import type { WorkspaceMember } from '../../session/account-records'
import { must } from '../../session/for-tests'
import type { StageKind } from '../../session/records'
import { testStages } from '../for-tests'
import { line } from './log'
import type { StageRecord } from './record'
import { CANCELED_BY_USER, closeFailedRun, completeRun } from './runs'
import { stageStore } from './store'
import { type Job, start } from './work'

/** A stage whose record takes as long to load as the test wants. */
async function testStore(refresh = async () => {}, kind: StageKind = 'visual_identity') {
  const t = await testStages()
  // Each load leaves its resolver here and stays pending until a test calls it. Nothing is taken
  // out again, so `untilLoading` counts all loads since the store was made: the first reload is
  // number 2.
  const loads: ((result: Result<null>) => void)[] = []
  const store = stageStore<StageKind, StageRecord>({
    kind,
    name: 'Validation',
    busy: 'The checks are still running.',
    blank: () => ({}),
    takeArtifacts: () => {},
    fold: () => {},
    load: () => new Promise(resolve => loads.push(resolve)),
    refresh,
    // The stage adds nothing of its own to the view, so the `working` and `stage` that the tests
    // find in it come from the part common to all stages.
    view: () => ({}) as never,
  })
  /** Waits until so many loads have begun. */
  const untilLoading = (count: number) => expect.poll(() => loads.length).toBe(count)
  /** Ends the newest load. */
  const finishLoading = () => loads.at(-1)?.(ok(null))
  return { ...t, store, untilLoading, finishLoading }
}

const work = { since: '', activity: 'Working' }

test('callers share one load, and work that begins meanwhile is never lost', async () => {
  const { id, store, untilLoading, finishLoading } = await testStore()
  // Both calls are made before the load can end. If the second began a load of its own, one of the
  // two would stay pending, because `finishLoading` ends only the newest, and `Promise.all` would
  // never settle.
  const both = [store.recordOf(id), store.recordOf(id)]
  await untilLoading(1)
  finishLoading()
  const [record, other] = (await Promise.all(both)).map(must)
  expect(other).toBe(record)

  const reload = store.recordOf(id, { reload: true })
  await untilLoading(2)
  let finish = () => {}
  const finished = new Promise<void>(resolve => {
    finish = resolve
  })
  const task = { run: () => finished, failed: async () => {} }

  // The work begins between the start of the reload and its end. The reload must then fill the
  // same object: a new record in its place would know nothing of this work.
  expect(must(start(store, record!, work, task))).toMatchObject({ stage: { number: 3 }, working: work })
  finishLoading()
  expect(must(await reload)).toBe(record)
  expect(store.driver.running()).toMatchObject([{ projectId: id, stage: 3, activity: 'Working' }])

  // The record is forgotten when its work is over.
  store.driver.forget(id)
  expect(store.driver.peek(id)).toMatchObject({ working: work })
  finish()
  await expect.poll(() => store.driver.peek(id)).toBe(null)
})

test('work that is done keeps nobody from quitting while its outcome is read again', async () => {
  let isReading = false
  let finishReading = () => {}
  // Stands for reading the outcome again after work. It holds until `finishReading` is called, and
  // each call puts a new resolver there, so every round has to finish its own.
  const { id, store, untilLoading, finishLoading } = await testStore(() => {
    isReading = true
    return new Promise(resolve => {
      finishReading = resolve
    })
  })
  const recordLoad = store.recordOf(id)
  await untilLoading(1)
  finishLoading()
  const record = must(await recordLoad)
  const job = { run: async () => {}, failed: async () => {} }

  // Main work, and work beside it.
  for (const sideWork of [undefined, 'chat']) {
    // Still true from the round before, which would let the poll below pass before this round's
    // work has ended.
    isReading = false
    must(start(store, record, work, job, sideWork))
    // Checked without an await after `start`, since `run` resolves at once and the work would soon
    // no longer count as running.
    expect(store.driver.running()).toHaveLength(1)
    await expect.poll(() => isReading).toBe(true)
    // Two things are told apart here: the driver lists no running work any more, while the record
    // still carries its mark until the refresh is over.
    expect([store.driver.running(), record.working !== null || record.sideWork.size > 0]).toEqual([[], true])
    finishReading()
    await expect.poll(() => record.working !== null || record.sideWork.size > 0).toBe(false)
  }
})

test('a record is loaded again when the project has changed, and goes on without the service', async () => {
  const { id, store, untilLoading, finishLoading, stop } = await testStore()
  const first = store.recordOf(id)
  await untilLoading(1)
  finishLoading()

  const record = must(await first)
  // Nobody ends a load here, so an answer shows that none was waited for: an unchanged project is
  // served from the record that is there.
  expect(must(await store.recordOf(id))).toBe(record)
  must(await pauseProject(id))
  const second = store.recordOf(id)
  await untilLoading(2)
  finishLoading()

  expect(must(await second)).toBe(record)
  expect(record.project.paused).toBe(true)

  // While work goes on beside, the record stays the same one, and still shows what others have changed.
  const task = { run: () => new Promise<void>(() => {}), failed: async () => {} }
  must(start(store, record, work, task, 'chat'))
  must(await resumeProject(id))
  // Again no load is ended, so the project's new state has to reach the record without the stage's
  // `load`.
  expect(must(await store.recordOf(id, { reload: true }))).toBe(record)
  expect(record.project.paused).toBe(false)

  // The side work's promise never settles, so its entry is removed by hand. Otherwise the record
  // would still count as busy in the reload below.
  record.sideWork.clear()
  await stop()
  // The two calls overlap on purpose: the one that insists on a reload gets the failure, the other
  // the record as it was last read.
  const [reloaded, current] = await Promise.all([store.recordOf(id, { reload: true }), store.recordOf(id)])
  expect([reloaded.ok, must(current)]).toEqual([false, record])
  expect(store.driver.peek(id)).not.toBe(null)
})

test('all work for a workspace ends when its user is taken out of it, also what has no run', async () => {
  const t = await testStore()
  const { email } = await t.colleague()
  const members = must(await call<WorkspaceMember[]>('GET', '/workspace/members'))
  await t.signIn(email)
  const workspaceId = must(await readMe()).workspace?.id ?? ''

  const recordLoad = inWorkspace(workspaceId, () => t.store.recordOf(t.id))
  await t.untilLoading(1)
  t.finishLoading()
  const record = must(await recordLoad)
  // `onRemoved` registers `leave` and hands back the function that undoes it, which runs when the
  // test is over.
  onTestFinished(onRemoved(t.store.driver.leave))

  const task = {
    // Settles only by rejecting on abort, so the work can't end here unless its signal is aborted.
    run: ({ signal }: Job) => new Promise<void>((_, reject) => signal.addEventListener('abort', reject)),
    failed: async () => {},
  }
  must(start(t.store, record, work, task))
  must(start(t.store, record, work, task, 'chat'))
  const ask = (workspace: string) => inWorkspace(workspace, () => call('GET', '/projects'))

  // A request for some other workspace must not touch this work, so both entries are still there
  // afterwards.
  await ask('another')
  expect(t.store.driver.running()).toHaveLength(2)

  const { id } = members.find(member => member.email === email)!
  // Changed directly in the database, so the application learns of it only when the next request
  // is refused.
  await t.db.updateTable('members').set({ joined_at: null }).where('id', '=', id).execute()
  expect(await ask(workspaceId)).toMatchObject({ error: { data: { reason: 'not_a_member' } } })
  await expect.poll(() => t.store.driver.running()).toEqual([])
  expect(t.store.driver.peek(t.id)).toBeNull()
})

test('nobody waits for ever for the log to reach a service that is away', async () => {
  const { id, store, untilLoading, finishLoading, stop } = await testStore()
  const recordLoad = store.recordOf(id)
  await untilLoading(1)
  finishLoading()
  const record = must(await recordLoad)
  const run = must(await startRun(id, 1, { trigger: 'user' }))
  // The run has to be started before this, as that needs the service. The line logged afterwards
  // can't be delivered any more.
  await stop()
  store.log(record, run, [line.user('Approve it.')])

  await expect(completeRun(store, record, run, { costUsd: 0, outputs: [] })).rejects.toThrow(
    'Couldn’t mark run #1 for review: Couldn’t reach the Pipeline API',
  )
})

test('work stops within seconds, though the network swallows every request', async () => {
  const { id, store, untilLoading, finishLoading } = await testStore()
  const recordLoad = store.recordOf(id)
  await untilLoading(1)
  finishLoading()
  const record = must(await recordLoad)
  const run = must(await startRun(id, 1, { trigger: 'user' }))
  const task = {
    run: ({ signal }: Job) => new Promise<void>((_, reject) => signal.addEventListener('abort', reject)),
    // Closing the run needs the service too, so cancelling has to get past this step even when no
    // request is answered.
    failed: () => closeFailedRun(store, record, run, CANCELED_BY_USER),
  }
  must(start(store, record, work, task))
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  // Replaced only now, because loading the record and starting the run need real answers. This
  // promise never settles and ignores abort signals, so only a time limit can end the wait.
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  onTestFinished(() => void vi.useRealTimers().unstubAllGlobals())
  store.cancel(id)

  // Lets ten seconds of faked `setTimeout` pass at once, and runs the promise callbacks in
  // between.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(record.working).toBeNull()
})

test.each<[StageKind, string[]]>([
  ['visual_identity', ['Change wip.txt']],
  ['deploy_production', []],
])(
  'what somebody has committed themselves is named where an approval merges it: %s',
  async (kind, subjects) => {
    const { id, seed, store, untilLoading, finishLoading } = await testStore(undefined, kind)
    const recordLoad = store.recordOf(id)
    await untilLoading(1)
    finishLoading()
    const record = must(await recordLoad)
    seed.git('switch', '--quiet', '--create', 'plovin/stage-03-visual-identity')
    seed.commit('wip.txt', '')
    // No turn has run that would have set the checkout, so the seed repository, now on the stage's
    // branch, is put in its place.
    record.checkout = { path: seed.path, display: seed.path }

    await store.seeOwnCommits(record)
    expect(record.ownCommits.map(({ subject }) => subject)).toEqual(subjects)
  },
)
