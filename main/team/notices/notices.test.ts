/*
 * Runs the notices end to end: `tell`, the teammates' notices and the bridge's channels act on a
 * fake shell whose files lie in a fresh temporary folder, and the tests look at what reached the
 * inbox, the desktop and the window. Most tests begin with `setUp` and build their news from one
 * finished stage. The tables at the end call `cleanInbox` and `clip` directly. The ids already
 * told are state of the module `tell.ts`, not of that folder, so a test that takes an id of an
 * earlier test may find it told already.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { neighbours } from '../../agents/neighbours'
import type { Requests } from '../../core/bridge/channels'
import { config, loadConfig, setConfig } from '../../core/config'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { setShell } from '../../core/shell'
import { inWorkspace } from '../../session'
import { sessionChanged } from '../../session/id-token'
import type { StageStatus } from '../../session/records'
import type { InboxItem } from '../records'
import { type News, notifyTeammateReply, registerNotices, tell } from '.'
import { cleanInbox, settleStages } from './inbox'
import { cleanPrefs } from './preferences'
import { clip } from './words'

/**
 * Gives a test its own user-data folder, shell, config and window. The config is set anew here
 * because a test may change it for the whole process, as the one about test mode does. The window
 * matters too: without one that is alive, `tell` pushes no sound, and a message's desktop notice
 * wouldn't be silent.
 */
function setUp() {
  const userData = mkdtempSync(join(tmpdir(), 'notices-'))
  onTestFinished(() => rmSync(userData, { recursive: true }))
  const shell = fakeShell(userData)
  setShell(shell)
  setConfig(loadConfig({}))
  registerNotices()
  const window = shell.windows.create()
  const ask = <C extends keyof Requests>(channel: C, ...args: Parameters<Requests[C]>) =>
    shell.ask(channel, ...args) as Promise<ReturnType<Requests[C]>>
  const file = (name: string) => join(userData, name)
  const pushes = (channel: string) =>
    window.pushed.filter(([name]) => name === channel).map(([, value]) => value)
  return { shell, window, ask, file, pushes }
}

/**
 * Stages count from 1, so `stageNumber: 3` is looked up at index 2 of a card's `stageStatuses`.
 */
const STAGE = {
  type: 'stage',
  projectId: 'prj_1',
  projectName: 'Shop',
  repository: null,
  stageNumber: 3,
  stageKind: 'visual_identity',
} as const
/**
 * Has no id unless `more` brings one, so two calls make two entries with random ids. `more`
 * replaces whole keys: who changes one part of `inbox` has to spread the rest of it, as `message`
 * does.
 */
const news = (more: Partial<News> = {}): News => ({
  pref: 'stageCompleted',
  title: 'Stage 03 completed',
  body: 'Shop — the stage finished successfully.',
  inbox: {
    kind: 'pipeline',
    meta: 'Shop · Stage 03',
    tone: 'success',
    icon: 'circle-check',
    actionLabel: 'Open',
    actionIcon: 'arrow-right',
    open: STAGE,
  },
  ...more,
})
/**
 * The target's type `conversation` is what makes `tell` treat this as a message; the pref alone
 * wouldn't.
 */
const message = (id: string): News => {
  const { inbox } = news()
  const open = { type: 'conversation', conversationId: id } as const
  return news({ pref: 'teamMessages', title: 'Ana', body: 'Hello', inbox: { ...inbox, open } })
}

test('a notice is in the inbox and on the desktop, and a press on it opens what it is about', async () => {
  const { shell, window, ask, pushes } = setUp()
  expect(tell(news({ id: 'one' }))).toBe(true)
  expect(tell(news({ id: 'one' }))).toBe(false)
  tell(message('cnv_1'))
  const inbox = await ask('notifications:get-inbox')
  expect(inbox.map(({ title, read }) => [title, read])).toEqual([
    ['Ana', false],
    ['Stage 03 completed', false],
  ])
  expect(pushes('notifications:inbox-changed').at(-1)).toEqual(inbox)
  // The window has a sound of its own for messages.
  expect(shell.notices.shown).toMatchObject([
    { silent: false },
    { title: 'Ana', body: 'Hello', silent: true },
  ])
  // One push for two notices: the stage's desktop notice was shown with its own sound, so the
  // window is asked to play for the message alone.
  expect(pushes('notifications:team-message')).toEqual([{ conversationIds: ['cnv_1'] }])

  window.state.minimized = true
  for (const notice of shell.notices.shown) notice.emit('click')
  await vi.waitFor(() =>
    expect(pushes('notifications:open-conversation')).toEqual([{ conversationId: 'cnv_1' }]),
  )
  const { projectId, projectName, stageNumber, stageKind } = STAGE
  expect(pushes('notifications:open-stage')).toEqual([{ projectId, projectName, stageNumber, stageKind }])
  expect(window.state).toMatchObject({ minimized: false, focused: true })
})

// The click comes after `inWorkspace` has returned, so the id that reaches the window must be the
// one stored when the entry was recorded.
test('a notice knows its workspace, whichever the user has gone to since', async () => {
  const { shell, ask, pushes } = setUp()
  inWorkspace('wks_halden', () => tell(news()))
  expect(await ask('notifications:get-inbox')).toMatchObject([{ workspaceId: 'wks_halden' }])
  shell.notices.shown[0]!.emit('click')
  await vi.waitFor(() =>
    expect(pushes('notifications:open-stage')).toMatchObject([{ workspaceId: 'wks_halden' }]),
  )
})

// `shown` lists the `silent` flag of the desktop notices, and `sounds` counts the pushes that make
// the window play. With `desktop` off the sound moves to the window, hence 1. `deployments` is a
// switch this news doesn't name, so turning it off changes nothing.
test.each([
  [{ desktop: false }, { inbox: 1, shown: [], sounds: 1 }],
  [{ sound: false }, { inbox: 1, shown: [true], sounds: 0 }],
  [
    { desktop: false, sound: false },
    { inbox: 1, shown: [], sounds: 0 },
  ],
  [{ stageCompleted: false }, { inbox: 0, shown: [], sounds: 0 }],
  [{ deployments: false }, { inbox: 1, shown: [false], sounds: 0 }],
])('with %o a finished stage is told accordingly', async (prefs, expected) => {
  const { shell, ask, pushes } = setUp()
  await ask('notifications:set-prefs', prefs)
  tell(news())
  expect({
    inbox: (await ask('notifications:get-inbox')).length,
    shown: shell.notices.shown.map(({ silent }) => silent),
    sounds: pushes('notifications:team-message').length,
  }).toEqual(expected)
})

// `stageCompleted` is off, but `find(prefers)` goes on to `deployments`, which then also decides
// about the desktop. Of the two notices told without support, just the first leads to a warning.
test('of several switches one is enough, and where no notices can be shown the inbox still has them', async () => {
  const { shell, ask } = setUp()
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warned.mockRestore())
  await ask('notifications:set-prefs', { stageCompleted: false })
  tell(news({ pref: ['stageCompleted', 'deployments'] }))
  expect(shell.notices.shown).toHaveLength(1)
  shell.notices.shown[0]!.emit('failed')
  shell.notices.supported = false
  tell(news({ pref: 'deployments' }))
  tell(news({ pref: 'deployments' }))
  expect(await ask('notifications:get-inbox')).toHaveLength(3)
  expect(warned.mock.calls.flat()).toEqual([
    '[plovin] The system refused the notification for stage 3: unknown error',
    '[plovin] System notifications aren’t available here; pipeline stage completions won’t be announced.',
  ])
})

// 202 entries are told, n0 to n201. The newest stands in front and the list is cut at 200, so n0
// and n1 are gone and n2 is the last.
test('entries are marked as read, the oldest fall off, and another user finds none', async () => {
  const { ask, file, pushes } = setUp()
  for (let count = 0; count < 202; count++) tell(news({ id: `n${count}` }))
  const inbox = await ask('notifications:get-inbox')
  expect([inbox.length, inbox[0]!.id, inbox.at(-1)!.id]).toEqual([200, 'n201', 'n2'])
  const saved = () => JSON.parse(readFileSync(file('notification-inbox.json'), 'utf8')) as InboxItem[]
  expect(saved()).toEqual(inbox)

  // Counts pushes from here on, to prove that calls without effect save nothing. Marking n200 and
  // marking all push 200 entries each, and the first sign-out pushes an empty list. The repeated
  // calls, the unknown id and the second sign-out push nothing.
  const before = pushes('notifications:inbox-changed').length
  expect((await ask('notifications:mark-read', 'n200'))[1]).toMatchObject({ id: 'n200', read: true })
  await ask('notifications:mark-read', 'n200')
  await ask('notifications:mark-read', 'unknown')
  expect((await ask('notifications:mark-all-read')).every(({ read }) => read)).toBe(true)
  await ask('notifications:mark-all-read')
  sessionChanged()
  sessionChanged()
  expect(
    pushes('notifications:inbox-changed')
      .slice(before)
      .map(items => (items as []).length),
  ).toEqual([200, 200, 0])
  expect(saved()).toEqual([])
  // n200 was told before, so this succeeds only because the change of session also emptied the set
  // of told ids.
  expect(tell(news({ id: 'n200' }))).toBe(true)
})

// The columns are the statuses during which the notice still waits, the stage's status now (null:
// its project isn't among the cards), and what holds once the notice is no longer fresh.
test.each<[string, StageStatus[], StageStatus | null, 'waits' | 'over']>([
  ['a review', ['needs_review'], 'needs_review', 'waits'],
  ['a review that a colleague has given', ['needs_review'], 'done', 'over'],
  ['a review that has led to more work', ['needs_review'], 'running', 'over'],
  ['a question', ['running'], 'running', 'waits'],
  ['a stage that only a person can begin', ['not_started', 'queued'], 'not_started', 'waits'],
  ['a stage that somebody has begun', ['not_started', 'queued'], 'running', 'over'],
  ['a project that was deleted', ['needs_review'], null, 'over'],
])('in the inbox, %s: %s, now %s, %s', async (_, waitsWhile, status, standing) => {
  const { ask } = setUp()
  const { inbox } = news()
  const notice = news({ pref: 'waitingOnYou', inbox: { ...inbox, kind: 'waiting_on_you', waitsWhile } })
  // Told in the same workspace that `settleStages` gets below. A missing project counts as deleted
  // only if the two ids agree.
  inWorkspace('wks_halden', () => tell(notice))
  const cards = status ? [{ id: 'prj_1', stageStatuses: ['done', 'done', status] as StageStatus[] }] : []
  const waits = async () => {
    settleStages(cards, 'wks_halden')
    return (await ask('notifications:get-inbox')).map(({ kind, read }) => kind === 'waiting_on_you' && !read)
  }
  // The list may be older than the notice.
  expect(await waits()).toEqual([status !== 'done'])
  // A minute exceeds the 10 seconds during which an entry counts as just told. Before that, `done`
  // alone ends a wait, since it is checked ahead of the age; from now on a status outside
  // `waitsWhile` or a missing project does so too.
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  onTestFinished(() => later.mockRestore())
  expect(await waits()).toEqual([standing === 'waits'])
})

test('preferences outlive what the file or the screen gets wrong', async () => {
  const { ask, file } = setUp()
  writeFileSync(file('notification-prefs.json'), '{"sound":false,"desktop":"no","other":1}')
  const prefs = await ask('notifications:get-prefs')
  expect(Object.entries(prefs).filter(([, on]) => !on)).toEqual([['sound', false]])
  expect(Object.keys(prefs)).toHaveLength(13)
  await ask('notifications:set-prefs', { teamMessages: false })
  // A string spreads into the keys 0 to 4, which `cleanPrefs` ignores, so the stored choices stay.
  expect(await ask('notifications:set-prefs', 'sound' as never)).toEqual({ ...prefs, teamMessages: false })
  // The wrong value first replaces the stored `false` and is then cleaned to the default, `true`.
  // That is why the result equals `prefs` again, and not the choice made before.
  expect(await ask('notifications:set-prefs', { teamMessages: 'no' } as never)).toEqual(prefs)
  expect(readFileSync(file('notification-prefs.json'), 'utf8')).toBe(`${JSON.stringify(prefs, null, 2)}\n`)
  expect(cleanPrefs([1])).toEqual(cleanPrefs(null))
})

// `registerNotices` hands `recordFallback` to the agents, and it writes to the inbox without
// `tell`. So the desktop stays empty, while the switch still decides whether an entry is made.
test('an agent’s limit is kept in the inbox, for those who want to hear of it', async () => {
  const { shell, ask } = setUp()
  const { recordFallback } = neighbours()
  expect(recordFallback({ from: 'claude_code', product: 'Claude Code' })).toBe(true)
  expect(await ask('notifications:get-inbox')).toMatchObject([
    { title: 'Claude Code limit reached', meta: 'Workspace · Claude Code', open: { href: '/integrations' } },
  ])
  expect(shell.notices.shown).toEqual([])
  await ask('notifications:set-prefs', { harnessFallback: false })
  expect(recordFallback({ from: 'claude_code', product: 'Claude Code' })).toBe(false)
})

// The reply is held back when the window in front has an address ending in this teammate's talk.
// Another teammate's id or a window without focus is enough for it to be told.
test('a reply is no news for who has the talk before their eyes', () => {
  const { window } = setUp()
  const quill = { id: 'mate_quill', name: 'Quill', roleTitle: 'Product lead' }
  window.state.focused = true
  Object.assign(window, { url: 'https://plovin.invalid/index.html#/agentic-team?talk=mate_quill' })
  expect(notifyTeammateReply(quill, 'It is your call.')).toBe(false)
  expect(notifyTeammateReply({ ...quill, id: 'mate_iris' }, 'Two screens are new.')).toBe(true)
  window.state.focused = false
  expect(notifyTeammateReply(quill, 'It is your call.')).toBe(true)
})

test('in test mode nothing is told, unless the test is about that', () => {
  setUp()
  setConfig({ ...config(), watchesTeam: false })
  expect(tell(news())).toBe(false)
})

/**
 * `read` is true here so that the fallback to `false` can be seen when the stored mark is invalid.
 */
const ITEM: InboxItem = {
  id: 'a',
  title: 'T',
  body: 'B',
  createdAt: '2026-03-05T10:00:00.000Z',
  read: true,
  workspaceId: 'wks_halden',
  ...news().inbox,
}
// Null in the last column means that the entry is dropped. Fields with a fallback, such as `read`,
// `workspaceId` and a stage's names, are repaired; a wrong date, tone, id or target costs the
// whole entry.
test.each<[string, unknown, unknown]>([
  ['a good entry', ITEM, ITEM],
  ['more than is known', { ...ITEM, more: 1 }, ITEM],
  ['an entry of no workspace', { ...ITEM, workspaceId: undefined }, { ...ITEM, workspaceId: null }],
  ['a mark that is none', { ...ITEM, read: 'yes' }, { ...ITEM, read: false }],
  [
    'a stage without its project’s name',
    { ...ITEM, open: { type: 'stage', projectId: 'p', stageNumber: 1 } },
    {
      ...ITEM,
      open: {
        type: 'stage',
        projectId: 'p',
        stageNumber: 1,
        projectName: null,
        repository: null,
        stageKind: null,
      },
    },
  ],
  ['no date', { ...ITEM, createdAt: 'yesterday' }, null],
  ['another tone', { ...ITEM, tone: 'pink' }, null],
  ['an address outside', { ...ITEM, open: { type: 'route', href: 'https://example.com' } }, null],
  ['an id like a path', { ...ITEM, id: '../a' }, null],
  ['nothing', null, null],
])('of a stored inbox, %s', (_, stored, kept) => {
  // The good entry behind the stored one shows that a bad entry doesn't take its neighbours with
  // it.
  expect(cleanInbox([stored, ITEM])).toEqual(kept ? [kept, ITEM] : [ITEM])
})

// The limit of 180 includes the ellipsis: 300 letters become 179 and "…". In the last case the cut
// after 179 units falls inside the emoji, which takes two; its first half is removed, and 178
// letters remain.
test.each([
  ['  two\n words ', 'two words'],
  ['a\u202Egnp.exe', 'agnp.exe'],
  ['x'.repeat(180), 'x'.repeat(180)],
  ['x'.repeat(300), `${'x'.repeat(179)}…`],
  [`${'x'.repeat(178)}👩 and more`, `${'x'.repeat(178)}…`],
])('%j stands in a notice as %j', (text, shown) => expect(clip(text)).toBe(shown))
