// A deployment whose service is away for a while: it neither fails nor goes on unasked.

import { expect, onTestFinished, test, vi } from 'vitest'
import { deleteProject, getIdToken, inDrive, inWorkspace } from '../../../session'
import { must } from '../../../session/for-tests'
import { setIdTokenSource } from '../../../session/id-token'
import { testStages } from '../../for-tests'
import { takeRun } from '../../release/drive/take-run'
import { store } from '../../release/store'
import { workNow } from '../record'
import { endEarly, isOvertaken, mustBeOurs, whileLeftAlone } from './ours'

test('before it changes anything, a release waits for the service that tells whose it is', async () => {
  const t = await testStages({ upTo: 'deploy_production' })
  const record = must(await store.recordOf(t.id))
  const activities: string[] = []
  const endings: ((waitsFor: null) => Promise<unknown>)[] = []
  const job = {
    signal: new AbortController().signal,
    say: (activity: string) => void activities.push(activity),
    atEnd: (ending: (waitsFor: null) => Promise<unknown>) => void endings.push(ending),
    lose: () => {},
  }
  await inDrive(null, async () => {
    const run = await takeRun(record, job, 'deploy')
    const context = { environment: 'production', deployment: { id: 'dep_1' } }

    await t.stop()
    let isOurs = false
    // Not awaited yet, since it can't settle before the service is started again below. The flag
    // makes it visible whether it has resolved.
    const question = mustBeOurs({ record, run, context } as never).then(() => {
      isOurs = true
    })
    // Once this activity is shown, the question has met the stopped service. So isOurs being false
    // afterwards means that it waits, not that it hasn't begun.
    await expect.poll(() => activities).toContain('Waiting for the pipeline service…')
    expect(isOurs).toBe(false)

    await t.start()
    await question

    // A deleted project is nobody's, so there is nothing more to wait for.
    must(await deleteProject(t.id))
    await expect(mustBeOurs({ record, run, context } as never)).rejects.toThrow('project')
    // The job only collects the endings, so the test has to run them itself.
    for (const end of endings) await end(null)
  })
})

const MINUTE_MS = 60_000

// Somebody whom the service no longer answers is told by the time that has passed: not overtaken
// right after the run was taken, overtaken a minute later. Both modes have to behave alike.
test('who was taken out or signed out puts back only what nobody can have gone on with since', async () => {
  const t = await testStages({ upTo: 'deploy_production' })
  const record = must(await store.recordOf(t.id))
  const context = { environment: 'production', deployment: { id: 'dep_1' } }
  const endings: ((waitsFor: null) => Promise<unknown>)[] = []
  const job = {
    signal: new AbortController().signal,
    say() {},
    lose() {},
    atEnd: (ending: (waitsFor: null) => Promise<unknown>) => void endings.push(ending),
  }

  // Kept before Date.now is replaced, or the mock would call itself without end.
  const { now } = Date
  onTestFinished(() => void vi.restoreAllMocks())
  /** From now on it is later by so much, as after the computer has slept. */
  const passTime = (ms: number) => vi.spyOn(Date, 'now').mockImplementation(() => now() + ms)
  for (const mode of ['deploy', 'rollback'] as const) {
    const run = await inDrive(null, () => takeRun(record, job, mode))
    const journey = { record, run, context } as never
    /** Asked in the name of a workspace that no longer has this member. */
    const isOvertakenAfterLeaving = () => inWorkspace('wks_left', () => isOvertaken(journey))
    expect(await isOvertakenAfterLeaving()).toBe(false)

    passTime(MINUTE_MS)
    expect(await isOvertakenAfterLeaving()).toBe(true)

    // The computer's network comes back a moment later.
    const { fetch } = globalThis
    // Only the first request fails, and later ones get through. For the member who has left the
    // answer must still be true, although it begins with a network error.
    vi.spyOn(globalThis, 'fetch')
      .mockRejectedValueOnce(new TypeError('fetch failed'))
      .mockImplementation(fetch)
    expect(await isOvertakenAfterLeaving()).toBe(true)
    // The clock is still a minute ahead, but in the member's own workspace the service can confirm
    // the run. Time alone doesn't make it overtaken.
    expect(await isOvertaken(journey)).toBe(false)

    const token = await getIdToken()
    // No token is to be had, as after signing out. The old one is put back after the check, so
    // that the next round is signed in again.
    setIdTokenSource(async () => null)
    expect(await isOvertaken(journey)).toBe(true)
    setIdTokenSource(async () => token)
    // The next round has to take its run by the real clock and with the real fetch.
    vi.restoreAllMocks()
  }
  for (const end of endings) await end(null)
})

test('a service that never answers keeps no address from being put back', async () => {
  const t = await testStages({ upTo: 'deploy_production' })
  const record = must(await store.recordOf(t.id))
  const stop = new AbortController()
  const job = { signal: stop.signal, say() {}, lose() {}, atEnd() {} }
  // The way back writes into the run of an earlier release.
  await inDrive(null, () => takeRun(record, job, 'deploy'))
  const run = await inDrive(null, () => takeRun(record, job, 'rollback'))
  run.begins('dep_1')
  const journey = {
    record,
    run,
    context: { environment: 'production', deployment: { id: 'dep_1' } },
  } as never
  onTestFinished(() => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  })

  // From here on requests neither answer nor fail, so only a time limit or the job's signal can
  // end a wait.
  vi.spyOn(globalThis, 'fetch').mockReturnValue(new Promise(() => {}))
  vi.useFakeTimers({ toFake: ['setTimeout'] })

  const answers: unknown[] = []
  // isTaken is optional. If this run had none, nothing would be pushed for it, and the comparison
  // with two answers would fail.
  for (const question of [isOvertaken(journey), run.isTaken?.()]) {
    void question?.then(answer => answers.push(answer))
  }
  // 30 seconds pass at once. By then both questions must have given up, and silence has to count
  // as false, or the address could not be put back.
  await vi.advanceTimersByTimeAsync(MINUTE_MS / 2)
  expect(answers).toEqual([false, false])

  // Before a step that changes something, silence is no consent: the question stays open until the
  // signal is aborted, and then rejects with the abort's own reason, here a plain string.
  const nextStep = mustBeOurs(journey)
  stop.abort('Stopped.')
  await expect(nextStep).rejects.toBe('Stopped.')
})

test('whoever quits between two tries to put something back doesn’t wait for the next', async () => {
  const t = await testStages({ upTo: 'deploy_production' })
  const record = must(await store.recordOf(t.id))
  const job = { signal: new AbortController().signal, say() {}, lose() {}, atEnd() {} }
  await inDrive(null, () => takeRun(record, job, 'deploy'))
  const run = await inDrive(null, () => takeRun(record, job, 'rollback'))
  const journey = {
    record,
    run,
    context: { environment: 'production', deployment: { id: 'dep_1' } },
  } as never

  const { fetch } = globalThis
  onTestFinished(() => {
    vi.restoreAllMocks()
    record.working = null
  })
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    // Requests still reach the service. Only the answer for "/me" is built anew, with canDeploy
    // set to false and its other data kept.
    const answer = await fetch(...request)
    // The service says that this person may not deploy any more.
    if (!/\/me\b/.test(String(request[0]))) return answer
    const { data } = (await answer.json()) as { data: object }
    return Response.json({ data: { ...data, permissions: { canDeploy: false } } })
  })

  record.working = { ...workNow(''), step: null, kind: 'undo', windDownMs: 120_000 }
  /** How long the application would wait for this work when it quits, at each try. The second one succeeds. */
  const windDowns: unknown[] = []
  // push returns the new length. The first try gives 1 > 1, which is false, so another try
  // follows; the second gives 2 > 1 and ends the work.
  const undoing = whileLeftAlone(journey, async () => windDowns.push(record.working?.windDownMs) > 1)
  // Between the tries the time drops to 0, so that quitting needn't wait. It must be back at
  // 120_000 when the second try begins, as the list below shows.
  await expect.poll(() => record.working?.windDownMs).toBe(0)
  await undoing
  expect(windDowns).toEqual([120_000, 120_000])
})

test('a step that fails once somebody has gone on with the deployment elsewhere ends nothing of theirs', async () => {
  const failed = vi.fn()
  // All four endings share one mock, so a single count of 0 proves that none of them was called.
  const ends = { quit: failed, leftAlone: failed, replaced: failed, failed }
  const lose = vi.fn()
  const run = { signal: new AbortController().signal, isBorrowed: true, isTaken: async () => true, lose }
  const error = new Error('The connection is dead.')

  await expect(endEarly(store, { record: {}, run, journey: {}, error } as never, ends)).rejects.toBe(error)
  expect([lose, failed].map(({ mock }) => mock.calls.length)).toEqual([1, 0])
})
