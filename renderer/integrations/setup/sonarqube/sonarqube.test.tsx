/*
 * Drives the SonarQube drawer in a browser against a faked bridge, then checks expiryOf on its own
 * with a fixed clock. A drawer test builds a status with statusOf, opens the tool with it, and
 * works through roles and labels as a user would. Where a request matters, callsOf shows exactly
 * what crossed the bridge. A reply that has to change midway is set with answer before the click
 * that asks for it, since the earlier reply would be used otherwise.
 */
import { expect, test } from 'vitest'
import type { ConnectorApp, ConnectorStatus, SonarFacts } from '../../../../common/connections'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf } from '../../../for-tests/fake-bridge'
import { ok } from '../../../for-tests/project-screen'
import { serviceOf } from '../../for-tests'
import { drawerOf, openTool } from '../for-tests'
import { expiryOf } from './expiry'

const IMAGE = { name: 'sonarsource/sonarqube-mcp', present: true, damaged: false }

const SONAR: SonarFacts = {
  platform: 'server',
  url: 'https://sonar.halden.example',
  organization: null,
  user: 'ines.halden',
  tokenExpiry: null,
  instance: 'SonarQube Server 2025.1 · Enterprise Edition',
  via: 'hosted',
  image: null,
  projects: 2,
}

const DOCKER: ConnectorApp = {
  name: 'Docker',
  installed: true,
  version: '28.2.2',
  path: '/usr/bin/docker',
  running: true,
  account: null,
  document: null,
  downloadUrl: 'https://docker.example/',
}

/**
 * Without arguments the status is authorized with SONAR as it stands; null means no facts and no
 * authorization. `more` is spread last, so a test can combine saved facts with `authorized:
 * false`.
 */
const statusOf = (sonar: Partial<SonarFacts> | null = {}, more: Partial<ConnectorStatus> = {}) =>
  ok(
    serviceOf({
      toolId: 'sonarqube',
      kind: 'token',
      tools: [],
      authorized: sonar !== null,
      sonar: sonar && { ...SONAR, ...sonar },
      ...more,
    }),
  )

const drawer = drawerOf('sonarqube')
const button = (name: string) => drawer.getByRole('button', { name, exact: true })
const field = (name: string) => drawer.getByLabelText(name, { exact: true })

test('a token is asked for with the place that it belongs to, and stays when it is refused', async () => {
  await openTool('sonarqube', { status: statusOf(null), refusal: 'SonarQube rejected the token.' })
  const save = button('Save and check')
  await expect.element(save).toBeDisabled()
  await expectAccessible()
  // The spaces test two things: the field still holds ' squ_1 ' after the refusal, while the
  // request carries 'squ_1'.
  await field('User token').fill(' squ_1 ')
  // Typed while a cloud platform is chosen. The request at the end must not contain it, because a
  // server has no organization field.
  await field('Organization key').fill('halden')
  await drawer.getByRole('radio', { name: 'SonarQube Server' }).click()
  await expect.element(field('Organization key')).not.toBeInTheDocument()
  await expect.element(save).toBeDisabled()
  await field('Server URL').fill('sonar.halden.example')
  const page = drawer.getByRole('link', { name: 'Create a token' })
  // Without a scheme the address isn't a whole one, so there is no page to link to yet.
  await expect.element(page).not.toBeInTheDocument()
  await field('Server URL').fill('https://sonar.halden.example/')
  // The link drops the trailing slash of the typed address, whereas the request below keeps it.
  await expect.element(page).toHaveAttribute('href', 'https://sonar.halden.example/account/security')
  await save.click()
  await expect.element(drawer.getByText('SonarQube rejected the token.')).toBeVisible()
  await expect.element(field('User token')).toHaveValue(' squ_1 ')
  expect(callsOf('integrations:mcp-configure')).toEqual([
    ['sonarqube', { platform: 'server', url: 'https://sonar.halden.example/', token: 'squ_1' }],
  ])
})

test('the saved token serves the same address alone', async () => {
  await openTool('sonarqube', { status: statusOf() })
  await button('Change the token or instance').click()
  const save = button('Save and check')
  // No token is typed here. Saving is possible because platform and address match the saved ones,
  // so the current token can stay.
  await expect.element(save).toBeEnabled()
  // A missing scheme and a trailing slash still count as the same address; another host, as below,
  // needs a token of its own.
  await field('Server URL').fill('sonar.halden.example/')
  await expect.element(save).toBeEnabled()
  await field('Server URL').fill('https://other.example')
  await expect.element(save).toBeDisabled()
  await button('Cancel').click()
  await expect.element(button('Connect SonarQube')).toBeVisible()
})

test('a colleague’s token that expires is nothing to replace where another works', async () => {
  // The known state says the token is expiring, but the facts in the status report no expiry. The
  // drawer then asks for one connection test by itself, hence the poll without any click.
  await openTool('sonarqube', { status: statusOf(), known: { status: 'token_expiring' } })
  await expect.poll(() => callsOf('integrations:test-connection')).toEqual([['sonarqube']])
})

test('an expiring token is replaced from the drawer, also while its MCP server is away', async () => {
  const tokenExpiry = '2026-03-07T14:07:00.000Z'
  await openTool('sonarqube', {
    status: statusOf({ tokenExpiry }, { authorized: false, error: 'The MCP server didn’t answer in time.' }),
    known: { status: 'token_expiring', tokenExpiry },
  })
  await expect.element(button('Check again').last()).toBeVisible()
  await button('Rotate token').click()
  await expect.element(field('User token')).toHaveFocus()
  await expect.element(drawer.getByRole('radio')).not.toBeInTheDocument()
  await expect.element(button('Replace token')).toBeDisabled()
  await field('User token').fill('squ_2')
  // Has to precede the click. The new status has no expiry and is authorized, so the drawer
  // returns to its normal buttons.
  answer({ 'integrations:mcp-configure': () => statusOf() })
  await button('Replace token').click()
  await expect.element(button('Change the token or instance')).toBeVisible()
  // Platform and URL were never shown in this form, yet they are sent along from the saved facts.
  expect(callsOf('integrations:mcp-configure')).toEqual([
    ['sonarqube', { platform: 'server', url: SONAR.url, token: 'squ_2' }],
  ])
  await expect.poll(() => callsOf('integrations:test-connection')).toEqual([['sonarqube']])
})

// The columns are the step's title, the name of its button or link, what differs from DOCKER, and
// what differs from IMAGE.
test.each([
  [
    'Install Docker to run the MCP server',
    'Download Docker Desktop',
    { installed: false, running: false },
    {},
  ],
  ['Start Docker', 'Start Docker', { running: false }, {}],
  ['Download the MCP server image', 'Download the MCP server image', {}, { present: false }],
  ['Download the MCP server image again', 'Download the image again', {}, { damaged: true }],
  ['The MCP server needs attention', 'Check again', {}, {}],
])('“%s” is done with “%s”', async (title, action, app, image) => {
  // Only the last two rows get an error: in them Docker runs and the image is present, so the
  // failure has to come from the server's side.
  const error = 'damaged' in image || title.includes('attention') ? 'It didn’t answer.' : null
  const container = { authorized: false, error, app: { ...DOCKER, ...app } }
  await openTool('sonarqube', {
    status: statusOf({ via: 'docker', image: { ...IMAGE, ...image } }, container),
  })
  await expect.element(drawer.getByRole('listitem').getByText(title, { exact: true })).toBeVisible()
  await expect
    .element(
      button(action)
        .or(drawer.getByRole('link', { name: action }))
        .last(),
    )
    .toBeVisible()
})

const HOUR = 3_600_000
// The columns are the time left, the expected text, and whether the expiry counts as soon. Five
// hours left read as 1 day; 7 days are still soon and 8 are not. An expiry in the past is soon as
// well, and a missing one never is.
test.each([
  [null, 'no expiry reported', false],
  [5 * HOUR, /^expires Mar \d \(in 1 day\)$/, true],
  [-5 * HOUR, /^expired Mar \d$/, true],
  [-30 * HOUR, /^expired Mar \d$/, true],
  [7 * 24 * HOUR, /\(in 7 days\)$/, true],
  [8 * 24 * HOUR, /\(in 8 days\)$/, false],
  [301 * 24 * HOUR, /^expires Dec 31, 2026 \(in 301 days\)$/, false],
])('a token that expires in %d ms', (left, text, soon) => {
  const now = Date.parse('2026-03-05T12:00:00.000Z')
  // The clock is passed in, so the expected dates hold on whatever day the test runs.
  const expiry = expiryOf(left === null ? null : new Date(now + left).toISOString(), now)
  expect(expiry).toEqual({ text: expect.stringMatching(text), soon })
})
