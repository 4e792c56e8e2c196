/*
 * Renders the whole app in a browser at the screen of stage 9 and checks what it shows and what it
 * asks of the main process, which a fake bridge stands in for. Before each test the screen's route
 * is opened with default answers. A test then renders a prepared state, replaces answers just
 * before the click that needs them, and pushes events to change the state from outside. What was
 * sent is read from the bridge's record of calls, refused ones included.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Stage09View } from '../../../main/stages/validation/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import {
  approved,
  asking,
  canceled,
  failed,
  fixing,
  fresh,
  interrupted,
  locked,
  outdated,
  overtaken,
  planning,
  ready,
  review,
  running,
  untargeted,
  waivedReady,
} from './for-tests'

const PROJECT = 'prj_tidewatch'
/**
 * A data URL, so that an image loads without a file and its `src` can be compared with this text.
 */
const PICTURE = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='

/**
 * `exact` holds for names given as text, so “Answer” doesn't also find a longer name. A regular
 * expression is matched as it is.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const shows = (state: Stage09View) => answer({ 'stage09:state': () => ok(state) })
/**
 * The answer has to be in place before the app renders and asks for the state. The wait for the
 * heading matters to tests that read the DOM directly afterwards, since such a read doesn't retry.
 */
const open = async (state: Stage09View) => {
  shows(state)
  await render(<App />)
  await expect.element(page.getByRole('heading', { level: 1 })).toBeVisible()
}
/**
 * Finds the row by text anywhere in it, so it is still found when its note, error or buttons
 * change.
 */
const row = (name: string) => page.getByRole('listitem').filter({ hasText: name })

// The answers that the tests share. A test replaces one by answering the same channel again.
beforeEach(() =>
  openProjectScreen('/pipeline/stage/9', {
    'pipeline:get-project': () => ok(projectOf(stagesOf([]))),
    'stage09:screenshot': () => ok(PICTURE),
    'comments:list': () => ok([]),
  }),
)

const elsewhere = { number: 2, device: 'Desk', memberId: 'mbr_rui12345', quietMs: 0 }
/**
 * No account, and three scenarios that need one: the notice then reads “3 scenarios need a
 * signed-in user”.
 */
const nobody = { username: null, needed: 3, error: null }
// A question shows itself once, and that is another test's.
const anotherQuestion = { ...asking.autoFix.question!, at: '2026-03-05T14:00:00Z' }

// Each case gives the state and the labels of the enabled primary buttons it must lead to. An
// empty list means that there is none, as while the agent plans, runs or fixes.
test.each<[string, Stage09View, string[]]>([
  ['the deployment isn’t approved', locked, ['Open stage 08']],
  ['nothing is deployed', untargeted, ['Open stage 08']],
  [
    'no stage deploys',
    { ...untargeted, upstream: { ...untargeted.upstream!, kind: 'testing' } },
    ['Open pipeline'],
  ],
  ['nothing was validated', fresh, ['Run validation']],
  ['it is planned', planning, []],
  ['it runs', running, []],
  ['it runs on another computer', { ...running, working: null, elsewhere }, []],
  ['it was canceled', canceled, ['Re-run validation']],
  ['it was cut off', interrupted, ['Re-run validation']],
  ['it didn’t finish', failed, ['Re-run validation']],
  ['something fails', review, ['Fix with Claude Code']],
  ['nobody could sign in', { ...review, testAccount: nobody }, ['Add test account']],
  ['the failure is being mended', fixing, []],
  ['another version answers', outdated, ['Re-run validation']],
  [
    'another version answers than the one that the agent asks about',
    { ...asking, outdated: outdated.outdated, autoFix: { ...asking.autoFix, question: anotherQuestion } },
    ['Re-run validation'],
  ],
  ['everything holds', ready, ['Approve and go to production']],
  ['the failure is ignored', waivedReady, ['Approve and go to production']],
  ['it is approved', approved, ['Go to stage 10']],
  ['the approved version was replaced', overtaken, ['Re-run validation']],
])('one thing leads on when %s', async (_, state, ways) => {
  await open(state)
  const primary = document.querySelectorAll('main [data-variant="primary"]:enabled')
  // The set lets the same action stand in two places on the screen, while two different primary
  // actions fail the test.
  expect([...new Set([...primary].map(({ textContent }) => textContent))]).toEqual(ways)
  await expectAccessible()
})

test('that a validation didn’t finish is said once, and why', async () => {
  await open(failed)
  await expect.element(page.getByText('The browser closed and didn’t open again.')).toBeVisible()
  // `all()` looks once and doesn't wait, so it comes after the awaited message.
  expect(page.getByText('The validation didn’t finish').all()).toHaveLength(1)
})

test('why an interrupted validation can’t begin again is said, and that it was interrupted only once', async () => {
  const error = { code: 'interrupted', message: 'Interrupted: Plovin was quit while this stage was running.' }
  // The same message stands in the run and as the state's own error, which is how the interruption
  // could be told twice.
  const cutOff: Stage09View = {
    ...interrupted,
    run: { ...interrupted.run!, status: 'failed', error },
    error: error.message,
  }
  await open(cutOff)
  await expect.element(page.getByText(/^The app quit while it ran/)).toBeVisible()
  await expect.element(page.getByText(error.message)).not.toBeInTheDocument()
  // Still the interrupted run, but the state's error now differs from the run's. It is news to the
  // user and has to be shown.
  push('stage09:event', { ...cutOff, error: 'Chromium isn’t installed.' })
  await expect.element(page.getByText('Chromium isn’t installed.')).toBeVisible()
})

test('the first failure shows what the browser saw, and is ignored with a reason', async () => {
  await open(review)
  const failure = row('The duty officer sees two changed levels')
  await expect.element(failure).toHaveTextContent('High water 6.4 m” on /warnings/1042: not on the page')
  // Nothing was clicked: the first failure is open from the start. The image has an empty `alt`
  // and so no image role to find it by, hence the query. It is loaded after the row appears, hence
  // the polling.
  await expect.poll(() => failure.element().querySelector('img')?.src).toBe(PICTURE)

  await failure.getByRole('button', { name: 'Ignore' }).click()
  const dialog = page.getByRole('dialog', { name: 'Ignore S-01?' })
  // Typed without a click first, so the dialog must have put the focus into its field. Spaces
  // alone are no reason, and the button stays disabled.
  await userEvent.keyboard('  ')
  await expect.element(dialog.getByRole('button', { name: 'Ignore scenario' })).toBeDisabled()
  // The field now holds “  One level only. ”, and the calls checked at the end show that it is
  // sent without the outer spaces.
  await userEvent.keyboard('One level only. ')
  answer({ 'stage09:ignore': () => refused('The validation is still running.', 'busy') })
  await dialog.getByRole('button', { name: 'Ignore scenario' }).click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('The validation is still running.')
  // The refusal has left the dialog open with its text, so the second click sends the same reason
  // without typing it again.
  answer({ 'stage09:ignore': () => ok(waivedReady) })
  await dialog.getByRole('button', { name: 'Ignore scenario' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The note is the one in the answered state, not the words typed above: the row shows what the
  // main process returns.
  await expect.element(failure).toHaveTextContent('Ignored: The test forecast has one level only.')
  // The “Ignore” button is gone by now. The focus has to be on the row's first button, where
  // `focusRow` puts it.
  await expect.element(failure.getByRole('button').first()).toHaveFocus()
  await expect.element(page.getByText('failed · 1 ignored')).toBeVisible()
  // What only follows from its scenarios is taken back with them.
  await expect.element(button('Stop ignoring R-01')).not.toBeInTheDocument()

  answer({ 'stage09:ignore': () => ok(review) })
  await failure.getByRole('button', { name: 'Undo' }).click()
  await expect.element(button('Ignore R-01')).toBeVisible()
  const target = { kind: 'scenario', id: 'S-01' }
  // Three calls were made: the refused one, which `slice(1)` drops, the accepted one and the undo.
  // Null in place of a reason takes the ignoring back.
  expect(callsOf('stage09:ignore').slice(1)).toEqual([
    [PROJECT, target, 'One level only.'],
    [PROJECT, target, null],
  ])
})

test('pictures that aren’t on this computer are missed, and those of a new run are read anew', async () => {
  // Null says that this computer lacks the picture, which the dialog words differently from one
  // still loading.
  answer({ 'stage09:screenshot': (_, key) => ok(key === 'S-02' ? null : PICTURE) })
  await open(review)
  await button('Screenshot of S-02').click()
  const dialog = page.getByRole('dialog', { name: 'S-02 · A first warning shows the whole forecast' })
  await expect.element(dialog).toHaveTextContent('The screenshot isn’t on this computer.')
  answer({ 'stage09:screenshot': () => ok(PICTURE) })
  // `useShot` reads as of the run's id, so the new id makes the open dialog ask again and get the
  // picture.
  push('stage09:event', { ...review, run: { ...review.run!, id: 'run_18' } })
  await expect.element(dialog.getByRole('img', { name: 'Screenshot of S-02' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // The count comes from the scenarios and not from loaded files.
  await page.getByRole('tab', { name: 'Screenshots (10)' }).click()
  await button('Open the screenshot of S-07').click()
  await expect.element(page.getByRole('dialog', { name: /^S-07/ })).toBeVisible()
  await expectAccessible()
})

test('the test account goes to the main process alone, and the validation runs again with it', async () => {
  await open({ ...review, testAccount: nobody })
  await expect.element(page.getByText('3 scenarios need a signed-in user')).toBeVisible()
  await button('Add test account').click()
  const dialog = page.getByRole('dialog', { name: 'Test account for the validation' })
  await dialog.getByLabelText('Username or email').fill(' officer ')
  await expect.element(dialog.getByRole('button', { name: 'Save and re-run' })).toBeDisabled()
  await dialog.getByLabelText('Password').fill(' s3cret ')
  answer({ 'stage09:set-test-account': () => refused('Encrypted storage is unavailable.', 'unavailable') })
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('Encrypted storage is unavailable.')
  // Saving is followed by a new run, so both channels need an answer before Enter is pressed.
  answer({ 'stage09:set-test-account': () => ok(review), 'stage09:start': () => ok(planning) })
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Cancel run')).toBeVisible()
  // The username loses its outer spaces, while the password keeps them, as they may belong to it.
  // Both the refused and the accepted call carry this same account.
  const account = { username: 'officer', password: ' s3cret ' }
  expect(callsOf('stage09:set-test-account')).toEqual([
    [PROJECT, account],
    [PROJECT, account],
  ])
  // Searched for without the spaces, so that a trimmed copy would be found too.
  expect(JSON.stringify(localStorage)).not.toContain('s3cret')
})

// `FixBar` remembers presented questions in its module, and so across the tests here. This has to
// be the first test to show this question, or its dialog wouldn't open by itself. That is why the
// table above uses one with another time.
test('a question of the agent shows itself once, and an answer that isn’t sent is kept', async () => {
  await open(asking)
  const dialog = page.getByRole('dialog', { name: 'Claude Code needs you' })
  await expect.element(dialog).toHaveTextContent('with the last warning that was sent')
  await expectAccessible()
  await userEvent.keyboard('The one that was sent.')
  await button('Later').click()
  // Another state with the same question: its key is known already, so the dialog must stay closed
  // until “Answer” is clicked.
  push('stage09:event', { ...asking, checkout: null })
  await expect.element(dialog).not.toBeInTheDocument()
  await button('Answer').click()
  await expect.element(dialog.getByRole('textbox')).toHaveValue('The one that was sent.')
  answer({ 'stage09:fix': () => refused('The agent isn’t waiting for an answer.', 'invalid_state') })
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('The agent isn’t waiting for an answer.')
  answer({ 'stage09:fix': () => ok(fixing) })
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await expect.element(page.getByText('Fixing it · attempt 1 of 3')).toBeVisible()
  expect(callsOf('stage09:fix').at(-1)).toEqual([PROJECT, 'The one that was sent.'])
  // The same question once more, after its answer was accepted: the kept draft must be gone by
  // then.
  push('stage09:event', asking)
  await button('Answer').click()
  await expect.element(dialog.getByRole('textbox')).toHaveValue('')
})

test('what is shown is approved, and leads to production', async () => {
  await open(ready)
  answer({ 'stage09:approve': () => refused('Run #18 changed. Look at it, then approve.', 'conflict') })
  await button('Approve and go to production').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Run #18 changed.')
  answer({ 'stage09:approve': () => ok(approved) })
  await button('Approve and go to production').click()
  // The route is no element that could be awaited, so it is polled until the navigation is done.
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/10')
  // The refusal changes nothing in what is sent: exactly two calls, with equal arguments.
  expect(callsOf('stage09:approve')).toEqual(Array(2).fill([PROJECT, null, 'report-3']))
})

test('the report is read beside its comments, saved and shown in its folder', async () => {
  await open(review)
  await page.getByRole('tab', { name: 'Validation-report.md' }).click()
  await expect.element(page.getByRole('heading', { name: 'Validation report' })).toBeVisible()
  answer({ 'stage09:download-report': () => refused('The disk is full.') })
  await button('Download report').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('The disk is full.')
  await button(/^screenshots\//).click()
  expect(callsOf('stage09:reveal')).toEqual([[PROJECT, 'screenshots']])
  await button('Read Claude’s summary').click()
  const summary = page.getByRole('dialog', { name: 'Claude’s summary' })
  await expect.element(summary).toHaveTextContent('8/10 scenarios passed · 5/6 requirements verified')
  // A new run begins while the summary is open, and the dialog has to close with it.
  push('stage09:event', planning)
  await expect.element(summary).not.toBeInTheDocument()
  await expect.element(page.getByText('Kept when a scenario fails')).toBeVisible()
})

test('whoever may only comment starts, ignores and approves nothing, yet reads the settings', async () => {
  const reader = me()
  const permissions = { ...reader.permissions, canApproveDocuments: false, canApproveCode: false }
  answer({
    'workspace:resolve': () =>
      ok({ status: 'ready', me: { ...reader, permissions: { ...permissions, canDeploy: false } } }),
  })
  // The permissions are answered before this, because the app resolves the workspace as it starts.
  await open(ready)
  await expect.element(page.getByText('Waiting for a builder’s approval')).toBeVisible()
  await expect.element(button('Approve and go to production')).toBeDisabled()
  await expect.element(button('Re-run validation')).toBeDisabled()
  await expect.element(button('Test settings')).toBeEnabled()
  push('stage09:event', review)
  // Two ways of withholding: the fix stays visible but disabled, while the button for ignoring
  // isn't there at all.
  await expect.element(button('Fix with Claude Code')).toBeDisabled()
  await expect.element(button('Ignore R-01')).not.toBeInTheDocument()
})
