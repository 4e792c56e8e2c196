/*
 * Runs scheduled releases end to end against a hosted project, from confirmation to what is live.
 * Time is simulated by handing `lookAtSchedules` a later `now`, while `schedule` still reads the
 * real clock. A look therefore finds a release early, due or more than two minutes late, and the
 * tests check what was released, which notices were shown and what is left in the schedule files.
 */
import { expect, test } from 'vitest'
import { call } from '../../../session'
import { must } from '../../../session/for-tests'
import { resolve } from '../../../session/workspace/access'
import { hostedShop } from '../routes/hosted/for-tests'
import { store } from '../store'
import { lookAtSchedules } from './clock'
import { allSchedules } from './file'
import { cancelSchedule, runScheduled, schedule } from './operations'

const MINUTE = 60_000
async function shop() {
  const t = await hostedShop('github_actions')
  const scheduleIn = async (ms: number) => {
    // The mark is read anew for each call, so a version that has passed since the last one counts
    // as seen and confirmed.
    const { approves } = await t.view()
    const at = new Date(Date.now() + ms).toISOString()
    return schedule(t.id, at, 'DEPLOY', null, approves?.mark)
  }
  return { ...t, scheduleIn }
}

test('a release waits for its time and goes out by itself, whether anybody looks at the stage or not', async () => {
  const t = await shop()
  const { approves } = await t.view()
  const at = (ms: number) => new Date(Date.now() + ms).toISOString()
  for (const [when, word, mark, message] of [
    [at(-1), 'deploy', approves?.mark, 'Type DEPLOY to confirm a production release.'],
    ['soon', 'DEPLOY', approves?.mark, 'Pick a date and time.'],
    [at(10_000), 'DEPLOY', approves?.mark, 'Pick a time in the future.'],
    [at(31 * 24 * 60 * MINUTE), 'DEPLOY', approves?.mark, 'Schedule it within the next 30 days.'],
    [
      at(MINUTE),
      'DEPLOY',
      'another',
      `${t.version} has passed the test environment by now. Look at it, then release it.`,
    ],
  ] as const) {
    // The first row also has a time in the past, yet the complaint is about the word, because
    // `schedule` checks that before the time.
    expect(await schedule(t.id, when, word, null, mark)).toMatchObject({ error: { message } })
  }
  expect(await cancelSchedule(t.id)).toMatchObject({ error: { message: 'Nothing is scheduled.' } })

  const first = must(await t.scheduleIn(MINUTE))
  expect(first).toMatchObject({ phase: 'scheduled', schedule: { version: t.version, overdue: false } })
  const second = must(await t.scheduleIn(5 * MINUTE))
  expect(second.schedule?.id).not.toBe(first.schedule?.id)
  // The application is started anew, and its user opens something else.
  store.driver.forget(t.id)
  // Two minutes ahead is past the first time (1) but before the second (5), so a release here
  // would mean that the replaced schedule survived.
  await lookAtSchedules(Date.now() + 2 * MINUTE)
  expect(await t.released()).toEqual([])
  // The release is now one minute late, within the two that `isMissed` allows. The steps since
  // scheduling use up the rest of that margin.
  await lookAtSchedules(Date.now() + 6 * MINUTE)
  const live = await t.rest()
  expect(live.error).toBeNull()
  expect(live).toMatchObject({ phase: 'live', schedule: null })
  expect(await t.released()).toEqual([`${t.version} succeeded`])
  expect(await allSchedules()).toEqual([])
})

test('what was missed waits for its user, and nothing starts late', async () => {
  const t = await shop()
  must(await t.scheduleIn(5 * MINUTE))
  // The computer slept through it.
  for (const late of [3, 4]) await lookAtSchedules(Date.now() + (5 + late) * MINUTE)
  // The looks come three and four minutes late, so both find it missed. `toldMissed` keeps the
  // second from notifying again.
  expect(t.shell.notices.shown.map(({ title }) => title)).toEqual([`${t.version} wasn’t released`])
  expect(await t.released()).toEqual([])

  const { email } = await t.colleague()
  await t.signIn(email)
  must(await resolve())
  expect((await runScheduled(t.id)).ok).toBe(false)
  // One minute late wouldn't count as missed, but the look skips it: `by` isn't the active user,
  // and its id is in `toldMissed`.
  await lookAtSchedules(Date.now() + 6 * MINUTE)
  await t.signIn('ines@example.com')
  must(await resolve())
  expect(await t.released()).toEqual([])
  // `runScheduled` doesn't look at the time, so its user can still begin a missed release.
  must(await runScheduled(t.id))
  expect(await t.rest()).toMatchObject({ phase: 'live', schedule: null })
})

test('nothing waits for a project that was deleted', async () => {
  const t = await shop()
  must(await t.scheduleIn(MINUTE))
  must(await call('DELETE', `/projects/${t.id}`))
  store.driver.forget(t.id)
  // Four minutes late leads to `tellMissed`, which removes a schedule file whose project is
  // answered with `not_found`.
  await lookAtSchedules(Date.now() + 5 * MINUTE)
  expect(await allSchedules()).toEqual([])
})

test('only the version that was confirmed goes out, and a reason not to release is told', async () => {
  const t = await shop()
  must(await t.scheduleIn(MINUTE))
  const next = await t.tested('2')
  // A refusal here leaves the schedule in place, which the look below needs: `beginAtItsTime` is
  // what drops it and records the error.
  expect(await runScheduled(t.id)).toMatchObject({
    error: {
      code: 'conflict',
      message: expect.stringContaining(`${t.version} was scheduled, and ${next} has`),
    },
  })
  await lookAtSchedules(Date.now() + 2 * MINUTE)
  expect(await t.view()).toMatchObject({
    schedule: null,
    error: expect.stringMatching(
      /^The deployment scheduled for 20\d\d-\d\d-\d\d \d\d:\d\d UTC didn’t start: .* was scheduled, and/,
    ),
  })
  expect(t.shell.notices.shown).toHaveLength(1)

  must(await t.scheduleIn(MINUTE))
  // Without the services nobody can tell: it is tried again.
  await t.stop()
  await lookAtSchedules(Date.now() + 2 * MINUTE)
  await t.start()
  expect(await allSchedules()).toHaveLength(1)
  must(await call('DELETE', '/integrations/github_actions'))
  await lookAtSchedules(Date.now() + 2 * MINUTE)
  expect((await t.view()).error).toContain('GitHub Actions isn’t connected')
  expect(await t.released()).toEqual([])
})
