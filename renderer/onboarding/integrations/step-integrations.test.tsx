/*
 * Opens the integrations step of the welcome in a browser, with a faked bridge behind it, and
 * checks what the user sees and which calls go out. `open` supplies the usual answers and lets a
 * test replace those it is about; `answer` changes one while the page is already open.
 * Expectations on elements retry until they hold, so the tests don't wait for scans or reloads
 * themselves. Plain `expect` calls look just once and therefore stand after one that has waited.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '../../ui/kit/tokens.css'
import type { IntegrationRecord } from '../../../main/integrations/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, refused } from '../../for-tests/project-screen'
import { dockerOf, ENGINE, programOf, recordOf, serviceOf } from '../../integrations/for-tests'
import { BUILT_IN_STANDARD } from '../../projects/template-model'
import { openWelcome } from '../for-tests'

/**
 * Matches the beginning only, since a row's accessible name goes on with the text of its other
 * cells. The name enters the pattern unescaped, so it must hold no characters that are special
 * there.
 */
const row = (name: string) => page.getByRole('row', { name: new RegExp(`^${name}`) })
const button = (name: string | RegExp) => page.getByRole('button', { name })

/** What a test of a connection answers. Without more, the tool has passed it. */
const tested = (more: object) =>
  ok({
    ok: true,
    message: 'Fine.',
    latencyMs: 9,
    local: null,
    mcp: null,
    integration: null,
    mirrorError: null,
    ...more,
  })

/**
 * `answers` comes last and so wins over the defaults. By default only Claude Code is in the
 * workspace. There is no default here for `integrations:test-connection`: a test that presses
 * Connect brings its own.
 */
const open = (answers: Parameters<typeof openWelcome>[1] = {}) =>
  openWelcome('integrations', {
    'templates:list': () => ok([BUILT_IN_STANDARD]),
    'integrations:list': () => ok([recordOf('claude_code')]),
    'integrations:list-checks': () => ok([]),
    'integrations:local-status': toolId => ok(programOf({ toolId })),
    'integrations:mcp-status': toolId => ok(serviceOf({ toolId })),
    ...answers,
  })

test('every tool that the template calls stands there with its stages, and one is connected', async () => {
  // The handler copies this array at each call, so a record pushed later shows up with the next
  // reload.
  const connected: IntegrationRecord[] = [recordOf('claude_code')]
  await open({ 'integrations:list': () => ok([...connected]) })
  await expect
    .element(page.getByText(/^We scanned this computer for the 12 tools Standard MVP uses\./))
    .toBeVisible()
  await expect.element(row('Claude Code').getByText('01–07 · 09')).toBeVisible()
  // Only Claude Code is connected. Tools that work here but aren't in the workspace yet count
  // among the nine.
  await expect.element(page.getByText('1 of 12 ready · 9 need attention · 2 set up later')).toBeVisible()
  // Twelve tools and the header row.
  expect(page.getByRole('row').elements()).toHaveLength(13)
  await expectAccessible()

  answer({
    'integrations:test-connection': toolId => {
      // Has to happen before the answer: the step reloads the list once the test is over, and VASK
      // turns to "Ready" only if its record is in there by then.
      connected.push(recordOf(toolId))
      return tested({})
    },
  })
  await button('Connect VASK').click()
  await expect.element(row('VASK').getByText('Ready')).toBeVisible()
  // The test itself still passes, as `tested` says `ok: true`. So this takes the branch that shows
  // a message without opening the tool's panel.
  answer({ 'integrations:test-connection': () => tested({ mirrorError: 'Not allowed.' }) })
  await button('Connect Semgrep').click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('Semgrep works on this computer, but the workspace couldn’t be updated: Not allowed.')
})

test('a test that fails opens the tool, which closes again and is looked at anew', async () => {
  await open({ 'integrations:test-connection': () => tested({ ok: false, message: 'Not signed in.' }) })
  await button('Connect VASK').click()
  const drawer = page.getByRole('dialog', { name: 'VASK' })
  await expect.element(drawer).toBeVisible()
  // Of this template, like the table behind it.
  await expect.element(drawer.getByText(/ · used in stages 01 and 06$/)).toBeVisible()
  await expectAccessible()
  // Nothing was typed in the panel, so it closes without the question about unsaved changes.
  await userEvent.keyboard('{Escape}')
  await expect.element(drawer).not.toBeInTheDocument()
  await expect.element(row('VASK')).toHaveFocus()
  // Closing the panel leaves the message of the failed test standing.
  await expect.element(page.getByText('Not signed in.')).toBeVisible()
  // One call comes from the scan on opening, a further one from closing the panel.
  expect(callsOf('integrations:local-status').filter(([toolId]) => toolId === 'vask').length).toBeGreaterThan(
    1,
  )
})

test('a press beside a tool’s panel asks before what was typed there is lost', async () => {
  // Every service gets Docker's answer, which does no harm as only Docker's row is used. The
  // refused test makes a press on Connect end in the open panel.
  await open({
    'integrations:mcp-status': () => ok(dockerOf(ENGINE)),
    'integrations:test-connection': () => tested({ ok: false, message: 'No server.' }),
  })
  await row('Docker').getByRole('button').first().click()
  const drawer = page.getByRole('dialog', { name: 'Docker' })
  await drawer.getByRole('button', { name: 'Add a remote host' }).click()
  const host = drawer.getByLabelText('Host', { exact: true })
  await host.fill('203.0.113.10')

  // The panel's backdrop reacts only to a press whose target is the backdrop itself, so the point
  // must lie outside the panel. The event has to bubble, because React listens at the root.
  const pressBeside = () =>
    document
      .elementFromPoint(20, 400)!
      .dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }))
  const question = page.getByRole('alertdialog')
  pressBeside()
  await question.getByRole('button', { name: 'Keep editing' }).click()
  // The form must have stayed mounted behind the question, with its value.
  await expect.element(host).toHaveValue('203.0.113.10')
  pressBeside()
  await question.getByRole('button', { name: 'Discard changes' }).click()
  await expect.element(drawer).not.toBeInTheDocument()
})

test('GitHub that can’t be asked holds nothing up', async () => {
  // One stage that names only GitHub keeps the list down to two tools.
  const [first] = BUILT_IN_STANDARD.stages
  await open({
    'templates:list': () => ok([{ ...BUILT_IN_STANDARD, stages: [{ ...first!, tools: ['github'] }] }]),
    'repos:status': () => refused('The keyring is locked.'),
  })
  // Beside it stands the agent, which the stage needs though it doesn't name one.
  await expect.element(page.getByText('1 of 2 ready · 1 needs attention')).toBeVisible()
  await expect.element(row('GitHub').getByText('The keyring is locked.')).toBeVisible()
  // The button is disabled while a tool is being checked, so this shows that a failed scan counts
  // as finished.
  await expect.element(button('Scan again')).toBeEnabled()
  await button('Try again').click()
  // Once on opening and once for "Try again", which scans this one tool.
  await expect.poll(() => callsOf('repos:status').length).toBe(2)
})

test('a reviewer is told who connects tools', async () => {
  const reviewer = me()
  reviewer.permissions.canManageIntegrations = false
  // The permission reaches the step through the workspace's answer, so that is what gets replaced.
  await open({ 'workspace:resolve': () => ok({ status: 'ready', me: reviewer }) })
  await expect.element(button('Connect VASK')).toBeDisabled()
  await expect
    .element(button('Connect VASK'))
    .toHaveAttribute('title', 'Admins and product builders connect tools to the workspace.')
})

test('a template that can’t be had is not one without tools', async () => {
  await open({ 'templates:list': () => refused('The service is away.') })
  await expect.element(page.getByText('The service is away.')).toBeVisible()
  // The same template, now loaded but without stages: the words must differ from those for a
  // failed load.
  answer({ 'templates:list': () => ok([{ ...BUILT_IN_STANDARD, stages: [] }]) })
  await button('Try again').click()
  await expect.element(page.getByText('This template’s stages call no tools.')).toBeVisible()
  // Nothing is being scanned here; the button is off because the list is empty.
  await expect.element(button('Scan again')).toBeDisabled()
})
