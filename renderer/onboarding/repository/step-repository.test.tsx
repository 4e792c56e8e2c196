/*
 * Tests the provider step of the welcome in a browser, against a faked bridge whose answers are
 * swapped while a test runs. A table first checks the proposal of `withProvider` by itself. The
 * other tests open the step through the welcome, act on the provider rows, and then look at the
 * step that follows “Continue” or at the calls that reached the bridge. An answer has to be
 * replaced before the click or key that triggers its call.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '../../ui/kit/tokens.css'
import type { ReposStatus } from '../../../main/git/repositories/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf } from '../../for-tests/fake-bridge'
import { ok, refused } from '../../for-tests/project-screen'
import { githubOf, reposOf, SERVER, SIGNED_OUT } from '../../settings/for-tests'
import { openWelcome } from '../for-tests'
import { withProvider } from './defaults'

/**
 * The name is that of the whole row, so that buttons with the same label in two rows, such as
 * “Make default”, can be told apart by searching within one.
 */
const provider = (name: string) => page.getByRole('listitem', { name, exact: true })
const button = (name: string) => page.getByRole('button', { name, exact: true })
const lastTest = { ok: true, at: '2026-03-05T14:07:00.000Z', message: 'Welcome.' }

/**
 * Saving answers with the defaults it was given, as a successful save would. The GitHub row is
 * rendered only once a status is there, so waiting for it means that the providers have loaded.
 */
async function open(status: ReposStatus) {
  await openWelcome('repository', {
    'repos:status': () => ok(status),
    'repos:save-defaults': defaults => ok(defaults),
    'templates:list': () => ok([]),
  })
  await expect.element(provider('GitHub')).toBeVisible()
}

// Each case takes a different way out of `withProvider`: a valid GitHub account wins over a
// configured server, a server is enough without a passed test, and with neither the draft comes
// back with its provider still null.
test.each([
  ['GitHub before a server', reposOf({ ssh: SERVER }), { provider: 'github', owner: 'ines-moreau' }],
  [
    'a server that wasn’t tested yet',
    reposOf({ github: SIGNED_OUT, ssh: SERVER }),
    { provider: 'ssh', owner: null, cloneProtocol: 'ssh' },
  ],
  ['nothing', reposOf({ github: githubOf({ valid: false }) }), { provider: null }],
])('proposed is %s', (_, status, expected) =>
  expect(withProvider(status.defaults, status)).toMatchObject(expected),
)

test('the connected provider is kept with “Continue”, which stays until it is', async () => {
  await open(
    reposOf({ github: githubOf({ orgs: ['halden'], repoCount: null }), ssh: { ...SERVER, lastTest } }),
  )
  await expect.element(provider('GitHub').getByText('@ines-moreau · 1 organization')).toBeVisible()
  await expect.element(provider('GitHub').getByText('Default for new projects')).toBeVisible()
  await expectAccessible()
  // Choosing the server also sets the protocol to SSH, which is why HTTPS can't be picked after
  // it.
  await provider('Custom (SSH)').getByRole('button', { name: 'Make default' }).click()
  await expect.element(page.getByRole('radio', { name: 'HTTPS' })).toBeDisabled()
  // Going back to GitHub changes only the provider and its owner. The protocol stays at the SSH
  // that the server brought, until HTTPS is chosen by hand.
  await provider('GitHub').getByRole('button', { name: 'Make default' }).click()
  await expect.element(page.getByRole('radio', { name: 'SSH' })).toBeChecked()
  await page.getByRole('radio', { name: 'HTTPS' }).click()

  // A refused save must leave the step open with its choices intact, so that the second “Continue”
  // can send the same defaults again.
  answer({ 'repos:save-defaults': () => refused('The disk is full.') })
  await button('Continue').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('The disk is full.')
  answer({ 'repos:save-defaults': defaults => ok(defaults) })
  await button('Continue').click()
  await expect.element(page.getByText('Step 2 of 4')).toBeVisible()
  // The refused save was a call too, so only the last one is looked at.
  expect(callsOf('repos:save-defaults').at(-1)).toMatchObject([
    { provider: 'github', owner: 'ines-moreau', cloneProtocol: 'https' },
  ])
})

test('what a connected account may not do is said here as in the settings', async () => {
  const error = 'Connect GitHub again: a permission is missing.'
  await open(reposOf({ github: githubOf({ error }) }))
  await expect.element(provider('GitHub').getByText(error)).toBeVisible()
  await expect.element(provider('GitHub').getByText('Needs attention')).toBeVisible()
  await expect.element(provider('GitHub').getByRole('button', { name: 'Reconnect' })).toBeEnabled()
})

test('a server that was mistyped can be taken back, and nothing is saved of it', async () => {
  await open(reposOf({ github: SIGNED_OUT }))
  const server = provider('Custom (SSH)')
  await server.getByRole('button', { name: 'Connect' }).click()
  // The keys go to whatever has the focus, so this works only if the opened form focuses its
  // address field.
  await userEvent.keyboard('git.haldne.example')
  // The status has to tell of the server as well, or reading it again would make the row forget
  // what was just set up.
  answer({
    'repos:ssh-setup': () => ok(reposOf({ github: SIGNED_OUT, ssh: SERVER })),
    'repos:status': () => ok(reposOf({ github: SIGNED_OUT, ssh: SERVER })),
  })
  await userEvent.keyboard('{Enter}')
  await expect.element(server.getByText('git@git.halden.example:2222')).toBeVisible()
  await expect.element(server.getByText(SERVER.publicKey!)).toBeVisible()
  answer({
    'repos:ssh-remove': () => ok(reposOf({ github: SIGNED_OUT })),
    'repos:status': () => ok(reposOf({ github: SIGNED_OUT })),
  })
  await button('Remove the SSH server').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await expect.element(server.getByRole('button', { name: 'Connect' })).toBeVisible()
  await button('Continue').click()
  await expect.element(page.getByText('Step 2 of 4')).toBeVisible()
  // With the server gone, there is nothing left to propose, so the defaults equal the stored ones
  // and “Continue” skips the save.
  expect(callsOf('repos:save-defaults')).toEqual([])
})

test('providers that can’t be checked hold nobody up', async () => {
  // The helper `open` can't be used here: it waits for the GitHub row, which doesn't appear
  // without a status.
  await openWelcome('repository', { 'repos:status': () => refused('The keyring is locked.') })
  await expect.element(page.getByText('Couldn’t check the providers.')).toBeVisible()
  await expect.element(page.getByRole('alert')).toHaveTextContent('The keyring is locked.')
  await button('Continue').click()
  await expect.element(page.getByText('Step 2 of 4')).toBeVisible()
})
