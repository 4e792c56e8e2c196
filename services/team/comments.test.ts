/*
 * Follows one comment through its life on the routes: written, answered, settled, sent on as a
 * change request, tied to a run and deleted. Each step is tried by somebody who may take it, and
 * most also by somebody who may not. The steps build on each other, so their order matters.
 */
import { expect, test } from 'vitest'
import { testDelivery } from '../delivery/for-tests'

test('comments are written by everyone, settled by their author, and sent on by builders', async () => {
  const { builder, reviewer, stranger, member, here, path, run } = await testDelivery()
  const runId = await run(1)
  const artifact = await builder('POST', `${path}/artifacts`, {
    stageNumber: 1,
    fileName: 'Build-result.md',
    contentType: 'text/markdown',
    producedByRunId: runId,
    content: '# Result',
  })
  const list = `/artifacts/${artifact.data.id}/comments`
  const anchor = { section: 'Result', line: null, quote: 'passed' }
  const made = await reviewer('POST', list, { text: ' Which ones? ', anchor, version: 1 })
  expect(made.data).toMatchObject({
    text: 'Which ones?',
    anchor,
    author: 'Omar',
    parentId: null,
    resolved: false,
  })
  const comment = `/comments/${made.data.id}`
  const reply = await builder('POST', list, { text: 'All.', parentId: made.data.id })
  expect((await reviewer('POST', list, { text: ' ' })).error?.message).toContain('Write the comment first.')
  for (const ask of [() => stranger('GET', list), () => stranger('PATCH', comment, { resolved: true })]) {
    expect((await ask()).error?.code).toBe('not_found')
  }

  // The builder is neither the author nor an admin. For the change request below it is the other
  // way round: being the author doesn't help the reviewer.
  expect((await builder('PATCH', comment, { resolved: true })).error?.code).toBe('forbidden')
  expect((await reviewer('PATCH', comment, { resolved: true })).data.resolved).toBe(true)
  expect((await reviewer('PATCH', comment, { sentAsChangeRequest: true })).error?.code).toBe('forbidden')
  await builder('PATCH', comment, { sentAsChangeRequest: true })
  expect((await builder('PATCH', comment, { runId })).data).toMatchObject({
    artifactId: artifact.data.id,
    sentAsChangeRequest: true,
    runId,
  })

  const first = await reviewer('GET', `${list}?limit=1`)
  // The second page starts after the first comment and holds the reply, with nothing left behind
  // it.
  const second = await reviewer('GET', `${list}?limit=1&cursor=${first.meta?.page?.nextCursor}`)
  expect([first.data[0].id, second.data[0].id, second.meta?.page?.hasMore]).toEqual([
    made.data.id,
    reply.data.id,
    false,
  ])
  const admin = await member(here, 'admin')
  expect((await admin('DELETE', comment)).status).toBe(204)
  // The reply keeps its `parentId`, though that comment is gone. Readers of the list must cope
  // with a parent that isn't there.
  expect((await reviewer('GET', list)).data).toMatchObject([{ text: 'All.', parentId: made.data.id }])
})
