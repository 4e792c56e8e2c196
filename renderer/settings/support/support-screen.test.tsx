/*
 * Drives the whole app at the support settings in a real browser, against a fake bridge in place
 * of the main process. Each test opens the screen with a status, then clicks as a user would and
 * checks what is shown. Answers set through the bridge decide how requests turn out, while pushed
 * statuses stand for changes that the service reports by itself. The fake answers can be replaced
 * halfway, so the order of answer, push and click matters within a test.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { OFF_STATUS } from '../../ui/data/remote-support'
import '../../ui/kit/tokens.css'
import type { RemoteSupportStatus } from '../../../main/mcp-support/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { App } from '../../ui/app/app'

const CODE = 'PLV-7KQM-42XB'
/**
 * With 59 minutes the countdown starts just below 59:00, which fits the pattern 5\d:\d\d. That
 * leaves about nine minutes before a slow run would fail.
 */
const inMinutes = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString()
/**
 * A function and not a constant, so that the end is counted from the moment of use and not from
 * when the file was loaded.
 */
const waiting = (): RemoteSupportStatus => ({
  ...OFF_STATUS,
  phase: 'waiting',
  code: CODE,
  expiresAt: inMinutes(59),
})
/**
 * The time has no zone, so JavaScript reads it as local time. It therefore shows as 09:05 wherever
 * the tests run.
 */
const RUI = { name: 'Rui Sá', email: 'rui@halden.example', at: '2030-01-07T09:05:00' }
const PROJECTS = [
  { projectId: 'prj_1', name: 'Guest Book', root: '~/Plovin/guest-book' },
  { projectId: 'prj_2', name: 'Tidewatch', root: '~/Plovin/tidewatch' },
]

/**
 * Exact names keep "Allow project files…" and "Allow files" apart, and likewise the titles of the
 * switches.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const toggle = (name: string) => page.getByRole('switch', { name, exact: true })

/**
 * Opens the screen in the given status. The answers are spread last, so a test can also replace
 * the one for the status itself.
 */
async function open(status: RemoteSupportStatus = OFF_STATUS, answers: Parameters<typeof answer>[0] = {}) {
  await openProjectScreen('/settings/support', { 'remote-support:status': () => status, ...answers })
  await render(<App />)
  await expect.element(toggle('Remote support')).toBeVisible()
  // The window keeps its status from one test to the next.
  push('remote-support:changed', status)
}

// Covers the switch running ahead of the service: on at once, back to off after a refusal, and on
// for good after a second try.
test('the code is there to read out once the service has it, and a failed start says why', async () => {
  // Does nothing until a start request comes in. Each request then puts its own resolve function
  // here, so the test decides when and how that request is answered.
  let start = (_: ReturnType<typeof refused> | ReturnType<typeof ok<RemoteSupportStatus>>) => {}
  const answered = () => new Promise<Parameters<typeof start>[0]>(resolve => (start = resolve))
  await open(OFF_STATUS, { 'remote-support:start': answered })
  await toggle('Remote support').click()
  await expect.element(page.getByRole('status', { name: 'Getting a code' })).toBeVisible()
  await expect.element(toggle('Remote support')).toBeChecked()
  // Until this call the request hangs, which is what keeps the skeleton and the checked switch in
  // view for the checks above.
  start(refused('Sign in to Plovin to start remote support.'))
  await expect.element(page.getByRole('alert')).toHaveTextContent('Sign in to Plovin')
  await expect.element(toggle('Remote support')).not.toBeChecked()
  await button('Dismiss').click()

  await toggle('Remote support').click()
  start(ok(waiting()))
  await expect.element(page.getByText(CODE)).toBeVisible()
  await expect.element(page.getByText(/^Ends in 5\d:\d\d$/).first()).toBeVisible()
  await expect.element(page.getByText('Nothing looked at yet')).toBeVisible()
  await expectAccessible()
})

test('the user sees who looks on and what at, and ends it', async () => {
  // One denied and one allowed look, to cover both forms of a row: with a path and an error, and
  // with neither.
  const activity: RemoteSupportStatus['activity'] = [
    {
      at: RUI.at,
      tool: 'read_file',
      group: 'code',
      outcome: 'denied',
      error: 'blocked_path',
      summary: '.env',
    },
    { at: RUI.at, tool: 'read_log', group: 'diagnostics', outcome: 'ok' },
  ]
  // The activity stays in the ended status, so the list has to outlive the session until the user
  // clears it.
  const ended: RemoteSupportStatus = { ...OFF_STATUS, phase: 'ended', endedReason: 'user_ended', activity }
  await open(
    { ...waiting(), phase: 'attached', staff: RUI, activity },
    { 'remote-support:stop': () => ok(ended) },
  )
  // The staff panel puts the end in lower case, as it stands in the middle of the line here. The
  // code panel shows it as "Ends in".
  await expect.element(page.getByText(/^Since 09:05 · ends in 5\d:\d\d · code PLV-7KQM-42XB$/)).toBeVisible()
  // A locator searches again at each check, so this one still works after the screen has changed
  // from attached to ended.
  const looks = page.getByRole('list', { name: 'Remote support activity' }).getByRole('listitem')
  await expect
    .element(looks.nth(0))
    .toHaveTextContent('09:05:00read_file · Project files.envDenied · blocked_path')
  await expect.element(looks.nth(1)).toHaveTextContent('09:05:00read_log · DiagnosticsOK')
  await expectAccessible()

  await button('End session').click()
  await expect.element(page.getByText(/^You ended the session\. Turn on/)).toBeVisible()
  await expect.element(looks.nth(1)).toBeVisible()
  // Clear sends the same request as End session. The answer is replaced first, so that this second
  // stop leads to the off status.
  answer({ 'remote-support:stop': () => ok(OFF_STATUS) })
  await button('Clear').click()
  await expect.element(looks.first()).not.toBeInTheDocument()
})

// Goes through a refusal, a success, a session that ends with the dialog open, and the end of
// sharing.
test('project files are shared only as far as they are picked', async () => {
  await open(OFF_STATUS)
  await expect.element(button('Allow project files…')).toBeDisabled()
  // The session goes live without the screen being opened anew, which must enable the button that
  // was disabled just before.
  push('remote-support:changed', waiting())
  answer({
    'remote-support:code-candidates': () => ok(PROJECTS),
    'remote-support:allow-code': () => refused('None of these projects has a checkout on this computer.'),
  })
  await button('Allow project files…').click()
  await expect.element(page.getByText('0 of 2 selected')).toBeVisible()
  await expect.element(button('Allow files')).toBeDisabled()
  await page.getByRole('checkbox', { name: 'Tidewatch' }).click()
  await expectAccessible()
  await button('Allow files').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('None of these projects')
  // One call, with the list of picked ids as its only argument. Guest Book was offered but not
  // picked, so its id must not be in there.
  expect(callsOf('remote-support:allow-code')).toEqual([[['prj_2']]])

  // A live session that shares both projects. It serves as the answer to allowing them and,
  // further down, as the status of the next session.
  const shared = { ...waiting(), groups: { ...OFF_STATUS.groups, code: true }, codeProjects: PROJECTS }
  answer({
    'remote-support:allow-code': () => ok(shared),
    'remote-support:revoke-code': () => ok(waiting()),
    // One of them has no folder here any more.
    'remote-support:code-candidates': () => ok(PROJECTS.slice(1)),
  })
  // The refusal left the dialog open with Tidewatch still picked, so the same button can be
  // pressed again. This time the answer closes it.
  await button('Allow files').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await button('Change projects…').click()
  // Two projects are shared, but only Tidewatch is offered now. A shared project that is no longer
  // on offer must not count, or this would say 2 of 1.
  await expect.element(page.getByText('1 of 1 selected')).toBeVisible()
  // The session ends meanwhile, and the question with it.
  push('remote-support:changed', { ...OFF_STATUS, phase: 'ended', endedReason: 'expired' })
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // Live again and sharing. The dialog was open when the last session ended, and it must not come
  // back with this one.
  push('remote-support:changed', shared)
  await button('Stop sharing files').click()
  // Enabled, because only the sharing has ended: the answer to the revoke is a session that still
  // waits for support.
  await expect.element(button('Allow project files…')).toBeEnabled()
})

test('the logs are saved where the user says', async () => {
  await open(OFF_STATUS, { 'diagnostics:export-logs': () => ok('~/Downloads/plovin-logs.jsonl') })
  await button('Export logs').click()
  await expect.element(page.getByText('Saved logs to ~/Downloads/plovin-logs.jsonl')).toBeVisible()
  // Null in place of a path means there is no saved file to name. The notice of the first export
  // has to go as well, or it would seem to speak of this one.
  answer({ 'diagnostics:export-logs': () => ok(null) })
  await button('Export logs').click()
  await expect.element(page.getByText(/^Saved logs/)).not.toBeInTheDocument()
})
