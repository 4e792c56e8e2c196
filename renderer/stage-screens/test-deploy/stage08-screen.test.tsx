/*
 * Runs the whole app in a browser against a fake bridge and checks what the screen of stage 8
 * shows and which calls it makes. A test sets replies with `answer`, opens the screen in a given
 * `Stage08View`, acts as the user would or sends a new state with `push`, and then reads the page
 * and `callsOf`. A reply has to be in place before the step that asks for it, and replacing it
 * midway is how a refusal followed by a success is played. The states come from the fixtures next
 * to this file, mostly varied by spreading one and changing a few fields.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Stage08View } from '../../../main/stages/test-deploy/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { AUTO_START } from '../../ui/format'
import { stageOf } from '../for-tests'
import {
  approved,
  blocked,
  diagnosed,
  failed,
  fixing,
  idle,
  interrupted,
  investigating,
  linesOf,
  live,
  locked,
  preview,
  running,
  SMOKE_LOG,
  stepsAt,
  stepsWithCounts,
  talked,
  talking,
  unreachable,
  unset,
  waiting,
} from './for-tests'

/**
 * The screen passes this id as the first argument of its stage calls, so the expected calls below
 * begin with it.
 */
const PROJECT = 'prj_tidewatch'

/**
 * `exact` makes a string match the whole name, so 'Deploy to test' can't be met by a longer label.
 * It has no effect on a regular expression, which tests use where part of the name varies.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const shows = (state: Stage08View) => answer({ 'stage08:state': () => ok(state) })
/**
 * The reply is set before rendering because the app asks for the state as it loads. Waiting for
 * the heading matters to tests that query the document directly afterwards, since such queries
 * don't retry.
 */
const open = async (state: Stage08View) => {
  shows(state)
  await render(<App />)
  await expect.element(page.getByRole('heading', { level: 1 })).toBeVisible()
}

// The result is returned, so that Vitest waits for it if it is a promise. These replies are the
// common ground; a test adds or replaces its own.
beforeEach(() =>
  openProjectScreen('/pipeline/stage/8', {
    'pipeline:get-project': () => ok(projectOf(stagesOf([]))),
    'stage08:step-log': () => ok(SMOKE_LOG),
  }),
)

// The number is how many starts are expected. A failed deployment is started again, and the reply
// `running` brings up the cancel button; a live one is left alone and offers approval.
test.each([
  ['has failed', failed, 1],
  ['is live', live, 0],
])('whoever comes to deploy starts once when the last deployment %s', async (_, state, starts) => {
  answer({ 'stage08:start': () => ok(running) })
  // The navigation carries `AUTO_START` and comes before rendering, so the screen finds it when it
  // first appears.
  await router.navigate('/pipeline/stage/8', { state: AUTO_START })
  await open(state)
  await expect.element(button(starts ? 'Cancel deployment' : 'Approve test deployment')).toBeVisible()
  // Counted after the button is visible, when the screen has settled. The exact length also
  // catches a second start.
  expect(callsOf('stage08:start')).toHaveLength(starts)
})

/**
 * Combined with a running phase, this makes the deployment one that another computer carries out.
 */
const elsewhere = { number: 2, device: 'Desk', memberId: 'mbr_rui12345', quietMs: 0 }
const onVercel = stageOf(8, { tools: ['vercel'], status: 'failed' })

// The last column lists the texts of all enabled primary buttons in `main`, in document order. An
// empty list says that nothing should lead on, as while a deployment runs or when the setup can't
// be opened.
test.each<[string, Stage08View, string[]]>([
  ['the stage before isn’t approved', locked, ['Open stage 07']],
  ['nothing is set up', unset, ['Set up the environment']],
  ['the setup can’t be opened', { ...unset, configProblem: 'The key store is locked.' }, []],
  ['nothing was deployed', idle, ['Deploy to test']],
  ['a deployment waits', waiting, ['Deploy 9c3e07b']],
  ['a merged phase waits', { ...idle, pendingPhase: { number: 2, name: 'Warnings' } }, ['Deploy phase 2']],
  ['it runs', running, []],
  ['it runs on another computer', { ...running, working: null, elsewhere }, []],
  ['it was cut off', interrupted, ['Resume deployment']],
  ['it has failed', failed, ['Agent fix this']],
  ['an agent looks at the failure', investigating, []],
  ['an agent has found the reason', diagnosed, ['Apply to setup']],
  ['what was looked at before is long', { ...diagnosed, preflight: blocked.preflight }, ['Apply to setup']],
  ['the host has no room', blocked, ['Retry from failed step']],
  ['the failure is being mended', fixing, []],
  ['the conversation has changed something', talked, ['Deploy the changes']],
  ['the live version lacks what was changed', { ...live, agent: talked.agent }, ['Deploy the changes']],
  ['the stage deploys another way now', { ...diagnosed, stage: onVercel }, ['Deploy on Vercel']],
  ['it is live', live, ['Approve test deployment']],
  ['another version answers', { ...live, gateReasons: ['It shows 4f2a91c.'] }, ['Deploy again']],
  ['a preview is live', preview, []],
  ['the stage is approved', approved, ['Continue to stage 09']],
])('one thing leads on when %s, and is in sight', async (_, state, buttonTexts) => {
  // Set before the screen opens, so that the layout is made for this smaller window and a button
  // pushed below its edge is noticed.
  await page.viewport(1120, 720)
  await open(state)
  // Disabled buttons are left out, so a primary button that can't be pressed doesn't count as a
  // way on.
  const primary = [...document.querySelectorAll('main [data-variant="primary"]:enabled')]
  expect(primary.map(({ textContent }) => textContent)).toEqual(buttonTexts)
  // Comparing the filtered list with an empty one makes a failure show which buttons are out of
  // sight.
  expect(primary.filter(button => !isInSight(button))).toEqual([])
})

/**
 * Tests the button's centre. With y 710 and height 40 it lies at 730, outside a window 720 high;
 * `elementFromPoint` then gives null, and `contains(null)` is false. Something lying over the
 * button fails as well, while a child such as an icon passes.
 */
function isInSight(button: Element): boolean {
  const { x, y, width, height } = button.getBoundingClientRect()
  return button.contains(document.elementFromPoint(x + width / 2, y + height / 2))
}

// `as const` keeps 'running' a literal in the mixed table; widened to string, it wouldn't fit the
// view's type.
test.each([
  ['Claude is fixing this', fixing],
  ['An agent is fixing this', { ...failed, phase: 'running' as const, elsewhere }],
  ['Claude is looking for the cause', investigating],
  ['Claude is working on your request', talking],
])('the head says whose turn it is: “%s”', async (title, state) => {
  await open(state)
  await expect.element(page.getByText(title)).toBeVisible()
  // Checked after the title is visible, as the absence of a text would also hold on a screen that
  // hasn't loaded.
  await expect.element(page.getByText(/to go on\./)).not.toBeInTheDocument()
})

const builtHere = { ...locked, config: { ...locked.config!, buildOn: 'local' } } as const

// After the state, a row takes any number of texts, and each must be visible. Regular expressions
// stand where the rest of the line isn't of interest.
test.each<[string, Stage08View, ...(string | RegExp)[]]>([
  ['the test host', unset, 'docker build on the test host', 'Built on the test host: nothing to send'],
  [
    'this computer',
    builtHere,
    /^docker build on this computer, for the/,
    /^docker save \| ssh host docker load/,
  ],
])('before the first deployment it is said that %s builds', async (_, state, ...steps) => {
  await open(state)
  for (const step of steps) await expect.element(page.getByText(step)).toBeVisible()
})

// The warning and the enabled button are checked together: the first must not disable the second.
test('what production would miss is said, and keeps nobody from approving', async () => {
  await open({ ...live, production: 'It wouldn’t have DATABASE_URL.' })
  await expect.element(page.getByText('It wouldn’t have DATABASE_URL.')).toBeVisible()
  await expect.element(button('Approve test deployment')).toBeEnabled()
})

test('a step that runs shows what it prints, and makes room once it is done', async () => {
  await open(running)
  // A locator is looked up anew at each use, so it serves before the log goes away and after it is
  // opened again.
  const log = page.getByRole('log', { name: 'Build image log' })
  await expect.element(log).toHaveTextContent('added 412 packages')

  // Replaced after the first lines are shown: a refused request for the whole log must leave those
  // lines standing and offer another try.
  answer({ 'stage08:step-log': () => refused('The service is away.') })
  await button('Show the whole log').click()
  await expect.element(log).toHaveTextContent('added 412 packages')
  answer({ 'stage08:step-log': () => ok(linesOf(['cmd', 'docker build .'], ['info', 'The first line'])) })
  await button('Try again').click()
  await expect.element(log).toHaveTextContent('The first line')

  // Moves the run on to the next step, which closes the log of the finished one by itself.
  push('stage08:event', { ...running, ...stepsWithCounts(stepsAt('push', 'running')) })
  await expect.element(log).not.toBeInTheDocument()
  await expect.element(page.getByText('Starting…')).toBeVisible()
  // What has been done can be read again, what hasn’t begun can’t.
  await button(/Build image/).click()
  await expect.element(log).toHaveTextContent('The first line')
  await expect.element(button(/Smoke test/)).not.toBeInTheDocument()
})

test('what an agent suggests for the setup is taken over by a press, and tells what was there', async () => {
  await open(diagnosed)
  const { config } = diagnosed
  // Prepared early, but asked for when the suggestion is applied. The port in this reply is what
  // turns the button into 'Applied to setup'.
  answer({
    'stage08:save-setup': () => ok({ ...diagnosed, config: { ...config!, containerPort: 8080 } }),
  })
  await expectAccessible()

  // While the agent is at work its suggestion can't be applied; the next event puts the earlier
  // state back.
  push('stage08:event', { ...diagnosed, agent: talking.agent })
  await expect.element(button('Apply to setup')).toBeDisabled()
  push('stage08:event', diagnosed)
  await button('Likely causes (3)').click()
  const reference = page.getByRole('link', { name: 'https://docs.halden.example/start', exact: true })
  await expect.element(reference).toHaveAttribute('href', 'https://docs.halden.example/start')
  // In the smaller window the opened change has to be brought into view, which the check after the
  // press relies on.
  await page.viewport(1120, 720)
  await button('Suggested change').click()
  await expect.element(page.getByText('+EXPOSE 8080')).toBeInViewport()
  await page.viewport(1440, 900)
  await button('Apply to setup').click()
  await expect.element(button('Applied to setup')).toBeDisabled()
  await expect.element(page.getByText('3000 → 8080')).toBeVisible()
  await expect.element(page.getByText('Setup updated. Retry the deployment to use it.')).toBeVisible()
  // What is sent holds the changed field alone, not the whole setup.
  expect(callsOf('stage08:save-setup')).toEqual([[PROJECT, { containerPort: 8080 }]])
})

test('the variables that only the user can set are asked for, and leave once they are set', async () => {
  await open(blocked)
  const key = page.getByLabelText('TIDES_API_KEY')
  // The blanks around the value are deliberate: the last check expects them to be sent untouched,
  // since they may belong to a secret.
  await key.fill(' s3cret ')
  answer({ 'stage08:agent-set-variables': () => refused('Wait for the deployment to finish.', 'busy') })
  await button('Save to setup').click()
  await expect.element(page.getByText('Wait for the deployment to finish.')).toBeVisible()
  // The field leaves because the new state lists the key among those that are set.
  const config = { ...blocked.config!, envKeys: ['TIDES_API_KEY'] }
  answer({ 'stage08:agent-set-variables': () => ok({ ...blocked, config }) })
  await button('Save to setup').click()
  await expect.element(page.getByText(/^Saved: the next deployment/)).toBeVisible()
  await expect.element(key).not.toBeInTheDocument()
  // The value was typed once, before the refusal, so this second call also shows that the field
  // kept it.
  expect(callsOf('stage08:agent-set-variables').at(-1)).toEqual([PROJECT, { TIDES_API_KEY: ' s3cret ' }])
})

// The prefix appears when the test passed. The text is matched exactly, otherwise the second row
// would also accept the first row's message.
test.each([
  [true, 'Connection OK · Logged in as deploy'],
  [false, 'Logged in as deploy'],
])('a tool that doesn’t answer is tested where it is missed (%s)', async (passed, says) => {
  await open(unreachable)
  answer({
    'integrations:test-connection': () =>
      ok({
        ok: passed,
        message: 'Logged in as deploy',
        latencyMs: 12,
        local: null,
        mcp: null,
        integration: null,
        mirrorError: null,
      }),
  })
  await button('Test connection').click()
  await expect.element(page.getByText(says, { exact: true })).toBeVisible()
  expect(callsOf('integrations:test-connection')).toEqual([['docker']])
  // After the test the state is read again, this time with `true` as a second argument.
  expect(callsOf('stage08:state').at(-1)).toEqual([PROJECT, true])
})

test('other screens hear of a tool only when a deployment has found it changed', async () => {
  const heard = vi.fn()
  window.addEventListener('plovin:integrations-changed', heard)
  await open(failed)
  // Three events, of which one may be heard: the first doesn't concern a tool, the second belongs
  // to another project, and the third finds the tool unreachable in this one.
  push('stage08:event', { ...failed, checkout: null })
  push('stage08:event', { ...unreachable, projectId: 'prj_other' })
  push('stage08:event', unreachable)
  // Waits until the last event has reached the screen, as the count would otherwise be taken too
  // early.
  await expect.element(button('Test connection')).toBeVisible()
  // Removed before the count is checked, so that a wrong count doesn't leave the listener behind
  // for later tests.
  window.removeEventListener('plovin:integrations-changed', heard)
  expect(heard).toHaveBeenCalledOnce()
})

test('fixing by itself is stopped, and switched off', async () => {
  await open(fixing)
  // Stopping isn't immediate: the reply still has an active fix, so the button stays but is
  // disabled. The reply to the switch repeats the value it was sent, so the text 'off' proves that
  // false was passed.
  const active = { ...fixing.autoFix.active!, activity: 'Stopping…' }
  answer({
    'stage08:stop-auto-fix': () => ok({ ...fixing, autoFix: { ...fixing.autoFix, active } }),
    'stage08:set-auto-fix': (_, enabled) =>
      ok({ ...fixing, autoFix: { ...fixing.autoFix, active: null, enabled } }),
  })
  await button('Stop').click()
  await expect.element(button('Stop')).toBeDisabled()
  await page.getByRole('switch', { name: 'Fix automatically' }).click()
  await expect.element(page.getByText('Fix automatically is off')).toBeVisible()
  await button('History').click()
  const notes = page.getByRole('list', { name: 'What was fixed automatically' }).getByRole('listitem')
  // The label and the note are separate pieces of text, which `textContent` joins without a space.
  await expect.element(notes.first()).toHaveTextContent('needs youAsked for TIDES_API_KEY')
  // The deployment has failed again since.
  await expect.element(notes.last()).toHaveTextContent('triedContainer port 3000 → 8080')
})

test('the version that was offered is rolled back to', async () => {
  await open(live)
  await button('Roll back to previous').click()
  const dialog = page.getByRole('dialog', { name: 'Roll back to 4f2a91c?' })
  await expect.element(dialog).toHaveTextContent('9c3e07b stays live until then')
  answer({ 'stage08:rollback': () => refused('The version to roll back to changed.') })
  // The exact text tells the confirming button from the dialog's title, which has a question mark
  // at its end.
  await dialog.getByText('Roll back to 4f2a91c', { exact: true }).click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('The version to roll back to changed.')
  answer({ 'stage08:rollback': () => ok(running) })
  await dialog.getByText('Roll back to 4f2a91c', { exact: true }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The refusal left the dialog open, so the same version was asked for twice.
  expect(callsOf('stage08:rollback')).toEqual(Array(2).fill([PROJECT, 'dep_3']))
})

test('another version can be chosen, also when there is none before the live one', async () => {
  // Without a version to offer, the button has another name and the dialog lets the user choose.
  // The option is picked by its id, dep_2, and the confirming button then names its commit,
  // b81d20e.
  await open({ ...live, rollbackTarget: null })
  answer({ 'stage08:rollback': () => ok(running) })
  await button('Bring a version back').click()
  await page.getByLabelText('Version').selectOptions('dep_2')
  await page.getByRole('dialog').getByText('Roll back to b81d20e', { exact: true }).click()
  expect(callsOf('stage08:rollback')).toEqual([[PROJECT, 'dep_2']])
})

test('what is live is approved as it is seen, with a note', async () => {
  await open(live)
  await button('Approve test deployment').click()
  const dialog = page.getByRole('dialog', { name: 'Approve the test deployment' })
  await expect.element(dialog).toHaveTextContent('9c3e07b at tidewatch-test.halden.example')
  await expect.element(dialog).toHaveTextContent('Unlocks stage 09')
  answer({ 'stage08:approve': () => refused('A deployment is running.', 'busy') })
  // Typed without clicking anywhere first, which works only if the dialog puts the focus in the
  // note.
  await userEvent.keyboard(' Good. ')
  await dialog.getByText('Approve', { exact: true }).click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('A deployment is running.')
  // A refusal must not cost the user the note. The field keeps the blanks as typed, while the call
  // gets 'Good.' without them.
  await expect.element(dialog.getByRole('textbox')).toHaveValue(' Good. ')
  expect(callsOf('stage08:approve')).toEqual([[PROJECT, 'Good.', 'deployment-4']])
})

test('the question whether to approve goes when a colleague has done it', async () => {
  await open(live)
  await button('Approve test deployment').click()
  // The dialog has to be there before the event, or its absence afterwards would prove nothing.
  await expect.element(page.getByRole('dialog')).toBeVisible()
  push('stage08:event', { ...live, stage: { ...live.stage, status: 'done' } })
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
})

test('the setup opens by itself once for a merged phase that waits for it', async () => {
  const pendingPhase = { number: 2, name: 'Warnings' }
  await open({ ...unset, early: true, pendingPhase })
  // Nothing was pressed to open the dialog, so finding its Cancel button shows that it opened by
  // itself. The event that follows has the same phase waiting and must not open it again.
  await button('Cancel').click()
  push('stage08:event', { ...unset, early: true, pendingPhase, checkout: null })
  await expect.element(page.getByText(/Phase 2 · Warnings deploys as soon as it’s saved/)).toBeVisible()
  await expect.element(button('Cancel')).not.toBeInTheDocument()
})

test('what was deployed from another computer asks for the setup when it is to be deployed from here', async () => {
  await open({ ...interrupted, config: null })
  // The code 'setup_required' is what opens the setup, unlike a plain refusal. The message stays
  // behind after Cancel, and pressing again opens the dialog once more.
  answer({ 'stage08:resume': () => refused('Set up the test environment first.', 'setup_required') })
  await button('Resume deployment').click()
  await button('Cancel').click()
  await expect.element(page.getByText('Set up the test environment first.')).toBeVisible()
  await button('Resume deployment').click()
  await expect.element(button('Cancel')).toBeVisible()
})

test('that the test host is missing is said once', async () => {
  const refusal = 'Add the test host in Integrations → Docker (remote host) first.'
  await open(waiting)
  answer({ 'stage08:start': () => refused(refusal, 'setup_required') })
  await button(/^Deploy /).click()
  await button('Cancel').click()
  await expect.element(page.getByText(refusal)).toBeVisible()
  // Now the state itself says that the host is missing, and the screen has its own text for that,
  // so the earlier refusal has to go.
  push('stage08:event', { ...waiting, phase: 'setup', facts: { ...waiting.facts, host: null } })
  await expect.element(page.getByText(/ Add it there, then choose the test address here/)).toBeVisible()
  await expect.element(page.getByText(refusal)).not.toBeInTheDocument()
})

test('without a connection, the stage is shown as it was left', async () => {
  await open(waiting)
  // The load gave `waiting` and the event `live`. Finding the approve button after coming back
  // therefore shows that the event's state was kept, not the loaded one.
  push('stage08:event', live)
  await expect.element(button('Approve test deployment')).toBeEnabled()
  await router.navigate('/settings')
  // Makes sure that the screen is gone before the reply changes, so that returning to it really
  // asks again.
  await expect.element(button('Approve test deployment')).not.toBeInTheDocument()
  answer({ 'stage08:state': () => refused('Couldn’t reach the Pipeline API.') })
  await router.navigate('/pipeline/stage/8')
  await expect.element(page.getByText('Couldn’t reach the Pipeline API.')).toBeVisible()
  // The kept state can be read, but nothing can be approved on the strength of it.
  await expect.element(button('Approve test deployment')).toBeDisabled()
})

test('whoever may not deploy still reads and saves the logs', async () => {
  // Everything but the right to deploy stays as it was, and the reply is set before opening
  // because the app resolves the user as it loads.
  const reader = me()
  answer({
    'workspace:resolve': () =>
      ok({ status: 'ready', me: { ...reader, permissions: { ...reader.permissions, canDeploy: false } } }),
    'stage08:download-logs': () => ok('/home/ines/tidewatch.log'),
  })
  await open(failed)
  await expect.element(button('Retry from failed step')).toBeDisabled()
  await expect.element(button('Agent fix this')).toBeDisabled()
  await button('Download logs').click()
  await expect.element(page.getByText('Logs saved to /home/ines/tidewatch.log')).toBeVisible()
})
