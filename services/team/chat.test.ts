/*
 * Checks the team chat through its routes, as several members of one workspace see it. The tests
 * either take three members and an open conversation from `chat()`, or a project with stages from
 * `testDelivery()`, so no state passes from one test to the next. Requests go through one `ask`
 * function per member, and what one member writes is then read back as another. Time moves only
 * where a test sets `clock.now`, and some states are written straight into the database. The last
 * test calls `conversationsOf` itself, because it measures the query and not the answer.
 */
import { sql } from 'kysely'
import { expect, inject, test } from 'vitest'
import { testDelivery } from '../delivery/for-tests'
import { type Ask, testHouse } from '../for-tests'
import type { Caller } from '../http/caller'
import { conversationsOf } from './conversations'

async function chat() {
  const home = await testHouse()
  const here = await home.workspace('Home')
  const ines = await home.member(here, 'admin', 'Ines')
  const omar = await home.member(here, 'reviewer', 'Omar')
  const nadia = await home.member(here, 'product_builder', 'Nadia')
  // Finds the id of whoever asks, by the `isYou` mark in their own view of the team. The same
  // helper therefore works for each member, given their `ask` function.
  const memberId = async (ask: Ask) => {
    const { members } = (await ask('GET', '/team')).data
    return members.find((member: { isYou: boolean }) => member.isYou).id as string
  }
  // Ines opens the conversation, so Omar is the partner. Nadia stays outside, which makes her the
  // one to test refusals with.
  const { data } = await ines('POST', '/team/conversations', { memberId: await memberId(omar) })
  return { ...home, here, ines, omar, nadia, memberId, direct: `/team/conversations/${data.id}` }
}

const texts = (messages: { text: string }[]) => messages.map(message => message.text)

test('two members have one conversation, which nobody else can read or write', async () => {
  const { ines, omar, nadia, memberId, direct } = await chat()
  // Opened from the other side. `openDirect` sorts both member ids into `about`, so either order
  // gives the same key and `findOrCreate` returns the row that exists already.
  const again = await omar('POST', '/team/conversations', { memberId: await memberId(ines) })
  expect(direct).toBe(`/team/conversations/${again.data.id}`)
  expect(again.data).toMatchObject({ kind: 'direct', title: 'Ines', unreadCount: 0, lastMessage: null })
  expect(await omar('POST', '/team/conversations', { memberId: await memberId(omar) })).toMatchObject({
    status: 400,
  })

  const sent = await ines('POST', `${direct}/messages`, { text: ' Have a look? ', clientId: 'client-1' })
  expect(sent).toMatchObject({ status: 201, data: { text: 'Have a look?', clientId: 'client-1' } })
  // Nadia gets `not_found` and not `forbidden`: `readableIds` leaves the conversation out for her,
  // so the answer doesn't tell her that it exists.
  for (const path of [direct, `${direct}/messages`]) {
    expect((await nadia('GET', path)).error?.code).toBe('not_found')
  }
  expect((await nadia('POST', `${direct}/messages`, { text: 'Hello' })).status).toBe(404)
  expect((await nadia('GET', '/team/conversations')).data).toEqual([])

  const seen = async (ask: Ask) => (await ask('GET', direct)).data.unreadCount
  // Own messages never count as unread. With one message by Ines, she has 1 - 0 - 1 = 0 and Omar
  // has 1 - 0 - 0 = 1.
  expect([await seen(ines), await seen(omar)]).toEqual([0, 1])
  await ines('POST', `${direct}/messages`, { text: 'And this' })
  // There are two messages now, and Omar reports the first one as read, so 2 - 1 = 1 is left.
  await omar('POST', `${direct}/read`, { messageId: sent.data.id })
  expect(await seen(omar)).toBe(1)
  // A report without a message reads up to the newest one. The older report that follows must not
  // bring the count back up, which the condition in `doUpdateSet` prevents.
  await omar('POST', `${direct}/read`, {})
  await omar('POST', `${direct}/read`, { messageId: sent.data.id })
  expect(await seen(omar)).toBe(0)

  // Ines can still open the conversation after Omar is removed, but new messages are refused with
  // a reason that names him.
  await ines('DELETE', `/workspace/members/${await memberId(omar)}`)
  const late = await ines('POST', `${direct}/messages`, { text: 'Are you there?' })
  expect(late.error).toEqual({
    code: 'member_left',
    message: 'Omar has left this workspace and can’t read this.',
  })
})

test('everybody sees how much is new about a project, but for their own words', async () => {
  const { workspace, member, ines, omar, nadia } = await chat()
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' }
  const input = { name: 'Shop', premise: 'Sell things', template: 'standard', source }
  const { data: shop } = await nadia('POST', '/projects', input)
  const { data } = await ines('POST', '/team/conversations', { projectId: shop.id })
  const path = `/team/conversations/${data.id}`
  // One after the other, not at once, so that the order is known: Ines, Omar, Ines, Nadia.
  for (const ask of [ines, omar, ines, nadia]) await ask('POST', `${path}/messages`, { text: 'Look' })
  // Ines and Omar also have their direct conversation in the list. Index 0 relies on the order of
  // `conversationsOf`, the latest `updated_at` first.
  const unread = async (ask: Ask) => (await ask('GET', '/team/conversations')).data[0].unreadCount
  // Four messages less their own: Ines wrote two, so 4 - 2 = 2, and the others wrote one each, so
  // 4 - 1 = 3.
  expect(await Promise.all([ines, omar, nadia].map(unread))).toEqual([2, 3, 3])
  await ines('POST', `${path}/read`, {})
  await omar('POST', `${path}/messages`, { text: 'Again' })
  // Ines has read four of five, so 1 is left. Omar wrote two of the five and has 3, which shows
  // that writing doesn't mark earlier messages as read. Nadia has 5 - 1 = 4.
  expect(await Promise.all([ines, omar, nadia].map(unread))).toEqual([1, 3, 4])

  // Even an admin sees nothing from another workspace, since conversations about a project are
  // found by the workspace of that project.
  const stranger = await member(await workspace('Away'), 'admin', 'Eve')
  expect((await stranger('GET', path)).status).toBe(404)
  // The conversation goes with its project: `readableIds` joins only projects whose `deleted_at`
  // is null.
  await nadia('DELETE', `/projects/${shop.id}`)
  expect((await omar('GET', path)).status).toBe(404)
})

test('a message that is sent again, even at the same time, is stored once', async () => {
  const { ines, omar, direct } = await chat()
  const message = { text: 'Once', clientId: 'client-1' }
  // Three requests with the same `clientId` race each other. All must answer with the id of the
  // one stored message, and none may fail on the duplicate.
  const answers = await Promise.all([1, 2, 3].map(() => ines('POST', `${direct}/messages`, message)))
  expect(new Set(answers.map(answer => answer.data.id)).size).toBe(1)
  // The same `clientId` from another author is a message of its own, hence two in the list.
  await omar('POST', `${direct}/messages`, message)
  expect((await ines('GET', `${direct}/messages`)).data).toHaveLength(2)
  expect((await ines('POST', `${direct}/messages`, { text: '  ' })).error?.message).toBe(
    'Write a message or attach something.',
  )
})

test('cursors lead to every message once, in the order in which they were stored', async () => {
  const { ines, omar, direct } = await chat()
  // Odd numbers come from Ines and even ones from Omar, all at once. The order of storing isn't
  // known beforehand, so the pages below are compared with `all` and not with fixed texts.
  await Promise.all(
    Array.from({ length: 12 }, (_, n) =>
      (n % 2 ? ines : omar)('POST', `${direct}/messages`, { text: `${n}` }),
    ),
  )
  const all = (await ines('GET', `${direct}/messages`)).data
  expect(all).toHaveLength(12)
  const times = all.map((message: { createdAt: string }) => message.createdAt)
  // No two messages share a time, even when written together. ISO times sort as text in the order
  // of time, so a plain `sort()` is enough for the next check.
  expect(new Set(times).size).toBe(12)
  expect(times).toEqual([...times].sort())

  // Without a cursor, a limit takes the newest messages but still lists them oldest first: indexes
  // 7 to 11 of 12.
  const newest = await ines('GET', `${direct}/messages?limit=5`)
  expect(texts(newest.data)).toEqual(texts(all.slice(7)))
  // Exactly seven older messages are left for a limit of seven. A full page alone must therefore
  // not be taken as a sign that more follow.
  const before = await ines('GET', `${direct}/messages?limit=7&before=${newest.meta?.page?.nextCursor}`)
  expect(texts(before.data)).toEqual(texts(all.slice(0, 7)))
  expect(before.meta?.page).toEqual({ hasMore: false, nextCursor: null })
  // The cursor itself is excluded: after index 2 come 3 to 6. After the last message the answer is
  // an empty list, while a cursor that can't be read gives 400.
  const after = await ines('GET', `${direct}/messages?limit=4&after=${all[2].cursor}`)
  expect(texts(after.data)).toEqual(texts(all.slice(3, 7)))
  expect((await ines('GET', `${direct}/messages?after=${all[11].cursor}`)).data).toEqual([])
  expect((await ines('GET', `${direct}/messages?after=x%27`)).status).toBe(400)
})

test('a file is uploaded once and read only by those whose conversation has it', async () => {
  const { app, ines, omar, nadia, memberId, direct } = await chat()
  const bytes = Buffer.from('<script>alert(1)</script>')
  const file = { fileName: 'page.html', contentType: 'text/html', sizeBytes: bytes.length }
  const offer = async () => (await ines('POST', '/team/uploads', file)).data
  // The default refers to `ticket`, which is declared further down. That works because defaults
  // are evaluated on each call, and the first call comes after the declaration.
  const put = (body: Buffer, { uploadUrl, method, headers } = ticket) =>
    app.request(uploadUrl, { method, headers, body: new Uint8Array(body) })
  const ticket = await offer()
  // `sizeBytes` is wrong here: the file has 25 bytes. The answer to the sent message below carries
  // the real size, not the one the client claims.
  const attachment = {
    kind: 'file',
    fileId: ticket.fileId,
    name: 'page.html',
    contentType: 'text/html',
    sizeBytes: 1,
  }
  const message = { text: '', attachments: [attachment], clientId: 'client-1' }
  // Nothing has been uploaded yet, so the message is refused. The same `clientId` succeeds later,
  // so the refused attempt doesn't use it up.
  expect((await ines('POST', `${direct}/messages`, message)).status).toBe(400)

  expect((await put(bytes)).ok).toBe(true)
  // A ticket takes one upload. The second finds nothing, so a file can't be replaced after it was
  // stored.
  expect((await put(bytes)).status).toBe(404)
  // Omar belongs to the conversation, but no message in it has the file yet. Sending the message
  // is what lets him read it.
  expect((await omar('GET', `${direct}/files/${ticket.fileId}`)).status).toBe(404)
  const sent = await ines('POST', `${direct}/messages`, message)
  expect(sent.data.attachments).toEqual([{ ...attachment, sizeBytes: bytes.length }])
  // The text is empty, so `conversationRecord` falls back to this phrase with `||`. With `??` the
  // preview would stay empty.
  expect((await ines('GET', direct)).data.lastMessage.preview).toBe('Shared an attachment')

  const read = await omar('GET', `${direct}/files/${ticket.fileId}`)
  expect(read.data).toBe(bytes.toString())
  // Both headers matter for an HTML file: the browser keeps to the declared type and downloads the
  // file instead of showing it as a page.
  expect(read.headers.get('x-content-type-options')).toBe('nosniff')
  expect(read.headers.get('content-disposition')).toBe('attachment')
  // A file is read by way of a conversation that has it. Nadia's own conversation with Omar
  // doesn't, and she can't attach there what Ines has uploaded.
  const other = (await nadia('POST', '/team/conversations', { memberId: await memberId(omar) })).data.id
  expect((await nadia('GET', `/team/conversations/${other}/files/${ticket.fileId}`)).status).toBe(404)
  expect((await nadia('POST', `/team/conversations/${other}/messages`, message)).status).toBe(400)

  const tooSmall = await offer()
  // 50 bytes arrive for a ticket of 25. The upload is refused and the file counts as unfinished,
  // so no message can attach it.
  expect((await put(Buffer.concat([bytes, bytes]), tooSmall)).status).toBe(400)
  const unfinished = { attachments: [{ ...attachment, fileId: tooSmall.fileId }] }
  expect((await ines('POST', `${direct}/messages`, unfinished)).status).toBe(400)
  // One byte above 20 MiB is refused when the upload is announced, before any content is sent.
  const large = await ines('POST', '/team/uploads', { ...file, sizeBytes: 20 * 1024 * 1024 + 1 })
  expect(large).toMatchObject({ status: 413, error: { code: 'payload_too_large' } })
})

test('members see who types, and who is there until reports stop coming', async () => {
  const { clock, ines, omar, direct } = await chat()
  await omar('POST', `${direct}/typing`)
  const typing = async (ask: Ask) => (await ask('GET', `${direct}/messages`)).meta?.typing
  expect(await typing(ines)).toMatchObject([{ displayName: 'Omar' }])
  expect(await typing(omar)).toEqual([])
  // Moving the clock stands for waiting. Seven seconds after the last report, Omar no longer
  // counts as typing.
  clock.now = new Date(clock.now.getTime() + 7000)
  expect(await typing(ines)).toEqual([])

  const presence = async () => {
    const { members } = (await ines('GET', '/team')).data
    return members.find((member: { displayName: string }) => member.displayName === 'Omar').presence.status
  }
  // Omar has just made requests, yet he is offline: only a presence report changes that.
  expect(await presence()).toBe('offline')
  await omar('PUT', '/team/presence', { state: 'idle', projectId: null, stageNumber: null, activity: null })
  expect(await presence()).toBe('idle')
  // A report wears off without a further one: after 151 seconds Omar is offline, though he never
  // said so.
  clock.now = new Date(clock.now.getTime() + 151_000)
  expect(await presence()).toBe('offline')
})

test('members see who is on which stage, and a shared stage as it stands now', async () => {
  const { house, builder, reviewer, path, id: projectId, run } = await testDelivery()
  const { id } = (await builder('POST', '/team/conversations', { projectId })).data
  const messages = `/team/conversations/${id}/messages`
  const attachments = [{ kind: 'stage', projectId, stageNumber: 1, note: 'Look' }]
  const sent = await builder('POST', messages, { text: '', attachments })
  expect(sent.data.attachments).toMatchObject([
    { stageName: 'Testing', stageStatus: 'not_started', note: 'Look' },
  ])
  const unknown = [{ kind: 'stage', projectId, stageNumber: 9 }]
  expect((await builder('POST', messages, { attachments: unknown })).error?.message).toBe(
    'One of the attachments isn’t valid anymore. Remove it and try again.',
  )

  await run(1)
  // Reads the message again on each call. The status in the attachment follows the stage as it is
  // now, while the message was sent at `not_started`.
  const shared = async () => (await reviewer('GET', messages)).data[0].attachments[0].stageStatus
  expect(await shared()).toBe('running')
  // A run that waits for somebody turns the stage from `running` to `needs_review`. It is reset
  // below, as the later checks expect `running` and `waitingOnHuman: 0`.
  await house.db.updateTable('runs').set({ waits_for: 'Your answers' }).execute()
  expect(await shared()).toBe('needs_review')
  await house.db.updateTable('runs').set({ waits_for: null }).execute()
  const activity = 'Following the agent run'
  await reviewer('PUT', '/team/presence', { state: 'active', projectId, stageNumber: 1, activity })
  // Going offline sends no stage and no activity. The work last reported must survive this, and
  // Omar must still be listed at the stage.
  await reviewer('PUT', '/team/presence', { state: 'offline', projectId: null, activity: null })
  const team = (await builder('GET', '/team')).data
  const omar = team.members.find((member: { displayName: string }) => member.displayName === 'Omar')
  expect(omar).toMatchObject({
    presence: { status: 'offline' },
    work: { projectName: 'Shop', stageName: 'Testing', stageStatus: 'running', activity },
  })
  expect(team.projects[0].stages[0].memberIds).toEqual([omar.id])
  // Nobody counts as active: Omar has left, and the builder has never reported presence.
  expect(team.summary).toEqual({ members: 2, activeNow: 0, projectsInMotion: 1, waitingOnHuman: 0 })

  // Cut off, it has not failed.
  const error = JSON.stringify({ code: 'interrupted', message: 'The application was quit.' })
  await house.db.updateTable('runs').set({ status: 'failed', error, drive_device: null }).execute()
  await house.db.updateTable('stages').set({ status: 'failed' }).where('number', '=', 1).execute()
  // The rows are written past the routes, so `changes` is set by hand too, with a different number
  // each time.
  await house.db.updateTable('projects').set({ changes: 98 }).execute()
  const cutOff = { stageStatus: 'failed', halt: 'interrupted' }
  expect((await reviewer('GET', messages)).data[0].attachments[0]).toMatchObject(cutOff)
  const { members } = (await builder('GET', '/team')).data
  expect(members.find((member: { id: string }) => member.id === omar.id).work).toMatchObject(cutOff)

  // Approved since, it is no longer what somebody does who has gone.
  await house.db.updateTable('stages').set({ status: 'done' }).where('number', '=', 1).execute()
  await house.db.updateTable('projects').set({ changes: 99 }).execute()
  const later = (await builder('GET', '/team')).data
  expect(later.members.find((member: { id: string }) => member.id === omar.id).work).toMatchObject({
    projectName: 'Shop',
    stageNumber: null,
    activity: null,
  })

  await builder('DELETE', path)
  expect((await reviewer('GET', '/team/conversations')).data).toEqual([])
  expect((await builder('GET', messages)).status).toBe(404)
})

test.runIf(inject('postgres'))('a poll doesn’t go through what everybody else has read', async () => {
  const { house, here, builder, id: projectId } = await testDelivery()
  const { data } = await builder('POST', '/team/conversations', { projectId })
  // 20,000 readers of one conversation make a scan of the whole table visible in the count below.
  await sql`
    insert into conversation_members (conversation_id, member_id, name, read_up_to)
    select ${data.id}, 'mbr_' || number, 'Somebody', 0 from generate_series(1, 20000) as number
  `.execute(house.db)
  // Gives the planner statistics that include the new rows, so its plan suits the table's real
  // size.
  await sql`analyze`.execute(house.db)
  // `pg_stat_xact_user_tables` counts for the current transaction only, so the query and the count
  // must share `tx`.
  const { rows } = await house.db.transaction().execute(async tx => {
    // `conversationsOf` and `readableIds` use only these two fields of the caller, so the cast is
    // enough.
    const caller = { workspaceId: here, memberId: 'mbr_7' } as Caller
    expect(await conversationsOf(tx, caller)).toHaveLength(1)
    return sql`
      select seq_tup_read as gone_through from pg_stat_xact_user_tables where relname = 'conversation_members'
    `.execute(tx)
  })
  // `seq_tup_read` counts rows read by sequential scans. Zero means that the members were reached
  // through an index alone.
  expect(rows).toEqual([{ gone_through: 0 }])
})
