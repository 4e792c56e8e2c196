/*
 * Runs the whole app at the SSH drawer's address with a faked bridge, and checks entering,
 * editing, removing and rechecking servers. statusOf turns a list of servers into a status whose
 * error and authorization agree with it, and open registers the replies before it renders the app.
 * Saving is refused unless a test replaces that reply with answer first. callsOf then shows what
 * was sent, and in which order.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import type { SshFacts, SshServerView } from '../../../../common/connections'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf } from '../../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../../for-tests/project-screen'
import { App } from '../../../ui/app/app'
import { recordOf, serviceOf } from '../../for-tests'

/**
 * A server that answered, with a nonstandard port and a saved passphrase. The tests about port and
 * passphrase depend on both values, and the 420 ms appear as '0.4 s'.
 */
const STAGING: SshServerView = {
  id: 'srv-1',
  name: 'staging',
  host: 'staging.example.com',
  port: 2222,
  user: 'deploy',
  auth: 'key',
  keyPath: '~/.ssh/id_work',
  passphrase: true,
  reachable: true,
  system: 'Linux 6.1.0 x86_64',
  latencyMs: 420,
  error: null,
  causes: [],
  checkedAt: '2026-03-05T14:07:00.000Z',
  checking: false,
}

/**
 * `more` is merged before the error is worked out, so `client: null` also yields the matching
 * error. A missing client outranks silent servers, and an empty list is never authorized.
 */
function statusOf(servers: SshServerView[], more: Partial<SshFacts> = {}) {
  const ssh: SshFacts = {
    client: { path: '/usr/bin/ssh', version: 'OpenSSH_9.6p1' },
    servers,
    sshKeys: ['~/.ssh/id_home', '~/.ssh/id_work'],
    sshAgent: true,
    ...more,
  }
  // Compares with false on purpose of the third value: null means not yet known, as for a server
  // still being checked, and is no failure.
  const silent = servers.filter(({ reachable }) => reachable === false)
  const error = !ssh.client ? 'ssh isn’t on this computer.' : silent.length ? 'Some didn’t answer.' : null
  const authorized = servers.length > 0 && !error
  return ok(serviceOf({ toolId: 'ssh', kind: 'ssh', authorized, error, server: null, tools: [], ssh }))
}

type Status = ReturnType<typeof statusOf>

/** `later`: the answer to every further question. */
async function open(status: Status, { connected = false, later = Promise.resolve(status) } = {}) {
  // Tells the first status question from those after it. The first gets `status`, each further one
  // gets `later`, which by default resolves to the same status, so only the test of repeated
  // checks has to supply it.
  let asked = false
  await openProjectScreen('/integrations?tool=ssh', {
    'integrations:list': () => ok(connected ? [recordOf('ssh')] : []),
    'integrations:list-checks': () => ok([]),
    'pipeline:integrations-summary': () => ok({ connected: 1, mostUrgent: null }),
    'integrations:mcp-status': () => {
      if (asked) return later
      asked = true
      return status
    },
    'integrations:mcp-configure': () => refused('Enter a valid SSH user name.'),
    'integrations:test-connection': () => refused('Not asked.'),
  })
  // Comes after the replies are registered, because the app begins to ask as soon as it mounts.
  await render(<App />)
}

const drawer = page.getByRole('region', { name: 'SSH', exact: true })
const button = (name: string) => drawer.getByRole('button', { name, exact: true })
const field = (name: string) => drawer.getByLabelText(name, { exact: true })

test('a new server is entered, and what was typed stays when it is refused', async () => {
  await open(statusOf([]))
  await button('Add a server').click()
  await expect.element(field('Name')).toHaveFocus()
  // The first of the keys found on the computer is preselected.
  await expect.element(field('Private key')).toHaveValue('~/.ssh/id_home')
  await expectAccessible()
  await field('Name').fill(' staging ')
  await field('Host').fill('staging.example.com')
  // Name, host and key are filled in, but the user is still missing.
  await expect.element(button('Save and check')).toBeDisabled()
  await field('SSH user').fill('deploy')
  await field('Port').fill('22a2345')
  // The letter is dropped, leaving 222345, and the rest is cut to five digits: 22234.
  await expect.element(field('Port')).toHaveValue('22234')
  // An empty port is allowed and is sent as 22, as `login` below shows.
  await field('Port').fill('')
  await button('~/.ssh/id_work').click()
  await field('Passphrase').fill(' open sesame ')
  await button('Save and check').click()
  await expect.element(page.getByText('Enter a valid SSH user name.')).toBeVisible()
  await expect.element(field('Passphrase')).toHaveValue(' open sesame ')

  // Switching to the agent has to leave both the key's path and the passphrase out of the second
  // request, although they were entered before.
  await drawer.getByRole('radio', { name: 'SSH agent' }).click()
  answer({ 'integrations:mcp-configure': () => statusOf([STAGING]) })
  await button('Save and check').click()
  await expect.element(drawer.getByText('Linux 6.1.0 x86_64 · 0.4 s · answering')).toBeVisible()
  // The name ' staging ' is sent trimmed, but the passphrase keeps its spaces, which may be part
  // of it.
  const login = { name: 'staging', host: 'staging.example.com', port: 22, user: 'deploy' }
  expect(callsOf('integrations:mcp-configure')).toEqual([
    ['ssh', { save: { ...login, auth: 'key', keyPath: '~/.ssh/id_work', passphrase: ' open sesame ' } }],
    ['ssh', { save: { ...login, auth: 'agent' } }],
  ])
  // SSH isn't connected in this test, so saving a server starts no connection test. The next test
  // opens it as connected and expects one.
  expect(callsOf('integrations:test-connection')).toEqual([])
})

test('the saved passphrase goes on for the same login, and the workspace hears of a change', async () => {
  const silent = {
    ...STAGING,
    id: 'srv-2',
    name: 'database',
    reachable: false,
    error: 'No route.',
    causes: ['VPN?'],
  }
  await open(statusOf([STAGING, silent]), { connected: true })
  await expect.element(drawer.getByText('database didn’t answer the last check.')).toBeVisible()
  await expect.element(drawer.getByText('VPN?')).toBeVisible()
  const card = drawer.getByRole('group', { name: 'Server staging' })
  await card.getByRole('button', { name: 'Edit' }).click()
  // The form has taken the place of staging's card, so the one Edit button left is that of
  // database. It is locked while the form is open.
  await expect.element(drawer.getByRole('group').getByRole('button', { name: 'Edit' })).toBeDisabled()
  await expect.element(field('Passphrase')).toHaveAttribute('placeholder', 'Blank keeps the saved passphrase')
  // Going from port 2222 to 22 makes it a different login, so the saved passphrase no longer
  // applies and the placeholder stops offering to keep it.
  await field('Port').fill('22')
  await expect.element(field('Passphrase')).toHaveAttribute('placeholder', 'Only if the key has one')
  await button('Cancel').click()

  // The first click only brings up the question; the second, further down, sends the removal. The
  // changed reply therefore has to be in place between the two.
  await card.getByRole('button', { name: 'Remove' }).click()
  await expect.element(card.getByText(/The saved passphrase is deleted from this computer\./)).toBeVisible()
  answer({ 'integrations:mcp-configure': () => statusOf([]) })
  await card.getByRole('button', { name: 'Remove' }).click()
  await expect.element(button('Add a server')).toBeVisible()
  expect(callsOf('integrations:mcp-configure')).toEqual([['ssh', { remove: 'srv-1' }]])
  // Polled because the workspace is told after the list has already changed on screen.
  await expect.poll(() => callsOf('integrations:test-connection')).toEqual([['ssh']])
})

test('a server that is still being checked is asked for again, and twenty are enough', async () => {
  const many = Array.from({ length: 20 }, (_, at) => ({ ...STAGING, id: `${at}`, name: `server ${at}` }))
  const [first, ...others] = many
  // Lets the test decide when the second answer arrives. A promise runs its executor at once, so
  // the function is assigned before it is called.
  let answered!: (status: Status) => void
  const later = new Promise<Status>(resolve => {
    answered = resolve
  })
  // One server under check is enough to make the panel ask again. That question stays open until
  // `answered` is called, which leaves time to see 'Checking…'.
  await open(statusOf([{ ...first!, reachable: null, checking: true }, ...others]), { later })
  await expect.element(drawer.getByText('20/20')).toBeVisible()
  await expect.element(drawer.getByText('Checking…')).toBeVisible()
  answered(statusOf(many))
  await expect.element(drawer.getByText('Checking…')).not.toBeInTheDocument()
  // With 20 of 20 servers there is no room for another, so the button is gone, not merely
  // disabled.
  await expect.element(button('Add a server')).not.toBeInTheDocument()
})

test('without ssh there is nothing to log in with', async () => {
  // Without a client the panel leaves out the whole section of servers, and the button to add one
  // with it.
  await open(statusOf([], { client: null, sshAgent: false }))
  await expect.element(drawer.getByText('Install OpenSSH on this computer')).toBeVisible()
  await expect.element(button('Add a server')).not.toBeInTheDocument()
})
