/*
 * Runs the Docker panel within the whole app in a browser, while fakes answer the calls to the
 * main process. Each test sets the first answers through open, which then renders the app. To move
 * Docker on to its next state, a test replaces the answer for the status and clicks "Check again",
 * since the panel shows the new state only after asking for it. The engines build on each other,
 * from one that runs to one that is off to none at all, so each spells out only what differs.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import type { ConnectorStatus, DockerEngine } from '../../../../common/connections'
import type { Result } from '../../../../main/core/result'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf } from '../../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../../for-tests/project-screen'
import { App } from '../../../ui/app/app'
import { dockerOf, ENGINE } from '../../for-tests'

/**
 * An engine that is there but doesn't run. Its error turns the step to start Docker into a
 * warning.
 */
const OFF: DockerEngine = {
  ...ENGINE,
  running: false,
  version: null,
  platform: null,
  error: 'Docker isn’t running (context default).',
}

/**
 * No docker CLI and no error either. Whether Docker counts as missing or as never started then
 * depends on the app's installed flag, not on the engine.
 */
const NONE: DockerEngine = { ...OFF, cli: null, context: null, error: null }

/**
 * The answers have to be in place before the app renders, as it asks for them when it opens.
 * Starting Docker is refused in all tests, so no test gets past that step by the button.
 */
async function open(status: Result<ConnectorStatus>) {
  await openProjectScreen('/integrations?tool=docker', {
    'integrations:list': () => ok([]),
    'integrations:list-checks': () => ok([]),
    'pipeline:integrations-summary': () => ok({ connected: 1, mostUrgent: null }),
    'integrations:mcp-status': () => status,
    'integrations:mcp-open-app': () => refused('Couldn’t start Docker Desktop.'),
  })
  await render(<App />)
}

/**
 * Locators search the page only when they are used, so they can be defined before anything is
 * rendered. The exact name keeps out regions whose longer name contains "Docker".
 */
const drawer = page.getByRole('region', { name: 'Docker', exact: true })
const button = (name: string) => drawer.getByRole('button', { name, exact: true })

test('Docker is installed, started and connected, in this order', async () => {
  // Not installed: the panel offers the download.
  await open(ok(dockerOf(NONE, { installed: false })))
  const download = drawer.getByRole('link', { name: 'Download Docker Desktop' })
  await expect.element(download).toHaveAttribute('href', 'https://docker.example/desktop')

  // The same engine, but with the app installed: the step now explains where the CLI comes from.
  answer({ 'integrations:mcp-status': () => ok(dockerOf(NONE)) })
  await button('Check again').click()
  await expect.element(drawer.getByText(/^Docker Desktop adds the docker CLI/)).toBeVisible()
  answer({ 'integrations:mcp-status': () => ok(dockerOf(OFF)) })
  await button('Check again').click()
  await expect.element(drawer.getByText('Docker isn’t running (context default).')).toBeVisible()
  // The refusal is looked for on the whole page, not in the drawer.
  await button('Start Docker').click()
  await expect.element(page.getByText('Couldn’t start Docker Desktop.')).toBeVisible()

  // Now the engine runs, so its facts replace the instructions and connecting becomes possible.
  answer({ 'integrations:mcp-status': () => ok(dockerOf(ENGINE)) })
  await button('Check again').click()
  await expect.element(drawer.getByText('Engine 27.1.0 · linux/arm64 · context default')).toBeVisible()
  await expect.element(drawer.getByText('Buildx 0.16.1 · Compose 2.29.1')).toBeVisible()
  await expect.element(button('Connect Docker')).toBeVisible()
  await expectAccessible()
})

test('the form of a remote host opens at once; what only the MCP server may do is asked where it is installed', async () => {
  await open(ok(dockerOf(ENGINE)))
  await button('Add a remote host').click()
  await expect.element(drawer.getByLabelText('Host', { exact: true })).toHaveFocus()
  // Without a key file, the agent that runs is the way in.
  await expect.element(drawer.getByRole('radio', { name: 'SSH agent' })).toBeChecked()
  // The same locator serves twice: at first it must find nothing, and after the new check it finds
  // the checkbox.
  const lifecycle = drawer.getByLabelText('Allow start, stop and restart')
  await expect.element(lifecycle).not.toBeInTheDocument()
  // The form offers the checkbox only when the status has a program. Saving is refused as
  // canceled, since only the call that it makes matters here.
  answer({
    'integrations:mcp-status': () => ok(dockerOf(ENGINE, { program: { path: '~/bin/server', error: null } })),
    'integrations:mcp-configure': () => refused('Canceled.', 'canceled'),
  })
  // The form stays open during the check, so the checkbox joins it without a new click on "Add a
  // remote host".
  await button('Check again').click()
  await lifecycle.click()
  await drawer.getByLabelText('Host', { exact: true }).fill('203.0.113.10')
  await drawer.getByLabelText('SSH user').fill('deploy')
  await button('Save and check').click()
  // The port and the way to authenticate were not typed: they come from the form's defaults.
  const remote = { host: '203.0.113.10', port: 22, user: 'deploy', auth: 'agent', lifecycle: true }
  // Polls because the call follows the click with a delay.
  await expect.poll(() => callsOf('integrations:mcp-configure')).toEqual([['docker', { remote }]])
})

test('what was typed for a host isn’t lost without a question', async () => {
  await open(ok(dockerOf(ENGINE)))
  await button('Add a remote host').click()
  const host = drawer.getByLabelText('Host', { exact: true })
  await host.fill('203.0.113.10')
  const question = page.getByRole('alertdialog')
  const slack = page.getByRole('row', { name: /^Slack/ }).getByRole('button', { name: /^Slack/ })
  // Tries three ways out in turn: closing the drawer, opening another tool, and leaving the
  // screen. Each must ask first, and the typed host must still be there afterwards.
  for (const leave of [
    () => userEvent.keyboard('{Escape}'),
    () => slack.click(),
    () => page.getByRole('link', { name: 'Templates' }).click(),
  ]) {
    await leave()
    await question.getByRole('button', { name: 'Keep editing' }).click()
    await expect.element(host).toHaveValue('203.0.113.10')
  }
  // Discarding carries on with what was asked for: the Docker drawer closes and that of Slack
  // opens.
  await slack.click()
  await question.getByRole('button', { name: 'Discard changes' }).click()
  await expect.element(drawer).not.toBeInTheDocument()
  await expect.element(page.getByRole('region', { name: 'Slack' }).first()).toBeVisible()
})
