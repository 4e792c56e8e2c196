/*
 * Checks that requests with the same idempotency key do their work once, whether they arrive
 * together, after a refusal, or after a server gave up midway. Most of it goes through requests
 * alone. For the last case the test writes unanswered rows into `answers` itself, in the form that
 * `onceByKey` leaves while work is under way.
 */
import { expect, test } from 'vitest'
import { testHouse } from '../for-tests'
import { NEW_PROJECT } from '../pipeline/for-tests'

async function company() {
  const home = await testHouse()
  const here = await home.workspace('Home')
  return { ...home, here, ines: await home.member(here, 'admin', 'Ines') }
}

test('a request that is sent several times at once is carried out once, on however many servers', async () => {
  const { ines } = await company()
  // Nine keys, three times each: index 1, 10 and 19 all send `key-1`.
  const sent = Array.from({ length: 27 }, (_, index) => ({ 'idempotency-key': `key-${index % 9}` }))
  const made = await Promise.all(
    sent.map(headers =>
      ines('POST', '/projects', { ...NEW_PROJECT, name: headers['idempotency-key'] }, headers),
    ),
  )
  expect(new Set(made.map(({ data }) => data.id)).size).toBe(9)
  expect((await ines('GET', '/projects')).data).toHaveLength(9)

  const key = { 'idempotency-key': 'key-1' }
  // The row of `key-1` says `POST /projects`, so another path conflicts before its body matters.
  expect((await ines('POST', '/templates', {}, key)).error?.code).toBe('conflict')
  const [{ id }] = (await ines('GET', '/projects')).data
  const estimate = { stageNumber: 1, kind: 'retry', at: '2030-01-07T09:00:00Z' }
  // An answer without a body is stored as status 204 and an empty text. Only status 0 means
  // unanswered, so the second request gets 204 too.
  const twice = [1, 2].map(() =>
    ines('POST', `/projects/${id}/interventions`, estimate, { 'idempotency-key': 'empty' }),
  )
  expect((await Promise.all(twice)).map(({ status }) => status)).toEqual([204, 204])
})

test('what was refused can be tried again, and what a server left undone when it died is taken up', async () => {
  const { house, here, ines, member } = await company()
  const headers = { 'idempotency-key': 'one' }
  expect((await ines('POST', '/projects', { ...NEW_PROJECT, name: '' }, headers)).status).toBe(400)
  expect((await ines('POST', '/projects', NEW_PROJECT, headers)).status).toBe(201)

  // Somebody else’s answer is nobody’s business, whoever knows its key.
  const reviewer = await member(here, 'reviewer', 'Rui')
  expect((await reviewer('POST', '/projects', NEW_PROJECT, headers)).status).toBe(403)
  // But what several may notice is told by one of them.
  const first = ([ines, reviewer] as const).map((ask, by) =>
    ask('POST', '/team/first', { by: `${by}` }, { 'idempotency-key': 'event' }),
  )
  expect(new Set((await Promise.all(first)).map(({ data }) => data.by)).size).toBe(1)
  // Stored keys begin with the member's id, which the rows written below need to match.
  const { membership } = (await ines('GET', '/me')).data

  // A server whose database was away for a moment couldn't say how its request ended, and still runs.
  const { server: alive } = await house.db.selectFrom('answers').select('server').executeTakeFirstOrThrow()
  for (const server of ['dead', alive]) {
    const key = `left by ${server}`
    const request = {
      workspace_id: here,
      key: `${membership.id} ${key}`,
      request: 'POST /projects',
      status: 0,
      body: '',
    }
    // `until` lies 300 ms ahead, so a row under the living server's name is taken over only once
    // that has passed.
    await house.db
      .insertInto('answers')
      .values({ ...request, at: house.now().toISOString(), server, until: Date.now() + 300 })
      .execute()
    // One of the two takes the row over and renews `until`; the other keeps looking until the
    // answer is there, and gets the same project.
    const taken = [1, 2].map(() => ines('POST', '/projects', NEW_PROJECT, { 'idempotency-key': key }))
    const [first, second] = await Promise.all(taken)
    expect(first).toMatchObject({ status: 201, data: { id: second?.data.id } })
  }
  // One project from key `one` and one from each abandoned row; the refused requests left none.
  expect((await ines('GET', '/projects')).data).toHaveLength(3)
})
