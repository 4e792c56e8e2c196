/*
 * Runs the whole app in a browser against a fake bridge and checks the workspace settings as a
 * user meets them: by roles, labels and visible words. A test first lays down what the bridge
 * answers, then renders the app and acts on it. Later calls of `answer` change single replies
 * midway, so that a refusal can be followed by a success on the same screen. `callsOf` shows what
 * was really sent to the bridge, or that nothing was.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { HALDEN, me } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { MEMBERS, memberOf, workspaceAnswers } from '../for-tests'

/**
 * `exact` matters for names given as strings: without it, a part of a longer button name would
 * match too.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * A row's accessible name is the member's whole e-mail, so tests can use just the part before the
 * @.
 */
const row = (name: string) => page.getByRole('row', { name: `${name}@halden.example` })

/**
 * The given answers are spread last and so replace the usual ones. It waits for the table of
 * privileges, which admins and others both see, but which needs the roles to have loaded.
 */
async function open(answers: Parameters<typeof answer>[0] = {}) {
  await openProjectScreen('/settings', { ...workspaceAnswers(), ...answers })
  await render(<App />)
  await expect.element(page.getByRole('table', { name: 'Privileges' })).toBeVisible()
}

test('members stand in the order they came, each with their state and what can be done', async () => {
  await open()
  // The test opened `/settings`, so this also checks that it leads on to the workspace's page.
  expect(router.state.location.pathname).toBe('/settings/workspace')
  await expect.element(page.getByRole('table', { name: 'Members' })).toBeVisible()
  // Read straight from the DOM because the order of the rows is what counts. Such a read doesn't
  // wait, so the table has to be visible first.
  const rows = [...document.querySelectorAll('table[aria-label=Members] tbody tr')]
  expect(rows.map(each => each.ariaLabel?.split('@')[0])).toEqual([
    'ines',
    'tomas',
    'jo',
    'otto',
    'lena',
    'rui',
  ])
  // `jo` has limited access, so an end date takes the place of "Active". The pattern leaves the
  // date itself open.
  for (const [name, state] of [
    ['ines', 'Active'],
    ['jo', /^Until \w{3} \d+, \d\d:\d\d$/],
    ['otto', 'Deactivated'],
    ['lena', 'Invite expired'],
    ['rui', 'Invite pending'],
  ] as const) {
    await expect.element(row(name).getByText(state)).toBeVisible()
  }
  // `elements()` looks once and doesn't retry. It comes after the awaited checks above, when the
  // rows are known to be there.
  expect(row('ines').getByRole('button').elements()).toEqual([])
  expect(row('jo').getByRole('button').elements()).toEqual([])
  await expect.element(row('lena').getByTitle('Resend the invite (expires already)')).toBeVisible()
  // Days are rounded up: with five and a half days left, `Math.ceil` gives 6.
  await expect.element(row('rui').getByTitle('Resend the invite (expires in 6 days)')).toBeVisible()
  await expectAccessible()
})

test('a refused invite stays for correction, a sent one says who got no mail', async () => {
  // The bridge refuses the request as a whole although one invite went out, so the screen has to
  // treat it as failed and keep both addresses.
  await open({ 'workspace:invite': () => refused('Invited 1; bo@x.example: Not now.') })
  // The click only moves the focus to the input; the typing in the next step relies on that.
  await button('Invite member').click()
  await userEvent.keyboard('ana@x.example, bo@x.example{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Invited 1; bo@x.example: Not now.')
  const box = page.getByRole('textbox', { name: 'E-mails to invite' })
  await expect.element(box).toHaveValue('ana@x.example, bo@x.example')

  // `ana` gets a time in `inviteEmailedAt` and `bo` is given none, which is what splits the two in
  // the notice below.
  const ana = memberOf('mbr_ana', 'Ana', {
    email: 'ana@x.example',
    inviteEmailedAt: '2026-03-05T14:07:00.000Z',
  })
  const bo = memberOf('mbr_bo', 'Bo', { email: 'bo@x.example' })
  // The list needs a new answer as well, since it is loaded again after the invite. The row for
  // `ana` further down comes from there.
  answer({ 'workspace:invite': () => ok([ana, bo]), 'workspace:members': () => ok([...MEMBERS, ana, bo]) })
  await button('Send invite').click()
  await expect
    .element(
      page.getByText(
        'Invited ana@x.example, bo@x.example as Product builder. The invite is valid for 7 days. We e-mailed it to ana@x.example. No e-mail went out to bo@x.example: copy the invite under Settings → Workspace → Members, and pass it on.',
      ),
    )
    .toBeVisible()
  await expect.element(box).toHaveValue('')
  await expect.element(page.getByRole('row', { name: 'ana@x.example' })).toBeVisible()
  // A refused letter is returned before anything is written to the clipboard, and its message goes
  // to the alert.
  answer({ 'workspace:letter': () => refused('This invite has expired. Send it again first.') })
  await button('Copy the invite to rui@halden.example').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('This invite has expired.')
})

// The member that `set-role` answers with isn't used for the notice: its words come from the row
// that was clicked and the role that was picked.
test('roles change and members go, when the service agrees', async () => {
  await open({
    'workspace:set-role': () => ok(MEMBERS[1]!),
    'workspace:remove-member': () => refused('A workspace needs an admin.'),
  })
  await button('Role of tomas@halden.example: Reviewer').click()
  await page.getByRole('menuitem', { name: 'Admin' }).click()
  await expect.element(page.getByText('Tomas Albuquerque de Vasconcelos is now Admin.')).toBeVisible()
  expect(callsOf('workspace:set-role')).toEqual([['mbr_tomas', 'admin']])

  await button('Actions for otto@halden.example').click()
  await page.getByRole('menuitem', { name: 'Remove from workspace' }).click()
  const dialog = page.getByRole('alertdialog', { name: 'Remove Otto Brandt?' })
  await dialog.getByRole('button', { name: 'Remove member' }).click()
  // Looked for inside the dialog, which proves that it stayed open after the refusal. The second
  // try then uses the same dialog.
  await expect.element(dialog.getByText('A workspace needs an admin.')).toBeVisible()
  answer({ 'workspace:remove-member': () => ok(null) })
  await dialog.getByRole('button', { name: 'Remove member' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
})

test('a new name shows everywhere', async () => {
  await open()
  const name = page.getByRole('textbox', { name: 'Workspace name' })
  await name.fill(' Halden Works ')
  await expect.element(button('Save changes')).toBeDisabled()
  await name.fill('Halden Labs')
  const renamed = { ...HALDEN, name: 'Halden Labs' }
  // Both answers are needed: after a successful rename the session is refreshed, and the new name
  // reaches the rest of the app from there.
  answer({
    'workspace:rename': () => ok(me(renamed).workspace!),
    'workspace:resolve': () => ok({ status: 'ready', me: me(renamed) }),
  })
  await button('Save changes').click()
  await expect.element(page.getByText('Renamed the workspace to “Halden Labs”.')).toBeVisible()
  // The breadcrumb lies outside the settings form, so it shows whether the shared session took the
  // name over.
  await expect
    .element(page.getByRole('navigation', { name: 'Breadcrumb' }).getByRole('link'))
    .toHaveTextContent('Halden Labs')
})

test('members and roles that didn’t come can be asked for again', async () => {
  // `open` can't be used here: it waits for the table of privileges, which doesn't appear while
  // the roles are refused.
  await openProjectScreen('/settings', {
    'workspace:members': () => refused('It took too long.'),
    'workspace:roles': () => refused('It took too long.'),
  })
  await render(<App />)
  await expect.element(page.getByText('Couldn’t load the members.')).toBeVisible()
  await expect.element(page.getByText('Couldn’t load the roles.')).toBeVisible()
  answer(workspaceAnswers())
  // Two such buttons are on the page now, and the first belongs to the members. Waiting for a row
  // before the next click makes sure that only the one for the roles is left.
  await button('Try again').first().click()
  await expect.element(row('rui')).toBeVisible()
  await button('Try again').click()
  await expect.element(page.getByRole('table', { name: 'Privileges' })).toBeVisible()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

test('when nobody can tell whether the workspace is open, a line says so and what was typed stays', async () => {
  await open({
    'workspace:rename': () => ok(me().workspace!),
    'workspace:resolve': () => ok({ status: 'ready', me: me() }),
  })
  const box = page.getByRole('textbox', { name: 'E-mails to invite' })
  await box.fill('ana@x.example')
  // Set after the app has loaded, so the rename succeeds and only the check that follows it fails.
  answer({ 'workspace:resolve': () => refused('It took too long.', 'network_error') })
  await page.getByRole('textbox', { name: 'Workspace name' }).fill('Halden Labs')
  await button('Save changes').click()
  await expect.element(page.getByText('We couldn’t check your access to this workspace.')).toBeVisible()
  // The text would be lost if the screen were taken down and mounted again, so it proves that the
  // screen stayed in place.
  await expect.element(box).toHaveValue('ana@x.example')
  answer({ 'workspace:resolve': () => ok({ status: 'ready', me: me() }) })
  await button('Try again').click()
  await expect.element(button('Try again')).not.toBeInTheDocument()

  // One that has been left is another matter: what its screens ask for would come from elsewhere.
  answer({ 'workspace:resolve': () => refused('It took too long.', 'network_error') })
  // With the same failing answer as before, the news that access was lost replaces the whole
  // screen instead of adding a line to it.
  push('workspace:access-lost')
  await expect.element(page.getByRole('heading', { name: "We couldn't load your workspace" })).toBeVisible()
})

test('who is no admin sees the name and the roles, not the members', async () => {
  const reader = me()
  // Only this one permission is taken away, which shows that the invite button, the name field and
  // the list of members all hang on it.
  const permissions = { ...reader.permissions, canManageMembers: false }
  await open({ 'workspace:resolve': () => ok({ status: 'ready', me: { ...reader, permissions } }) })
  await expect.element(page.getByTitle('Only admins invite members.')).toBeDisabled()
  await expect.element(page.getByRole('textbox', { name: 'Workspace name' })).toHaveAttribute('readonly')
  await expect
    .element(page.getByText('Only admins see and manage the members of this workspace.'))
    .toBeVisible()
  // An empty list on the screen wouldn't be enough: the request itself must not have been made.
  expect(callsOf('workspace:members')).toEqual([])
})
