/*
 * Runs the whole application in a browser on the repositories page, with a fake bridge in place of
 * the main process. Each test opens the page with a status and answers for the bridge's channels,
 * then works as a user would: by roles, names and the keyboard. `answer` replaces answers in the
 * middle of a test, and `reopen` makes the page load its status again. What was sent is read back
 * with `callsOf`.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { githubOf, reposOf, SERVER, SIGNED_OUT } from '../for-tests'

/**
 * Exact, because a name otherwise matches as a part and without regard to case: "Connect" would
 * find "Reconnect" and "Disconnect", too.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const provider = (name: string) => page.getByRole('listitem', { name, exact: true })

async function open(status = reposOf(), answers: Parameters<typeof answer>[0] = {}) {
  // The test's own answers come last, so they can replace the status as well.
  await openProjectScreen('/settings/repositories', { 'repos:status': () => ok(status), ...answers })
  await render(<App />)
  await expect.element(provider('GitHub')).toBeVisible()
}

/**
 * Leaves the page and comes back, so that a changed answer for the status is asked for. The wait
 * in between matters: without it, the last check could still find the row of the page being left.
 */
async function reopen() {
  await router.navigate('/settings/support')
  await expect.element(provider('GitHub')).not.toBeInTheDocument()
  await router.navigate('/settings/repositories')
  await expect.element(provider('GitHub')).toBeVisible()
}

test('GitHub is connected with a code, and that can be canceled', async () => {
  // Ends the waiting sign-in from outside. It is set once the page asks for the end of the
  // sign-in, and until then the code stays on the screen; canceling answers that same request with
  // a refusal.
  let finish!: (answer: ReturnType<typeof refused>) => void
  await open(reposOf({ github: SIGNED_OUT }), {
    'repos:github-start-connect': () =>
      ok({
        userCode: 'WDJB-MJHT',
        verificationUri: 'https://github.example/login/device',
        expiresInSec: 900,
      }),
    'repos:github-finish-connect': () =>
      new Promise(resolve => {
        finish = resolve
      }),
    'repos:github-cancel-connect': () => finish(refused('Autorização cancelada.')),
  })
  const github = provider('GitHub')
  await github.getByRole('button', { name: 'Connect' }).click()
  await expect.element(github.getByText('WDJB-MJHT')).toBeVisible()
  await expect.element(github.getByRole('link', { name: 'github.example/login/device' })).toBeVisible()
  await expectAccessible()
  await button('Cancel').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Autorização cancelada.')
  await expect.element(github.getByText('WDJB-MJHT')).not.toBeInTheDocument()

  // A sign-in that still works needs no code.
  const connected = reposOf()
  // `reused` comes with an empty code, so the row has to go straight to the signed-in state. The
  // alert of the canceled attempt has to be gone by then as well.
  answer({
    'repos:github-start-connect': () =>
      ok({ reused: true, userCode: '', verificationUri: '', expiresInSec: 0 }),
    'repos:status': () => ok(connected),
  })
  await button('Add provider').click()
  await page.getByRole('menuitem', { name: 'GitHub' }).click()
  await expect.element(github.getByText('Signed in as @ines-moreau (Ines Moreau) · OAuth App')).toBeVisible()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

// The two answers need different advice: false means that there is no keyring to use, "locked"
// that there is one to unlock.
test.each([
  [false, 'this computer has no keyring. Install GNOME Keyring or KWallet'],
  ['locked', 'this computer’s keyring is locked. Unlock it'],
] as const)(
  'where no key store keeps the token (%s), GitHub is connected until the application quits',
  async (keeps, why) => {
    await open(reposOf(), { 'app:keeps-secrets': () => keeps })
    const until = `Connected until you quit: ${why} to stay connected.`
    await expect.element(provider('GitHub').getByText(until)).toBeVisible()
  },
)

test('without an OAuth app GitHub is connected through the one that the user names, at once', async () => {
  // Without a client ID the form has to come before the code.
  const app = { clientId: null, fixed: false, registerUrl: 'https://github.example/new' }
  await open(reposOf({ github: SIGNED_OUT }), {
    'repos:github-app': () => ok(app),
    'repos:set-github-client-id': () => refused('This isn’t a client ID.'),
    'repos:github-start-connect': () =>
      ok({ userCode: 'WDJB-MJHT', verificationUri: 'https://github.example/device', expiresInSec: 900 }),
    'repos:github-finish-connect': () => new Promise(() => {}),
  })
  const github = provider('GitHub')
  await github.getByRole('button', { name: 'Connect' }).click()
  await expect.element(github.getByRole('link', { name: 'New OAuth app' })).toBeVisible()
  await expectAccessible()
  // Types without a click first, so it also checks that the field has the focus, and that Enter
  // submits the form.
  await userEvent.keyboard('my app{Enter}')
  await expect.element(github.getByText('This isn’t a client ID.')).toBeVisible()
  // A refused client ID must not start a sign-in.
  expect(callsOf('repos:github-start-connect')).toEqual([])
  // Now the ID is accepted and given back. The code then has to appear after the one click on
  // "Save and connect", without another on "Connect".
  answer({ 'repos:set-github-client-id': clientId => ok({ ...app, clientId }) })
  await github.getByRole('textbox', { name: 'Client ID' }).fill('Ov23liAbCdEfGhIjKlMn')
  await button('Save and connect').click()
  await expect.element(github.getByText('WDJB-MJHT')).toBeVisible()
})

test('what GitHub no longer accepts says so, and a failed disconnect leaves it as it was', async () => {
  // Stored but rejected: the button says "Reconnect", not "Connect".
  await open(reposOf({ github: githubOf({ valid: false, error: 'GitHub rejected the token.' }) }))
  await expect.element(provider('GitHub').getByText('GitHub rejected the token.')).toBeVisible()
  await expect.element(provider('GitHub').getByRole('button', { name: 'Reconnect' })).toBeEnabled()

  // Here the sign-in stays valid and only has an error, so "Reconnect" and "Manage" stand side by
  // side.
  const error = 'Connect GitHub again: a permission is missing.'
  answer({ 'repos:status': () => ok(reposOf({ github: githubOf({ error }) })) })
  await reopen()
  await expect.element(provider('GitHub').getByText(error)).toBeVisible()
  await expect.element(provider('GitHub').getByRole('button', { name: 'Reconnect' })).toBeEnabled()
  await expect.element(button('Manage')).toBeEnabled()

  // With an unknown number of repositories the line has to begin with the organizations, without a
  // separator before them. The pattern checks this from its start.
  answer({
    'repos:status': () => ok(reposOf({ github: githubOf({ orgs: [], repoCount: null }) })),
    'repos:github-disconnect': () => refused('The keyring is locked.'),
  })
  await reopen()
  await expect.element(provider('GitHub').getByText(/^no organizations visible · connected/)).toBeVisible()
  await button('Disconnect').click()
  const dialog = page.getByRole('alertdialog', { name: 'Disconnect GitHub?' })
  // Not the link in the text.
  await expect.element(dialog.getByRole('button', { name: 'Cancel' })).toHaveFocus()
  await dialog.getByRole('button', { name: 'Disconnect' }).click()
  await expect.element(page.getByText('The keyring is locked.')).toBeInTheDocument()
  // The refusal must not close the question.
  await expect.element(dialog).toBeVisible()
})

test('a git server gets its key, then a test that may fail', async () => {
  await open()
  const server = provider('Custom (SSH)')
  await server.getByRole('button', { name: 'Connect' }).click()
  // The field for the host has the focus once the form opens, so no click is needed.
  await userEvent.keyboard('git.halden.example')
  // The letter is dropped: "22a22" has to arrive as the number 2222.
  await server.getByRole('textbox', { name: 'Port' }).fill('22a22')
  // Both channels give the same server, so a load after the setup doesn't take it away again.
  answer({
    'repos:ssh-setup': () => ok(reposOf({ ssh: SERVER })),
    'repos:status': () => ok(reposOf({ ssh: SERVER })),
  })
  await userEvent.keyboard('{Enter}')
  await expect.element(server.getByText(SERVER.publicKey!)).toBeVisible()
  // The user "git" was never typed: it is what the form starts with.
  expect(callsOf('repos:ssh-setup')).toEqual([[{ host: 'git.halden.example', user: 'git', port: 2222 }]])
  await expectAccessible()

  const lastTest = { ok: false, at: new Date().toISOString(), message: 'Permission denied (publickey).' }
  const failed = reposOf({ ssh: { ...SERVER, lastTest } })
  answer({ 'repos:ssh-test': () => ok(failed), 'repos:status': () => ok(failed) })
  await button('Test connection').click()
  await expect.element(server.getByText('Failed just now · Permission denied (publickey).')).toBeVisible()
  // Once a test has been made, even a failed one, the key no longer stands open in the row.
  await expect.element(server.getByText(SERVER.publicKey!)).not.toBeInTheDocument()
})

test('defaults are saved once they differ, and an old load does not bring the former ones back', async () => {
  // Plays the part of the stored settings: a save changes it, and later loads return it.
  let stored = reposOf({ ssh: SERVER })
  await open(stored, {
    'repos:save-defaults': defaults => {
      // Trims the pattern, so that the stored value differs from the typed one and the test can
      // see which of them the form shows.
      stored = { ...stored, defaults: { ...defaults, branchPattern: defaults.branchPattern.trim() } }
      return ok(stored.defaults)
    },
  })
  let late!: () => void
  // Holds the load back until the test calls `late`, and then gives the former defaults. The page
  // has to show what it already knew in the meantime.
  answer({ 'repos:status': () => new Promise(resolve => (late = () => resolve(ok(reposOf())))) })
  await reopen()

  const save = button('Save defaults')
  await expect.element(save).toBeDisabled()
  await page
    .getByRole('combobox', { name: 'Default provider' })
    .selectOptions('Custom (SSH) · git.halden.example')
  // The user's own server only works over SSH. The protocol stays there after the change back to
  // GitHub, which the check of the sent defaults relies on.
  await expect.element(page.getByRole('radio', { name: 'HTTPS' })).toBeDisabled()
  await page.getByRole('combobox', { name: 'Default provider' }).selectOptions('GitHub · halden')
  await page.getByRole('textbox', { name: 'Branch name pattern' }).fill('work/{stage}/{slug} ')
  await expect.element(page.getByText('work/06/mvp-implementation')).toBeVisible()
  // Keeps hold of the load that began before the save.
  const old = late
  answer({ 'repos:status': () => ok(stored) })
  await save.click()
  // The old load ends only after the click on save. If its answer were taken, the former pattern
  // would return to the form.
  old()
  await expect.element(page.getByText('Saved', { exact: true })).toBeVisible()
  expect(callsOf('repos:save-defaults')[0]).toMatchObject([
    { provider: 'github', owner: 'halden', cloneProtocol: 'ssh' },
  ])
  await expect
    .element(page.getByRole('textbox', { name: 'Branch name pattern' }))
    .toHaveValue('work/{stage}/{slug}')
})

// Goes through three ends of a choice: a folder that is refused, a picker that can't be opened,
// and a picker that is closed without a choice.
test('a folder that nothing can be cloned into is explained beside it', async () => {
  await open(reposOf(), {
    'dialog:pick-directory': () => '/root',
    'repos:set-clone-root': () => refused('Plovin can’t write to /root. Choose another folder.'),
  })
  await button('Choose…').click()
  await expect.element(page.getByText('Plovin can’t write to /root. Choose another folder.')).toBeVisible()
  // A picker that fails to open rejects instead of answering, and the user is told which programs
  // to install.
  answer({ 'dialog:pick-directory': () => Promise.reject(new Error('No program.')) })
  await button('Choose…').click()
  await expect.element(page.getByText(/Install zenity or kdialog/)).toBeVisible()
  // Null means that nothing was chosen. That isn't a problem, so the former message has to give
  // way to the usual note.
  answer({ 'dialog:pick-directory': () => null })
  await button('Choose…').click()
  await expect.element(page.getByText(/^New projects are cloned into/)).toBeVisible()
})
