/*
 * Drives the GitHub panel through a first connection, with the app rendered in a browser page and
 * the bridge's calls answered by fakes. The client ID starts as null, so its form comes first;
 * saving it goes straight on to signing in, which the fake refuses. The later steps build on that
 * refusal: the ID is kept, so the panel shows the alert together with a way to change the ID.
 */
import { expect, test } from 'vitest'
import type { GitHubApp } from '../../../../main/git/github/oauth-app'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf } from '../../../for-tests/fake-bridge'
import { ok, refused } from '../../../for-tests/project-screen'
import { serviceOf } from '../../for-tests'
import { drawerOf, openTool } from '../for-tests'

const drawer = drawerOf('github')
const button = (name: string) => drawer.getByRole('button', { name, exact: true })

test('GitHub is connected through an app of the user’s own, which is asked for first', async () => {
  const status = serviceOf({ toolId: 'github', kind: 'repo', authorized: false, server: null, tools: [] })
  const app: GitHubApp = { clientId: null, fixed: false, registerUrl: 'https://github.example/new' }
  const kept = { ...app, clientId: 'Ov23liOfTheUsersOwn' }
  await openTool('github', {
    status: ok(status),
    answers: {
      'repos:github-app': () => ok(app),
      'repos:set-github-client-id': () => {
        // The panel reloads the app after a save, so the fake has to give the new ID from here on.
        // With the old answer, the form would be asked for again.
        answer({ 'repos:github-app': () => ok(kept) })
        return ok(kept)
      },
      'integrations:mcp-authorize': () => refused('GitHub doesn’t know this client ID.'),
    },
  })
  await drawer.getByLabelText('Client ID').fill(kept.clientId)
  await expectAccessible()
  await button('Save and connect').click()
  await expect.element(drawer.getByRole('alert')).toHaveTextContent('GitHub doesn’t know this client ID.')
  expect(callsOf('integrations:mcp-authorize')).toEqual([['github']])

  await button('Change client ID').click()
  await expect.element(drawer.getByLabelText('Client ID')).toHaveValue(kept.clientId)
  // The form can be cancelled only because an ID is already saved.
  await button('Cancel').click()
  await expect.element(button('Connect GitHub')).toBeEnabled()
})
