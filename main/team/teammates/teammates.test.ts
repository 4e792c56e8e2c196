import { expect, test, vi } from 'vitest'
import { strangeService } from '../../session/for-tests'
import { crewOverview, nudge, patchAssignment, reply, send, teammateForRun, thread } from '.'

const json = (data: unknown) => ({ body: JSON.stringify({ data }) })

test('what no id can be, and words that say nothing, never reach the service', async () => {
  const asked = await strangeService(({ body }) => json(JSON.parse(body || 'null')))
  const refused = (message: string) => ({ error: { code: 'validation_failed', message } })
  for (const id of ['', 'a/../b', 'a.b', 'a b', 'a'.repeat(81), null as never]) {
    expect(await thread(id)).toMatchObject(refused('Unknown teammate.'))
    // Both the id and the text are bad here: the id is checked first, so its message wins.
    expect(await send(id, ' ')).toMatchObject(refused('Unknown teammate.'))
    expect(await nudge(id)).toMatchObject(refused('Unknown assignment.'))
    expect(await patchAssignment(id, {})).toMatchObject(refused('Unknown assignment.'))
  }
  for (const text of [' \n', 5 as never]) {
    expect(await reply('mate_1', text, 'msg_1')).toMatchObject(refused('Write a message.'))
  }
  // An empty record proves that the refusals above were made without a request.
  expect(asked).toEqual([])
  expect(await reply('mate_1', ' Done. ', 'msg_1')).toEqual({
    ok: true,
    data: { author: 'teammate', text: 'Done.', answers: 'msg_1' },
  })
  expect(asked[0]?.path).toBe('/agentic-team/teammates/mate_1/thread/messages')
})

test('a service without AI teammates says so, and one that has lost a teammate too', async () => {
  // Status and code are the same for both answers, so only the wording separates a missing route
  // from a missing teammate. They are used up in order: the overview first, then the thread.
  const answers = ['Route GET /agentic-team doesn’t exist.', 'This teammate doesn’t exist any more.']
  await strangeService(() => ({
    status: 404,
    body: JSON.stringify({ error: { code: 'not_found', message: answers.shift() } }),
  }))
  expect(await crewOverview()).toMatchObject({
    error: { code: 'agentic_team_unsupported', message: expect.stringContaining('Update the API') },
  })
  expect(await thread('mate_1')).toMatchObject({ error: { code: 'not_found' } })
})

test('whose run it is, is asked once in a while, also when nobody can tell', async () => {
  // Only the date is faked, and it stands still until it is set; real timers keep the requests
  // going.
  vi.useFakeTimers({ toFake: ['Date'] })
  const forge = { id: 'forge', name: 'Forge' }
  const asked = await strangeService(({ path }) => {
    if (path === '/agentic-team') return json({ teammates: [forge] })
    const teammateId = { '/runs/theirs': 'forge', '/runs/removed': 'quill' }[path]
    return path === '/runs/lost' ? { status: 500, body: '' } : json({ teammateId: teammateId ?? null })
  })
  const whose = () => Promise.all(['theirs', 'removed', 'nobodys', 'lost', null].map(teammateForRun))
  expect(await whose()).toEqual([forge, null, null, null, null])
  expect(await whose()).toEqual([forge, null, null, null, null])
  // Four runs are read, and the two that name a teammate read the overview too: 4 + 2 = 6. The
  // null run asks nothing, and the second round comes from the cache, failures included.
  expect(asked).toHaveLength(6)
  // An answer counts while its age is below 15,000 ms, so at exactly that age all six requests are
  // made again.
  vi.setSystemTime(Date.now() + 15_000)
  await whose()
  expect(asked).toHaveLength(12)
  vi.useRealTimers()
})
