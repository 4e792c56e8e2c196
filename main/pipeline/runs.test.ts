/*
 * Runs the functions of `runs.ts` against the session's test service, mostly through `driveRun`.
 * Each service test makes its own project with a queued run, changes that run behind the caller's
 * back, and then checks which run is claimed, started or refused. The last test needs no service:
 * it gives plain records to the small questions about stages and runs.
 */
import { expect, test } from 'vitest'
import { device } from '../core/device'
import { newFailure } from '../core/result'
import { claimDrive, getRun, patchRun, startRun } from '../session'
import { must } from '../session/for-tests'
import type { Artifact, Run, Stage } from '../session/records'
import { shop, testScreens } from './for-tests'
import { registerPipelineHandlers } from './handlers'
import { closedRun, driveRun, firstPendingBefore, ownVersions, queuedToClaim } from './runs'

async function queuedRun() {
  const { ask } = await testScreens(registerPipelineHandlers)
  const { id } = await shop(ask)
  const start = (device?: string) => startRun(id, 1, { trigger: 'user', device })
  return { ask, id, start, run: must(await start()) }
}

test('a run that was closed meanwhile is replaced, and one that runs is taken as it is', async () => {
  const { ask, start, run } = await queuedRun()
  must(await ask('pipeline:cancel-run', run.id))
  // `run` still says "queued" here, so the cancellation only shows when the claim is refused and
  // the run is read again. That's why `closed` has the status "canceled".
  const claim = must(await driveRun(run, start))
  expect(claim).toMatchObject({
    started: true,
    run: { status: 'running', number: 2 },
    closed: { id: run.id, status: 'canceled' },
  })
  // Fails the test if `driveRun` starts a run although the proposed one can be claimed.
  const never = () => Promise.reject(new Error('Nothing to start.'))
  expect(must(await driveRun(claim.run, never))).toMatchObject({
    run: { id: claim.run.id },
    started: false,
    closed: null,
  })
  expect(must(await driveRun(null, start))).toMatchObject({ started: true, closed: null })
})

test('a claim that fails starts nothing twice', async () => {
  const { run } = await queuedRun()
  must(await patchRun(run.id, { status: 'running' }))
  let starts = 0
  // Hands out the old record, which still says "queued" while the service has the run as running.
  // So `setRunning` patches it once more, gets the conflict, and must pass it on without another
  // start.
  const startTaken = async () => {
    starts++
    return { ok: true as const, data: run }
  }
  expect(await driveRun(null, startTaken)).toMatchObject({ error: { code: 'conflict' } })
  expect(starts).toBe(1)
})

test('a run is driven by one computer, also a new one, until another takes it over', async () => {
  const { ask, id, run } = await queuedRun()
  const start = (device: string) => startRun(id, 1, { trigger: 'user', device })
  const mine = must(await driveRun(run, start))
  expect(mine).toMatchObject({ started: false, run: { status: 'running', drive: { number: 1 } } })
  must(await claimDrive(run.id, { device: 'laptop', takeOver: true }))
  const theirs = { error: { code: 'conflict', data: { drive: { number: 2, device: 'laptop' } } } }
  expect(await driveRun(run, start)).toMatchObject(theirs)
  // Without a proposed run, the conflict comes from `start` itself, as the laptop still holds the
  // open run.
  expect(await driveRun(null, start)).toMatchObject(theirs)
  expect(must(await driveRun(run, start, { takeOver: true })).run.drive?.number).toBe(3)

  must(await ask('pipeline:cancel-run', run.id))
  const fresh = must(await driveRun(run, start))
  expect(fresh).toMatchObject({ started: true, closed: { id: run.id }, run: { drive: { number: 1 } } })
  expect(must(await startRun(id, 1, { trigger: 'user', device: device() })).number).toBe(3)
})

test('a run is closed with the cause of its failure', async () => {
  const { start, run } = await queuedRun()
  must(await patchRun(run.id, { status: 'running' }))
  must(await patchRun(run.id, { status: 'needs_review' }))
  const long = 'x'.repeat(690)
  const way = { open: 'integrations', toolId: 'claude_code' } as const
  const open = must(await getRun(run.id))
  // The start in 2020 replaces the run's own, so the duration surely exceeds 1e9 ms, about 11.6
  // days.
  const failed = closedRun(open, newFailure('exit', long, way), '2020-01-01T00:00:00.000Z')
  expect(must(await patchRun(open.id, failed))).toMatchObject({
    status: 'failed',
    error: { code: 'exit', message: long.slice(0, 500), way },
    durationMs: expect.toSatisfy(ms => ms > 1e9),
  })
  const other = must(await start())
  // This run never ran, so it has no start to count from. The duration becomes NaN and is left out
  // of the patch.
  const stopped = closedRun(other, newFailure('canceled', 'Stopped.'))
  expect(must(await patchRun(other.id, stopped))).toMatchObject({
    status: 'canceled',
    durationMs: null,
  })
})

const stage = (number: number, status: Stage['status']) => ({ number, status })
const run = (id: string, status: Run['status'] = 'queued') => ({ id, status }) as Run

test('what drivers ask of stages and runs', () => {
  // Out of order on purpose: 2 and 3 are both pending before 4, and the lowest number wins, not
  // the first in the list.
  const stages = [stage(4, 'running'), stage(3, 'failed'), stage(2, 'needs_review'), stage(1, 'done')]
  expect(firstPendingBefore(stages, 4)).toBe(stages[2])
  expect(firstPendingBefore(stages, 2)).toBeNull()

  const artifact = (id: string, stageNumber: number, currentVersion: number) =>
    ({ id, stageNumber, currentVersion }) as Artifact
  // "b" comes twice, and its first version, 3, counts rather than 9.
  const artifacts = [artifact('b', 2, 3), null, artifact('a', 2, 1), artifact('b', 2, 9), artifact('c', 1, 1)]
  expect(ownVersions(2, artifacts)).toEqual([
    { artifactId: 'b', version: 3 },
    { artifactId: 'a', version: 1 },
  ])

  // With a plan, the known run "2" has been begun already. Without one, the same run can still be
  // claimed.
  expect(queuedToClaim(run('2'), run('2'), true)).toBeNull()
  expect(queuedToClaim(run('2'), run('1'), true)?.id).toBe('2')
  expect(queuedToClaim(run('2'), run('2'), false)?.id).toBe('2')
  expect(queuedToClaim(run('2', 'running'), run('1'), false)).toBeNull()
})
