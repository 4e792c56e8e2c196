/*
 * Sends numbers, texts and lists that are too large and checks that they end in an answer below
 * 500. The first two tests ask a test house as a signed-up member would. The last calls
 * `runInTurn` directly, with work that stays pending until the test releases it.
 */
import { randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { testHouse } from '../for-tests'
import { NEW_PROJECT } from '../pipeline/for-tests'
import { runInTurn } from './large'

test('a number or text beyond what the database takes is refused, and fails nothing', async () => {
  const home = await testHouse()
  const ines = await home.member(await home.workspace('Home'), 'admin', 'Ines')
  const { id } = (await ines('POST', '/projects', NEW_PROJECT)).data
  const run = (await ines('POST', `/projects/${id}/stages/1/runs`, { trigger: 'user' })).data.id
  const usage = { stageNumber: 3e9, kind: 'retry', at: '2030-01-07T09:00:00Z' }
  const chunk = { stream: 'stdout', text: '', ts: 'now' }
  const statuses = [
    ines('GET', `/runs/${run}/logs?cursor=999999999999999`),
    ines('PATCH', `/projects/${id}/iterations/99999999999`, { targetDate: null }),
    ines('POST', `/projects/${id}/interventions`, usage),
    ines('PATCH', `/runs/${run}`, { durationMs: 1e300 }),
    ines('POST', `/runs/${run}/logs`, {
      chunks: [{ ...chunk, toolInvocationId: randomBytes(9000).toString('hex') }],
    }),
  ].map(async answer => (await answer).status)
  for (const status of await Promise.all(statuses)) expect(status).toBeLessThan(500)
})

test('what would keep everybody waiting isn’t read, and long texts are', async () => {
  const home = await testHouse()
  const here = await home.workspace('Home')
  const ines = await home.member(here, 'admin', 'Ines')
  const { id } = (await ines('POST', '/projects', NEW_PROJECT)).data
  // As JSON this holds an escaped quote and backslash, then six million signs. If `endOfText` took
  // the escaped quote for the end, they would count as values and exceed the limit.
  const content = `"\\${',[{'.repeat(2_000_000)}`
  const file = { stageNumber: 1, fileName: 'a.svg', contentType: 'image/svg+xml', content }
  expect((await ines('POST', `/projects/${id}/artifacts`, file)).status).toBe(201)
  // Counts as 200,001 values: two opening brackets, 100,000 records and 99,999 commas between
  // them.
  const costly = await ines('POST', '/team/first', { by: Array(100_000).fill({}) })
  expect(costly).toMatchObject({ status: 413, error: { code: 'payload_too_large' } })
})

test('nobody has more than so much waiting', async () => {
  let go = () => {}
  const held = new Promise<void>(resolve => {
    go = resolve
  })
  // Each call raises `waiting` before its first pause, so all 60 are counted before any ends:
  // numbers 0 to 49 fit, 50 to 59 are refused.
  const ends = Array.from({ length: 60 }, () =>
    runInTurn('ines', () => held).then(
      () => 'done',
      ({ code }) => code,
    ),
  )
  // Must come before `go()`: it shows that another sender's queue moves while this one is held.
  expect(await runInTurn('rui', async () => 'at once')).toBe('at once')
  go()
  const all = await Promise.all(ends)
  expect([all.indexOf('rate_limited'), all.lastIndexOf('done')]).toEqual([50, 49])
})
