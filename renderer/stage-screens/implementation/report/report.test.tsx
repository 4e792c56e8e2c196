/*
 * Renders the checks line and the report dialog together in a real browser page, under the session
 * providers, with a fake bridge in place of the main process. Each test answers pipeline channels,
 * opens the screen, then presses buttons and reads the page by role and text. Both components
 * share one stage handle, so a reply to an action or a pushed event reaches them through the same
 * state. The setup before each test gives a default answer for the stage state, so a test that
 * needs another one has to answer that channel before it calls open().
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf, push } from '../../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../../for-tests/project-screen'
import { AuthProvider, WorkspaceProvider } from '../../../ui/session'
import { isShown } from '../../common'
import { blocked, reportOf, review } from '../for-tests'
import { useStage06 } from '../use-stage06'
import { ChecksLine } from './checks-line'
import { ReportDialog } from './report-dialog'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const close = vi.fn()
/**
 * The checkout matters: with null in its place the fix button is disabled, as the test without a
 * checkout shows, and the tests that press it couldn’t run.
 */
const view = { ...blocked, checkout: '~/Plovin/tidewatch' }

/**
 * Renders nothing until the handle’s state has loaded, so the tests wait for elements to appear.
 * The second phase is passed because the blocked report speaks of phase 2.
 */
function Screen() {
  const handle = useStage06('prj_tidewatch')
  if (!isShown(handle)) return null
  return (
    <>
      <ChecksLine handle={handle} phase={handle.state.phases[1]!} />
      <ReportDialog handle={handle} onClose={close} />
    </>
  )
}

const open = () =>
  render(
    <AuthProvider>
      <WorkspaceProvider>
        <Screen />
      </WorkspaceProvider>
    </AuthProvider>,
  )

beforeEach(async () => {
  // The mock is shared by the whole module, so calls left from an earlier test would break the
  // checks that nothing was closed.
  close.mockClear()
  await openProjectScreen('/pipeline/stage/6', { 'pipeline:stage06-state': () => ok(view) })
})

test('what holds a pull request up is told, and the agent is sent to mend it', async () => {
  answer({ 'pipeline:stage06-fix-pull-request': () => refused('The coding agent is working on this stage.') })
  await open()
  await expect.element(page.getByText('FAIL src/alarm/levels.test.ts › warns once a storm')).toBeVisible()
  await expect.element(page.getByRole('link', { name: 'unit tests' })).toHaveAttribute('target', '_blank')
  await expectAccessible()
  await button('Fix with Claude Code').click()
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('The coding agent is working on this stage.')
  // A refusal keeps the dialog open with its reason in an alert; the accepted second try below
  // closes it exactly once.
  expect(close).not.toHaveBeenCalled()
  answer({ 'pipeline:stage06-fix-pull-request': () => ok(view) })
  await button('Fix with Claude Code').click()
  // The dialog closes after the bridge has replied, which is later than the click, so the count is
  // polled.
  await expect.poll(() => close.mock.calls.length).toBe(1)
})

test('a key that is on its way when the report opens presses nothing', async () => {
  await open()
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // Enter and Space activate a link or button that has focus. With focus on neither, a key pressed
  // just before the dialog appeared can’t start a fix or a rerun.
  expect(document.activeElement?.matches('a, button')).toBe(false)
  await userEvent.keyboard('{Enter} ')
  expect(callsOf('pipeline:stage06-fix-pull-request')).toEqual([])
  expect(callsOf('pipeline:stage06-rerun-checks')).toEqual([])
  expect(close).not.toHaveBeenCalled()
})

test('while one action is on its way the others wait, and what is new is shown in place', async () => {
  let finish = () => {}
  answer({
    'pipeline:stage06-rerun-checks': () =>
      new Promise(resolve => {
        finish = () => resolve(ok({ ...view, report: reportOf() }))
      }),
  })
  await open()
  await button('Re-run CI').click()
  await expect.element(button('Re-run CI')).toHaveAttribute('aria-busy', 'true')
  await expect.element(button('Fix with Claude Code')).toBeDisabled()
  await expect.element(button('Checked just now')).toBeDisabled()
  // The reply carries a whole new view, and the dialog shows its verdict without being reopened.
  finish()
  await expect.element(page.getByText('PR #18 can be merged: approve phase 2 to merge it.')).toBeVisible()
  await expect.element(button('Re-run CI')).toBeDisabled()
  // An event from the main process replaces what the reply brought, so the same open dialog goes
  // back to the blocked verdict.
  push('pipeline:stage06-event', view)
  await expect.element(page.getByText('Blocked')).toBeVisible()
})

test('a report that isn’t there yet is asked for, and asked for again when that fails', async () => {
  answer({
    'pipeline:stage06-state': () => ok({ ...review, report: null }),
    'pipeline:stage06-refresh-checks': () => refused('Couldn’t reach GitHub.'),
  })
  await open()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Couldn’t reach GitHub.')
  answer({ 'pipeline:stage06-refresh-checks': () => ok(view) })
  // last() takes the last match in document order, which keeps the click unambiguous should both
  // components show a button with this name.
  await button('Check again').last().click()
  await expect.element(page.getByText('Phase 2 can’t be approved until this PR is mergeable.')).toBeVisible()
})

test('without a checkout here nothing can be mended, and the files of a conflict aren’t known', async () => {
  // The conflict is known but no files are listed for it, and canFix is true, so it is the null
  // checkout that disables the button.
  const report = reportOf({ mergeable: 'conflicts', problems: ['Conflicts with main'], canFix: true })
  answer({ 'pipeline:stage06-state': () => ok({ ...view, checkout: null, report }) })
  await open()
  await expect.element(page.getByText(/the files show up once this computer has/)).toBeVisible()
  await expect.element(button('Fix with Claude Code')).toBeDisabled()
  await expect
    .element(button('Fix with Claude Code'))
    .toHaveAttribute('title', 'This computer has no checkout of the project')
})

test.each([
  ['none', false, 'No checks reported'],
  ['none', true, 'Couldn’t read the checks: GitHub answered 403. — merging needs them green'],
  ['pending', false, '1 of 3 checks passed — merging needs them green'],
] as const)(
  'a merge is said to need green checks only where it waits for them: %s, unread: %s',
  async (state, unread, said) => {
    // The summary is the part of the expected text before the dash: “1 of 3 checks passed —
    // merging needs them green” gives “1 of 3 checks passed”. Where unread is false, spreading
    // false adds no key at all.
    const checks = { state, summary: said.split(' — ')[0]!, checkedAt: '', ...(unread && { unread }) }
    const phases = view.phases.map(phase => ({ ...phase, checks }))
    // Green checks are required in every row, so the first row proves that having no checks
    // doesn’t by itself add the words about merging.
    const settings = { ...view.settings, requireGreenChecks: true }
    answer({ 'pipeline:stage06-state': () => ok({ ...view, phases, settings }) })
    await open()
    // The exact match makes the first row fail if those words were appended to it.
    await expect.element(page.getByText(said, { exact: true })).toBeInTheDocument()
  },
)
