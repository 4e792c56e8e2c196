/*
 * Runs the whole application in a browser against a fake bridge, and checks the inbox, where its
 * notifications lead, and the settings for them. Most tests set the answers of the bridge first,
 * render the App, act through roles and visible names, and then read the screen, the router or the
 * recorded calls. The fakes keep a list or preferences of their own, so that a change made on the
 * screen comes back in the next answer. The last tests need no screen: they call the functions of
 * the list directly with a fixed time.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../ui/kit/tokens.css'
import type { InboxItem } from '../../main/team/records'
import { expectAccessible } from '../for-tests/accessibility'
import { answer, callsOf, push } from '../for-tests/fake-bridge'
import { HALDEN, me, workspace } from '../for-tests/people'
import { ok, openProjectScreen, refused } from '../for-tests/project-screen'
import { App } from '../ui/app/app'
import { router } from '../ui/app/router'
import { groupInbox, inboxCounts, inboxGroupOf, inboxMatches, liveUpdatedLabel } from './inbox-list'

/**
 * Counts back from the moment of the call, so ago(60 * 24 * 10) is ten days old whenever the tests
 * run.
 */
const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString()

/**
 * An unread notification from just now, in the workspace HALDEN. The overrides are spread last and
 * win over these values, so a test states just what matters to it.
 */
const item = (id: string, more: Partial<InboxItem> = {}): InboxItem => ({
  id,
  kind: 'pipeline',
  title: `Notice ${id}`,
  body: 'It happened.',
  meta: 'Tidewatch · Stage 02',
  createdAt: ago(0),
  read: false,
  tone: 'success',
  icon: 'circle-check',
  actionLabel: 'Open',
  actionIcon: 'arrow-right',
  open: { type: 'route', href: '/integrations' },
  workspaceId: HALDEN.id,
  ...more,
})

/**
 * Kept apart from the list since several tests use it alone. Its project and stage number are what
 * the opened page must show, and its body and meta are inherited from item, which the search test
 * relies on.
 */
const STAGE = item('stage', {
  title: 'Stage 02 completed — Features',
  open: {
    type: 'stage',
    projectId: 'prj_tidewatch',
    projectName: 'Tidewatch',
    repository: 'halden/tidewatch',
    stageNumber: 2,
    stageKind: 'features',
  },
})
/**
 * The numbers in the tests below rest on this list: four in total, three unread because “chat” is
 * read, one waiting, one tool. Three are from now and “token” is ten days old, which gives TODAY 3
 * and OLDER 1. The space in “cnv 1” is there to be encoded in the address. Adding an item here
 * means changing those numbers.
 */
const ITEMS = [
  item('quill', {
    kind: 'waiting_on_you',
    tone: 'warning',
    icon: 'hand',
    title: 'Quill is waiting on you',
    body: 'Which of the two gates in Sund does the first version know?',
    open: { type: 'route', href: '/agentic-team?talk=quill' },
  }),
  item('chat', {
    kind: 'team',
    icon: 'message-square',
    title: 'Aiko Tanaka · Tidewatch',
    read: true,
    open: { type: 'conversation', conversationId: 'cnv 1' },
  }),
  STAGE,
  item('token', { kind: 'tool', icon: 'unknown', createdAt: ago(60 * 24 * 10) }),
]

const row = (name: string | RegExp) => page.getByRole('listitem').filter({ hasText: name })

/**
 * The answers must be in place before the App is rendered, since it asks for the inbox as it
 * mounts.
 */
async function open(items: InboxItem[]) {
  let kept = items
  const readAll = (id?: string) => {
    // With an id, the other notifications pass unchanged; without one, the first test fails at
    // once and each becomes read.
    kept = kept.map(each => (id && each.id !== id ? each : { ...each, read: true }))
    return kept
  }
  await openProjectScreen('/notifications', {
    'notifications:get-inbox': () => kept,
    'notifications:mark-read': id => readAll(id),
    'notifications:mark-all-read': () => readAll(),
  })
  await render(<App />)
  // The live label is drawn once updatedAt is set, which happens together with the items. Waiting
  // for it means that the list has arrived.
  await expect.element(page.getByText(/^Live · updated/)).toBeVisible()
}

test('notices are filtered, searched for, followed live and marked as read', async () => {
  await open(ITEMS)
  const tab = (name: string) => page.getByRole('tab', { name, exact: true })
  // Name and count are neighbouring elements with no space between them, hence “TODAY3”.
  await expect.element(page.getByRole('region', { name: 'TODAY' })).toHaveTextContent(/^TODAY3/)
  await expect.element(page.getByRole('region', { name: 'OLDER' })).toHaveTextContent(/^OLDER1/)
  await expectAccessible()
  await tab('Waiting on you (1)').click()
  await expect.element(row('Quill')).toBeVisible()
  await expect.element(row('Aiko')).not.toBeInTheDocument()
  // No kind in the list belongs to this tab, so the inbox is filled but nothing matches, which
  // must give the other text than an empty inbox.
  await tab('Agents (0)').click()
  await expect.element(page.getByText('No matching notifications')).toBeVisible()
  await tab('All (4)').click()
  // Capitals and the spaces around the word must not matter.
  await page.getByRole('searchbox', { name: 'Search notifications' }).fill(' AIKO ')
  await expect.element(row('Quill')).not.toBeInTheDocument()
  // The pushed list replaces the old one while “All” and the search stay set. The new title
  // matches the search and is shown. Unread rises from 3 to 4 although the search hides most of
  // them, as the tabs count the whole inbox.
  push('notifications:inbox-changed', [item('new', { title: 'Aiko again' }), ...ITEMS])
  await expect.element(row('Aiko again')).toBeVisible()
  await expect.element(tab('Unread (4)')).toBeVisible()

  // The fake answers with its own list, which never held the pushed notification. The screen takes
  // that answer as the new list, and nothing unread is left.
  await page.getByRole('button', { name: 'Mark all as read' }).click()
  await expect.element(tab('Unread (0)')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Mark all as read' })).toBeDisabled()
})

// The last column holds the ids sent to be marked as read. It is empty for the conversation, which
// was read already and must not be marked again.
test.each([
  ['Quill is waiting on you', '/agentic-team?talk=quill', ['quill']],
  ['Aiko Tanaka · Tidewatch', '/team/messages/cnv%201', []],
  ['Stage 02 completed — Features', '/pipeline/stage/2', ['stage']],
])('“%s” leads to %s', async (title, place, read) => {
  await open(ITEMS)
  await page.getByRole('button', { name: `Open: ${title}` }).click()
  await expect.poll(() => router.state.location.pathname + router.state.location.search).toBe(place)
  expect(callsOf('notifications:mark-read').flat()).toEqual(read)
})

test('what is in another workspace is opened there, unless the user can’t go there now', async () => {
  const other = workspace('Northern Harbour')
  // Both workspaces are in the user's list whichever is current, so the row can give the other one
  // its name.
  const ready = (current = HALDEN) => ok({ status: 'ready', me: me(current, [HALDEN, other]) } as const)
  await open([{ ...STAGE, workspaceId: other.id }])
  answer({
    'workspace:resolve': () => ready(),
    'workspace:select': () => refused('Stage 06 is still running in this workspace.', 'work_running'),
  })
  // Makes the application resolve the workspace again, now with the answer set above. The next
  // line waits until the new list of workspaces has reached the row.
  push('workspace:access-lost')
  await expect.element(row('Tidewatch · Stage 02 · in Northern Harbour')).toBeVisible()
  const press = () => page.getByRole('button', { name: `Open: ${STAGE.title}` }).click()
  await press()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Stage 06 is still running')
  // Can be read without polling, because the alert has already shown that the refusal was dealt
  // with.
  expect(router.state.location.pathname).toBe('/notifications')

  answer({ 'workspace:select': () => ready(other) })
  await press()
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/2')
  await expect.element(page.getByRole('button', { name: 'Workspace Northern Harbour' })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Project Tidewatch' })).toBeVisible()
  // The refused attempt and the successful one each asked for the same workspace: a refusal
  // doesn't keep the user from trying again.
  expect(callsOf('workspace:select')).toEqual([[other.id], [other.id]])
})

test('an empty inbox says what would be there, and leads to the settings', async () => {
  await open([])
  await expect.element(page.getByText("You're all caught up")).toBeVisible()
  await expectAccessible()
  await page.getByRole('button', { name: 'Settings' }).click()
  await expect.element(page.getByRole('switch', { name: 'Desktop notifications' })).toBeVisible()
})

test('each switch of the settings changes itself alone, also when nobody keeps it', async () => {
  const { DEFAULT_NOTIFICATION_PREFS: defaults } = await import('../../main/core/bridge/notifications')
  // Sound is set here explicitly, so the check that its switch is off doesn't depend on the
  // defaults.
  let kept = { ...defaults, sound: false }
  await openProjectScreen('/settings/notifications', {
    'notifications:get-prefs': () => kept,
    'notifications:set-prefs': patch => {
      // Merges the patch as a real store would. A switch that sent more than its own key would
      // show in the recorded calls below.
      kept = { ...kept, ...patch }
      return kept
    },
  })
  await render(<App />)
  const knob = (name: string) => page.getByRole('switch', { name, exact: true })
  await expect.element(knob('Notification sound')).not.toBeChecked()
  expect(page.getByRole('switch').elements()).toHaveLength(13)
  await expectAccessible()
  await knob('Mentions').click()
  await knob('Deployments').click()
  await expect
    .poll(() => callsOf('notifications:set-prefs'))
    .toEqual([[{ mentions: false }], [{ deployments: false }]])
  await expect.element(knob('Mentions')).not.toBeChecked()
  // From here nothing is kept: the fake still holds mentions as false, yet the switch must go on
  // and stay on.
  answer({ 'notifications:set-prefs': () => Promise.reject(new Error('No disk.')) })
  await knob('Mentions').click()
  await expect.element(knob('Mentions')).toBeChecked()
})

/**
 * Thursday noon, 5 March 2026, in local time; months count from 0. The cases show that calendar
 * days decide and not hours: 23:59 on the 4th is YESTERDAY though only about twelve hours back. 27
 * February, six days back, is still LAST WEEK, and the 26th, seven days back, is OLDER. A date
 * ahead of the clock, such as the 9th, counts as TODAY.
 */
const NOON = new Date(2026, 2, 5, 12).getTime()
test.each<[Date, string]>([
  [new Date(2026, 2, 5, 0, 1), 'TODAY'],
  [new Date(2026, 2, 9), 'TODAY'],
  [new Date(2026, 2, 4, 23, 59), 'YESTERDAY'],
  [new Date(2026, 1, 27), 'LAST WEEK'],
  [new Date(2026, 1, 26), 'OLDER'],
])('what happened on %s stands under %s', (at, group) => {
  expect(inboxGroupOf(at.toISOString(), NOON)).toBe(group)
  // The group is expected in first place, so groups without notifications must be left out of the
  // result.
  expect(groupInbox([item('a', { createdAt: at.toISOString() })], NOON)[0]?.label).toBe(group)
})

test('words and numbers of the list', () => {
  // A date that can't be read doesn't throw, but puts the notification at the end of the list.
  expect(inboxGroupOf('some day', NOON)).toBe('OLDER')
  expect(inboxCounts(ITEMS)).toEqual({ all: 4, unread: 3, waiting: 1, agents: 0, tools: 1 })
  expect(inboxMatches(STAGE, 'all', ' ')).toBe(true)
  // The words run from the end of the body, “It happened.”, into the meta, “Tidewatch · Stage 02”.
  // The search must therefore see the two as one text, joined by a space.
  expect(inboxMatches(STAGE, 'all', 'happened. tidewatch')).toBe(true)
  // Seconds are rounded: 1.4 s becomes 1 and reads “just now”, 1.6 s becomes 2. Minutes begin at
  // exactly 60 s.
  const labels = [1400, 1600, 59_000, 60_000, 7_200_000].map(past => liveUpdatedLabel(NOON - past, NOON))
  expect(labels.map(label => label.replace('Live · updated ', ''))).toEqual([
    'just now',
    '2s ago',
    '59s ago',
    '1m ago',
    '2h ago',
  ])
})
