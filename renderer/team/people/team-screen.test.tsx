/*
 * Renders the whole app at the team's screen, in a real browser page, and checks what a user can
 * see and do there. The main process is played by a fake bridge: answers are set per channel,
 * calls are recorded, and events are pushed by hand. Each test starts from the example team; some
 * replace single answers, either before rendering or midway, when the next request should turn out
 * differently. The router is shared by the app and the tests, so a test can both read where a
 * click led and move elsewhere itself.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { memberOf as invitedOf } from '../../settings/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import {
  MEMBERS,
  memberOf,
  overviewOf,
  projectOf,
  TIDEWATCH,
  WAREHOUSE,
  workOn,
  YOU,
} from '../common/for-tests'
import { exampleTeam, WITH_JONAS } from '../messages/for-tests'

/**
 * These locators are looked up anew each time they are used, so they can be defined before
 * anything is rendered.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name })
const members = page.getByRole('table', { name: 'Members' })
const map = page.getByRole('table', { name: 'Projects by stage' })
const row = (name: string) => members.getByRole('row', { name })
/** The screen there is loaded when it is first opened. */
const expectPath = (path: string) =>
  expect.poll(() => router.state.location.pathname + router.state.location.search).toBe(path)

// Sets the answers before the app is rendered, since the app asks for them as soon as it starts. A
// test that needs others lays them over these.
beforeEach(() => openProjectScreen('/team', exampleTeam().answers))

// Covers the three ways off this screen: a stage in the map, “Open” for a member's work and “Chat”
// for the member.
test('shows who is on what, and leads there', async () => {
  await render(<App />)
  await expect.element(page.getByRole('group', { name: '3 active now' })).toBeVisible()
  await expect.element(row('Jonas Weber')).toHaveTextContent(/Active.*Warehouse.*08 · Deploy.*Failed.*now/)
  // Somebody who is offline and on nothing has dashes in place of project and stage, and there is
  // nothing to open.
  await expect.element(row('Tomas')).toHaveTextContent(/Offline—+/)
  // The signed-in user is listed too, but can't chat with themselves.
  await expect.element(row('Ines Moreau').getByRole('button', { name: 'Chat' })).toBeDisabled()
  await expect.element(row('Tomas').getByRole('button', { name: 'Open' })).toBeDisabled()
  await expectAccessible()

  // The name is the full label of a map cell: project, stage number and name, standing, members.
  await button('Tidewatch · 02 Features · Needs review · Ines Moreau').click()
  await expectPath('/pipeline/stage/2')
  await router.navigate('/team')
  await row('Aiko Tanaka').getByRole('button', { name: 'Open' }).click()
  await expectPath('/pipeline')
  await router.navigate('/team')
  await row('Jonas Weber').getByRole('button', { name: 'Chat' }).click()
  // The screen navigates with the member's id in the query; the path expected here is that of the
  // conversation with him.
  await expectPath(`/team/messages/${WITH_JONAS.id}`)
})

test('is searched, sorted and narrowed to a project', async () => {
  await render(<App />)
  // Row 0 is the table's head, so the first member is row 1.
  const first = members.getByRole('row').nth(1)
  await expect.element(first).toHaveTextContent('Ines Moreau (you)')
  // The button is named after the order in force, which is by activity at first. Clicking it
  // changes the order, and another member comes first.
  await button('Sorted by last activity').click()
  await expect.element(first).toHaveTextContent('Aiko Tanaka')
  const search = page.getByRole('searchbox', { name: 'Search members' })
  // The spaces around the word are missing from the message expected below.
  await search.fill(' nobody ')
  await expect.element(page.getByText('No members match “nobody”.')).toBeVisible()
  await search.fill('')
  await button('All projects').click()
  // Choosing a project narrows both tables: nobody is left among the members, and the map keeps
  // the one project.
  await page.getByRole('menuitem', { name: 'Field Ops' }).click()
  await expect.element(page.getByText('Nobody works on this project right now.')).toBeVisible()
  await expect.element(map.getByRole('row').nth(1)).toHaveTextContent('Field Ops')
  // The head and the one project.
  expect(map.getByRole('row').elements()).toHaveLength(2)
})

// Builds a team at the edges of the map: a stage number beyond the usual ten, a gap before it,
// more people on a stage than there is room for, and an id that belongs to nobody.
test('the map gives each stage its place, however many there are and whoever is on them', async () => {
  const long = projectOf('Long')
  // Adds a twelfth stage to the usual ones but no eleventh, so this project has a hole in column
  // 11.
  const stages = [...long.stages, { ...long.stages[9]!, number: 12, name: 'Handover' }]
  const crowd = ['Ana', 'Bo', 'Cem', 'Dag', 'Eli'].map(name =>
    memberOf(name, { work: workOn(TIDEWATCH, 1, 'Here') }),
  )
  const overview = overviewOf(crowd, [TIDEWATCH, { ...long, stages }])
  // An id without a member, as when somebody has left. It may neither break the cell nor be
  // counted.
  overview.projects[0]!.stages[0]!.memberIds.push('mbr_gone')
  answer({ 'team:overview': () => ok(overview) })
  await render(<App />)
  await expect.element(page.getByText('across the 12 stages')).toBeVisible()
  // The label names all five, though only three get an avatar, and leaves out the unknown id.
  await expect.element(button('Tidewatch · 01 Premise / Need · Done · Ana, Bo, Cem, Dag, Eli')).toBeVisible()
  // Five known members less three avatars. Had the unknown id been counted, this would be “+3”.
  await expect.element(map.getByRole('row').nth(1).getByRole('cell').first()).toHaveTextContent('+2')
  // The project's name is a row header and not a cell, so cell 0 is stage 1 and cell 10 is stage
  // 11.
  const cells = map.getByRole('row').nth(2).getByRole('cell')
  await expect.element(cells.nth(10)).toBeEmptyDOMElement()
  await cells.nth(11).getByRole('button', { name: 'Handover' }).click()
  await expectPath('/pipeline/stage/12')
})

// Goes through one dialog in three attempts: blank, refused and accepted. What was typed has to
// survive the refusal.
test('an invite is corrected until it goes out, and then the team is read again', async () => {
  await render(<App />)
  await button('Invite member').first().click()
  const dialog = page.getByRole('dialog', { name: 'Invite member' })
  await expect.element(dialog.getByRole('textbox')).toHaveFocus()
  // Spaces alone don't count as an address, so nothing may be sent.
  await userEvent.keyboard('  {Enter}')
  expect(callsOf('workspace:invite')).toEqual([])
  answer({ 'workspace:invite': () => refused('“rui” isn’t an e-mail address.', 'validation_failed') })
  await userEvent.keyboard('rui{Enter}')
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('“rui” isn’t an e-mail address.')
  await dialog.getByRole('combobox', { name: 'Role' }).selectOptions('reviewer')
  await expect.element(dialog).toHaveTextContent('Sees and comments; can’t start, approve or deploy.')
  await expectAccessible()

  // With a time in this field the invite has gone out by mail, and a message is all that follows.
  // The next test covers null.
  const rui = invitedOf('mbr_rui', 'Rui', { inviteEmailedAt: '2026-03-05T14:07:00.000Z' })
  answer({ 'workspace:invite': () => ok([rui]) })
  // Counted before sending, because the overview has already been read at least once. Only a
  // higher count afterwards proves that it was read again.
  const asked = callsOf('team:overview').length
  await dialog.getByRole('button', { name: 'Send invite' }).click()
  await expect
    .element(page.getByRole('status').filter({ hasText: 'Invited rui@halden.example as Reviewer.' }))
    .toBeVisible()
  // The two spaces come from the first attempt: the field kept them, and the text is sent just as
  // it was typed.
  expect(callsOf('workspace:invite').at(-1)).toEqual(['  rui', 'reviewer'])
  await expect.poll(() => callsOf('team:overview').length).toBeGreaterThan(asked)
  await button('Dismiss').click()
  await expect.element(page.getByText('Invited rui')).not.toBeInTheDocument()
})

// When the invite wasn't mailed, a second dialog offers its text to copy, and the message comes
// once that is closed.
test('an invite that no mail brings is copied on the spot', async () => {
  const rui = invitedOf('mbr_rui', 'Rui', { inviteEmailedAt: null })
  // Replaced so that the test neither needs permission for the clipboard nor changes the real one.
  // It is restored even if the test fails.
  const letter = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  onTestFinished(() => letter.mockRestore())
  // The letter is given out only for the invited member's id, so asking with a wrong one would
  // fail the test.
  answer({
    'workspace:invite': () => ok([rui]),
    'workspace:letter': id => (id === rui.id ? ok({ text: 'Welcome, Rui' }) : refused('Who?')),
  })
  await render(<App />)
  await button('Invite member').first().click()
  await page.getByLabelText('E-mail addresses').fill('rui@halden.example')
  await button('Send invite').click()
  const dialog = page.getByRole('dialog', { name: 'Pass the invite on' })
  await dialog.getByRole('button', { name: 'Copy invite: rui@halden.example' }).click()
  await expect.element(dialog.getByText('Copied')).toBeVisible()
  expect(letter.mock.calls).toEqual([['Welcome, Rui']])
  await expectAccessible()
  await dialog.getByRole('button', { name: 'Done' }).click()
  const told = page.getByRole('status').filter({ hasText: 'Invited rui@halden.example' })
  await expect.element(told).toHaveTextContent(/valid for 7 days\.$/)
})

// Combines two conditions: a workspace with one member and no projects, and a user who may not
// manage members.
test('who is alone is asked to invite, if they may', async () => {
  const { permissions, ...more } = me()
  answer({
    'team:overview': () => ok(overviewOf([YOU], [])),
    'workspace:resolve': () =>
      ok({ status: 'ready', me: { ...more, permissions: { ...permissions, canManageMembers: false } } }),
  })
  await render(<App />)
  await expect.element(page.getByText('You’re the only one here')).toBeVisible()
  await expect.element(page.getByText('No projects yet.')).toBeVisible()
  const invites = button('Invite member')
  await expect.element(invites.first()).toHaveAttribute('title', 'Only admins invite members.')
  // There are several such buttons, in the page's actions and in the empty state, and none may be
  // open to this user.
  for (const each of invites.elements()) expect(each).toBeDisabled()
  // A search puts the invitation away, since an empty result would then be due to the query.
  await page.getByRole('searchbox').fill('x')
  await expect.element(page.getByText('You’re the only one here')).not.toBeInTheDocument()
})

// Follows the screen through a first answer that fails, a retry that works, a later refresh that
// fails and the loss of the connection.
test('a service without a team says so, and what was shown stays when it is away', async () => {
  answer({ 'team:overview': () => refused('Update the API.', 'team_unsupported') })
  await render(<App />)
  await expect.element(page.getByRole('heading', { name: 'Team isn’t available yet' })).toBeVisible()
  answer({ 'team:overview': () => ok(overviewOf(MEMBERS, [WAREHOUSE])) })
  await button('Try again').click()
  await expect.element(members).toBeVisible()
  await expect.element(page.getByText(/^Live · updated/)).toBeVisible()
  // From here on each request fails. Leaving the screen and coming back has to show the members
  // from the earlier answer, with the failure told beside them.
  answer({ 'team:overview': () => refused('It is away.', 'network_error') })
  await router.navigate('/projects')
  await expect.element(members).not.toBeInTheDocument()
  await router.navigate('/team')
  await expect.element(page.getByTitle('It is away.')).toHaveTextContent('Couldn’t refresh — retrying')
  await expect.element(members).toBeVisible()
  // Being offline is told in other words than a failed refresh, though the last request has failed
  // as well.
  push('connectivity:changed', { online: false, since: 0, nextCheckAt: null, checking: false })
  await expect.element(page.getByText('Offline · news comes when you reconnect')).toBeVisible()
})
