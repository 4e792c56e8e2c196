/*
 * Two servers of one installation guess, keep and take values at the same time, while the test
 * sets the clock by hand instead of waiting. One test counts the attempts that get through, the
 * other follows two values until they expire.
 */
import { expect, test } from 'vitest'
import { clearMisses, startAttempt } from '../accounts/attempts'
import { testHouse } from '../for-tests'
import { keepBriefly, keptIn, takeKept } from './passing'

const MINUTE = 60_000

test('all servers slow down the same guesses', async () => {
  const { house, otherServer, clock } = await testHouse()
  const other = await otherServer()
  // Guesses alternate between the servers, so five of twenty is the limit for both together, not
  // for each.
  const guess = (times: number) =>
    Promise.all(Array.from({ length: times }, (_, at) => startAttempt(at % 2 ? house : other, 'ines')))
  expect((await guess(20)).filter(Boolean)).toHaveLength(5)
  const slow = { ...other, now: () => new Date(clock.now.getTime() - 1000) }
  for (const server of [house, slow]) expect(await startAttempt(server, 'omar')).toBe(true)
  clock.now = new Date(clock.now.getTime() + MINUTE)
  expect((await guess(4)).filter(Boolean)).toHaveLength(1)
  await clearMisses(other, 'ines')
  expect((await guess(8)).filter(Boolean)).toHaveLength(5)
  // The server's clock was wrong, and is set right.
  clock.now = new Date('2029-01-07T09:00:00.000Z')
  expect(await startAttempt(house, 'ines')).toBe(true)
})

test('what is over soon is found by every server, taken once, and gone in time', async () => {
  const { house, otherServer, clock } = await testHouse()
  const other = await otherServer()
  await keepBriefly(house, 'place', 'one', { n: 1 }, MINUTE)
  await keepBriefly(other, 'place', 'two', 'first', MINUTE)
  // Replaces “first” and lasts three minutes, so it's still there after the two minutes that pass
  // below.
  await keepBriefly(house, 'place', 'two', 'second', 3 * MINUTE)
  expect((await keptIn(other, 'place')).toSorted((a, b) => a.name.localeCompare(b.name))).toEqual([
    { name: 'one', value: { n: 1 } },
    { name: 'two', value: 'second' },
  ])
  // Both delete the same row at once, and only the delete that really removes it gets it back.
  const taken = await Promise.all([house, other].map(server => takeKept(server, 'place', 'one')))
  expect(taken.filter(Boolean)).toEqual([{ n: 1 }])

  await keepBriefly(house, 'place', 'one', 1, MINUTE)
  clock.now = new Date(clock.now.getTime() + 2 * MINUTE)
  expect(await takeKept(house, 'place', 'one')).toBeUndefined()
  expect(await keptIn(house, 'place')).toEqual([{ name: 'two', value: 'second' }])
})
