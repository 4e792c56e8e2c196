/*
 * Runs the team channels from end to end against a test service: conversations, the one in view,
 * shared files, previews and attachments from a project. Most tests start with `people`, which
 * sets up a workspace with two members and an open conversation between them. Both are played in
 * one process, so `as` decides who asks from then on, and requests go through the shell as a
 * window would send them. Answers for file dialogs are queued in `shell.answers` before the
 * request that uses them. The tests of `cleanMessage` need none of this and call it directly.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Requests } from '../../core/bridge/channels'
import { remember as rememberSecret } from '../../core/process'
import { createProject, ownMemberId } from '../../session'
import { must, strangeService, testServices } from '../../session/for-tests'
import { resolve } from '../../session/workspace/access'
import { holdWorkspace } from '../../session/workspace/active'
import { invite } from '../../session/workspace/members'
import type { TeamConversation } from '../records'
import { listConversations, observeConversations, registerPeople, viewedConversation } from '.'
import { cleanMessage } from './outgoing'

/** Ines and Ben share a workspace; she is signed in. */
async function people() {
  const services = await testServices()
  registerPeople()
  const { shell } = services
  shell.windows.create()
  // Ties a channel's name to the types of its arguments and its answer, so a wrong call fails when
  // types are checked.
  const ask = <C extends keyof Requests>(channel: C, ...args: Parameters<Requests[C]>) =>
    shell.ask(channel, ...args) as Promise<Awaited<ReturnType<Requests[C]>>>
  // Signing in isn't enough: the workspace has to be resolved for this person before anything is
  // asked in their name.
  const as = async (name: 'ines' | 'ben') => {
    await services.signIn(`${name}@example.com`)
    must(await resolve())
  }
  // The order matters. Ben needs an account before he is invited, and his member id can be read
  // only while he is signed in. Then Ines comes back, because she opens the conversation.
  await services.addPerson('ben@example.com')
  await as('ines')
  must(await invite('ben@example.com', 'reviewer'))
  await as('ben')
  const ben = (await ownMemberId())!
  await as('ines')
  const { id } = must(await ask('team:open', { memberId: ben }))
  return { ...services, ask, as, ben, id }
}

/**
 * "client-1" has eight characters, the fewest that `cleanMessage` keeps. A shorter one would be
 * replaced by a random id, and sending again would no longer be recognised.
 */
const said = (id: string, text: string) => ({ text, attachments: [], clientId: `client-${id}` })

test('two members talk, and each knows what is new', async () => {
  const { ask, as, ben, id } = await people()
  const ines = await ownMemberId()
  expect(ines).not.toBe(ben)
  expect(must(await ask('team:overview')).members.map(member => [member.id, member.isYou])).toEqual([
    [ines, true],
    [ben, false],
  ])
  expect(must(await ask('team:member', ben)).role).toBe('reviewer')

  const first = must(await ask('team:send', id, said('1', ' Have a look? ')))
  // The same client id again answers the first message instead of adding another. The unread count
  // of 2 further down confirms it, although three sends were made.
  expect(must(await ask('team:send', id, said('1', ' Have a look? '))).id).toBe(first.id)
  must(await ask('team:send', id, said('2', 'It is new.')))
  await ask('team:typing', id)

  await as('ben')
  const [listed] = must(await ask('team:conversations'))
  expect(listed).toMatchObject({ id, unreadCount: 2, lastMessage: { authorId: ines, preview: 'It is new.' } })
  // With two messages and a limit of 1, the page holds the newer one and says that there is more.
  const newest = must(await ask('team:messages', id, { limit: 1 }))
  expect(newest).toMatchObject({ messages: [{ text: 'It is new.' }], hasMore: true })
  expect(newest.typing).toHaveLength(1)
  // `before` wins when both directions are given, so the value in `after` has no effect. One
  // message is left, and with it the pages end.
  const older = must(await ask('team:messages', id, { before: newest.nextCursor, after: 'ignored' }))
  expect(older).toMatchObject({ messages: [first], hasMore: false, nextCursor: null })
  expect(must(await ask('team:messages', id, { after: first.cursor })).messages).toEqual(newest.messages)
  // Reading up to the first message leaves the second unread. Without a message id, the whole
  // conversation counts as read.
  await ask('team:read', id, first.id)
  expect(must(await ask('team:conversation', id)).unreadCount).toBe(1)
  await ask('team:read', id)
  expect(must(await ask('team:conversation', id)).unreadCount).toBe(0)
})

test('one observer sees every list of conversations, but none of a workspace that was left', async () => {
  const { ask, id } = await people()
  // It throws on purpose: trouble in the observer mustn't spoil the answer to whoever asked for
  // the list.
  const seen = vi.fn((_: TeamConversation[]) => {
    throw new Error('The observer has trouble.')
  })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  observeConversations(seen)
  // The observer is held by the module and would go on hearing the lists of later tests.
  onTestFinished(() => {
    observeConversations(null)
    vi.restoreAllMocks()
  })
  must(await ask('team:conversations'))
  expect(seen.mock.calls).toEqual([[[expect.objectContaining({ id })], expect.stringMatching(/^wks_/)]])
  // The request is under way when the workspace changes. Its answer still arrives, but it belongs
  // to the workspace that was left, so the observer isn't called a second time.
  const late = listConversations()
  holdWorkspace('wks_other')
  must(await late)
  expect(seen).toHaveBeenCalledOnce()
})

test('the conversation in view is the one in the window in front', async () => {
  const { ask, shell, signOut, id } = await people()
  const { state } = shell.windows.all()[0]!
  await ask('team:viewing', id)
  // The conversation is noted, but its window doesn't have the focus yet.
  expect(viewedConversation()).toBeNull()
  state.focused = true
  expect(viewedConversation()).toBe(id)
  // `focused` is still true here, so being minimized is enough to put a window out of view.
  state.minimized = true
  expect(viewedConversation()).toBeNull()
  state.minimized = false
  // Something that isn't an id clears what was noted before. Otherwise the earlier conversation
  // would still count as shown.
  await ask('team:viewing', '../other')
  expect(viewedConversation()).toBeNull()
  await ask('team:viewing', id)
  // The window stays in front, so the null has to come from signing out.
  signOut()
  expect(viewedConversation()).toBeNull()
})

test('a file goes from one computer to the other, without the secrets in it', async () => {
  const { ask, as, shell, userData, id } = await people()
  // From here on, this value must be replaced wherever it turns up in an uploaded text.
  rememberSecret('TOKEN', 'tok-12345678')
  const file = (name: string, content: string | Uint8Array) => {
    writeFileSync(join(userData, name), content)
    return join(userData, name)
  }
  mkdirSync(join(userData, 'folder'))
  const text = file('what happened.log', 'It said tok-12345678.')
  const paths = [text, join(userData, 'folder'), file('empty.txt', ''), file('gone.txt', 'x')]
  // Seven paths are chosen and four picks come back: the folder is missing, and the log is listed
  // once although it was given three times.
  shell.answers.push([...paths, file('full.zip', new Uint8Array(20 * 2 ** 20)), text, text])
  const picks = await ask('team:pick-files')
  expect(picks.map(({ name, contentType }) => [name, contentType])).toEqual([
    ['what happened.log', 'text/plain'],
    ['empty.txt', 'text/plain'],
    ['gone.txt', 'text/plain'],
    ['full.zip', 'application/zip'],
  ])
  // The window gets a token for each file, not the path on the disk.
  expect(JSON.stringify(picks)).not.toContain(userData)

  const tokens = picks.map(({ token }) => token)
  const shared = must(await ask('team:upload', tokens[0]!))
  // The size is that of the text after the secret was replaced: 25 characters, where the file on
  // the disk has 21.
  expect(shared.sizeBytes).toBe('It said [redacted TOKEN].'.length)
  // Removed between picking and uploading, so that reading it fails.
  rmSync(join(userData, 'gone.txt'))
  const refused = async (token?: string) => {
    const answer = await ask('team:upload', token!)
    return answer.ok ? null : answer.error.message
  }
  // A successful upload uses up its token. A failed one doesn't: the token of full.zip is refused
  // below and works afterwards.
  expect(await refused(tokens[0])).toBe('Pick the file again.')
  expect(await refused(tokens[1])).toBe('empty.txt is empty.')
  expect(await refused(tokens[2])).toBe('Couldn’t read gone.txt. It may have been moved or deleted.')
  // The size is checked again at the upload, since a file may have grown after it was picked. One
  // byte over 20 MB is refused, and exactly 20 MB passes.
  file('full.zip', new Uint8Array(20 * 2 ** 20 + 1))
  expect(await refused(tokens[3])).toBe('full.zip is larger than 20 MB.')
  file('full.zip', new Uint8Array(20 * 2 ** 20))
  expect(await refused(tokens[3])).toBeNull()

  must(await ask('team:send', id, { text: '', attachments: [shared], clientId: 'client-1' }))
  await as('ben')
  const [message] = must(await ask('team:messages', id)).messages
  expect(message?.attachments).toEqual([shared])
  // No answer is queued for the dialog, which stands for a user who cancels. That is a success
  // with null, not an error.
  expect(must(await ask('team:save-file', id, shared))).toBeNull()
  const target = join(userData, 'saved.log')
  shell.answers.push(target)
  must(await ask('team:save-file', id, shared))
  expect(readFileSync(target, 'utf8')).toBe('It said [redacted TOKEN].')
  expect(await ask('team:file-preview', id, shared)).toMatchObject({
    error: { message: 'That file isn’t an image.' },
  })
  // A place to save is ready, yet the request has to fail on the file's id, which would lead to
  // another route.
  shell.answers.push(join(userData, 'stolen'))
  expect(await ask('team:save-file', id, { fileId: '../../members', name: 'x' })).toMatchObject({
    error: { message: 'Unknown file.' },
  })
})

test('a photo comes small into the window, and whole onto the disk', async () => {
  const { ask, as, shell, userData, id } = await people()
  const path = join(userData, 'quay.png')
  // Noise compresses badly, which makes the PNG large enough to be scaled down for its preview. A
  // plain white picture would stay too small for that.
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const
  await sharp({ create: { width: 2400, height: 1800, channels: 3, background: '#fff', noise } })
    .png()
    .toFile(path)
  const photo = readFileSync(path)
  shell.answers.push([path])
  const [pick] = await ask('team:pick-files')
  const shared = must(await ask('team:upload', pick!.token))
  must(await ask('team:send', id, { text: '', attachments: [shared], clientId: 'client-1' }))

  await as('ben')
  const url = must(await ask('team:file-preview', id, shared))
  const preview = Buffer.from(url.split(',')[1]!, 'base64')
  // The longer side shrinks from 2400 to 1600, which is two thirds, so 1800 becomes 1200.
  expect(await sharp(preview).metadata()).toMatchObject({ width: 1600, height: 1200 })
  expect(preview.length).toBeLessThan(photo.length / 5)
  shell.answers.push(join(userData, 'saved.png'))
  must(await ask('team:save-file', id, shared))
  // Compared byte by byte: only the preview is scaled, while the upload and the saved file keep
  // the original.
  expect(readFileSync(join(userData, 'saved.png')).equals(photo)).toBe(true)
})

test('what is attached from a project is what the service knows of it', async () => {
  const { ask } = await people()
  const source = { mode: 'create', repositoryName: 'acme/shop', repositoryUrl: '' } as const
  const project = must(await createProject({ name: 'Shop', premise: 'Sell things', source }))
  const { id, title } = must(await ask('team:open', { projectId: project.id }))
  expect(title).toBe('Shop')
  // Only ids and a number are sent. The blank note is dropped on the way and comes back as null.
  const stage = { kind: 'stage', projectId: project.id, stageNumber: 2, note: '  ' } as const
  const sent = must(await ask('team:send', id, { text: '', attachments: [stage], clientId: 'client-1' }))
  // The project's name wasn't sent, so the service has looked it up.
  expect(sent.attachments).toMatchObject([{ projectName: 'Shop', stageNumber: 2, note: null }])
  const both = { memberId: 'mbr_1', projectId: project.id }
  expect(await ask('team:open', both)).toMatchObject({
    error: { message: 'Pick a member or a project to talk to.' },
  })
})

const REFUSED = 'One of the attachments isn’t valid anymore. Remove it and try again.'
// The last column is the refusal, or null where the message is accepted. The first text passes
// because its spaces are trimmed before it is measured, and the half file fails because it has no
// `contentType`.
test.each<[string, unknown, string | null]>([
  ['a text of 4,000 characters', { text: ` ${'x'.repeat(4000)} ` }, null],
  ['one of 4,001', { text: 'x'.repeat(4001) }, 'Keep the message under 4,000 characters.'],
  ['six attachments', { attachments: Array(6).fill(0) }, 'Attach at most 5 items to a message.'],
  ['nothing', { text: ' ' }, 'Write a message or attach something.'],
  ['no message', null, 'Write a message or attach something.'],
  ['a link', { attachments: [{ kind: 'link' }] }, REFUSED],
  ['stage 51', { attachments: [{ kind: 'stage', projectId: 'prj_1', stageNumber: 51 }] }, REFUSED],
  ['another route', { attachments: [{ kind: 'artifact', artifactId: '../runs' }] }, REFUSED],
  ['half a file', { attachments: [{ kind: 'file', fileId: 'blob_1', name: 'a', sizeBytes: 1 }] }, REFUSED],
])('a message with %s', (_, input, refusal) => {
  const cleaned = cleanMessage(input)
  expect(cleaned.ok ? null : cleaned.error.message).toBe(refusal)
})

test('what is too long or makes no sense in an attachment is left out', () => {
  // `toEqual` takes a key that is undefined as absent, so the dropped version needn't be listed in
  // what is expected.
  const artifact = { kind: 'artifact', artifactId: 'art_1', version: 1.5, note: 'n'.repeat(250) }
  const { attachments, clientId } = must(cleanMessage({ attachments: [artifact], clientId: 'short' }))
  expect(attachments).toEqual([{ kind: 'artifact', artifactId: 'art_1', note: 'n'.repeat(200) }])
  expect(clientId).toMatch(/^[\w-]{36}$/)
})

test('an older service has no team, and a page is asked for as it can be', async () => {
  const { ask } = await people()
  // Every route answers like this from now on, as a service does that has never heard of teams.
  const seen = await strangeService(() => ({
    status: 404,
    body: JSON.stringify({ error: { code: 'not_found', message: 'Route GET /team doesn’t exist.' } }),
  }))
  const unsupported = { error: { code: 'team_unsupported' } }
  expect(await ask('team:overview')).toMatchObject(unsupported)
  expect(await ask('team:send', 'cnv_1', said('1', 'Hello'))).toMatchObject(unsupported)
  // Typing is only a hint, so its failure isn't reported to the window.
  expect(await ask('team:typing', 'cnv_1')).toBeUndefined()
  // Forgets the requests made so far, so that the list below holds only those for pages.
  seen.length = 0
  // A limit is brought into the range from 1 to 100, and 2.5, which isn't whole, becomes 50.
  // `before` wins over `after` unless it is malformed: "b&a" is dropped, so `after` is used.
  const queries = [
    { limit: 0 },
    { limit: 500, before: 'b', after: 'a' },
    { limit: 2.5, before: 'b&a', after: 'a' },
  ]
  for (const query of queries) expect(await ask('team:messages', 'cnv_1', query)).toMatchObject(unsupported)
  expect(seen.map(({ path }) => path.split('?')[1])).toEqual([
    'limit=1',
    'limit=100&before=b',
    'limit=50&after=a',
  ])
})
