/*
 * Checks when a kept list is made anew, and in which form a prepared answer is sent. The first
 * test counts the calls of `make`, the second goes through the routes with a clock that is set
 * back, and the third serves an answer from a small Hono app.
 */
import { gunzipSync } from 'node:zlib'
import { Hono } from 'hono'
import { expect, test } from 'vitest'
import type { House } from '../house'
import type { RequestVariables } from '../http/caller'
import { NEW_PROJECT, testProject } from './for-tests'
import { oncePerChange, preparedAnswer } from './project-lists'

test('a list is made once for each change, by whichever server it was', async () => {
  const { house, otherServer, here, builder, path } = await testProject()
  let made = 0
  const list = oncePerChange(house, async () => ++made)
  // Both calls share one `make`, because the map keeps the promise itself and not its result.
  expect(await Promise.all([list(here), list(here)])).toEqual([1, 1])
  await builder('PATCH', path, { name: 'Store' })
  expect([await list(here), await list(here)]).toEqual([2, 2])
  // Nothing has changed since, but the other server's map starts empty.
  expect(await oncePerChange(await otherServer(), async () => ++made)(here)).toBe(3)
})

test('a new project is in the list at once, however slow the clock of the server that made it', async () => {
  const { clock, builder } = await testProject()
  const add = async (name: string) => (await builder('POST', '/projects', { ...NEW_PROJECT, name })).data.id
  const names = async () => (await builder('GET', '/projects')).data.map(({ name }: { name: string }) => name)
  const gone = await add('Gone')
  clock.now = new Date(clock.now.getTime() + 5000)
  await add('Latest')
  for (const _ of ['one server', 'the other']) expect(await names()).toContain('Gone')
  // `New` is now 3 s younger than `Gone` and 2 s older than `Latest`. Neither the newest time nor
  // the number of projects, three before and after, would show the change. The sum of `changes`
  // over all rows, deleted ones included, does.
  clock.now = new Date(clock.now.getTime() - 2000)
  await builder('DELETE', `/projects/${gone}`)
  await add('New')
  for (const _ of ['one server', 'the other']) expect(await names()).toEqual(['Latest', 'New', 'Shop'])
})

test('an answer is compressed for those who can read that, over a network', async () => {
  const data = Array(500).fill('The same again')
  const ask = async (embedded: boolean, encoding: string) => {
    // `embedded` is all that `preparedAnswer` reads of the house, hence the cast.
    const ready = await preparedAnswer({ embedded } as House, data)
    const response = await new Hono<RequestVariables>()
      .get('/', c => ready(c))
      .request('/', { headers: { 'accept-encoding': encoding } })
    return { encoding: response.headers.get('content-encoding'), bytes: await response.arrayBuffer() }
  }
  const zipped = await ask(false, 'gzip, deflate')
  expect(zipped.encoding).toBe('gzip')
  expect(JSON.parse(gunzipSync(zipped.bytes).toString())).toEqual({ data })
  // Either reason is enough for plain JSON: a client that doesn't accept gzip, or an embedded
  // house.
  for (const plain of [await ask(false, ''), await ask(true, 'gzip')]) {
    expect(plain.encoding).toBeNull()
    expect(JSON.parse(Buffer.from(plain.bytes).toString())).toEqual({ data })
  }
})
