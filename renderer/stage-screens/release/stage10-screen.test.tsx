/*
 * Runs the stage 10 screen inside the whole app in a real browser, while a fake bridge stands in
 * for the main process. A test first settles what the bridge answers, opens the screen on one
 * state of the release, acts as a user would, and then checks what is shown or which requests
 * reached the bridge. Answers can be replaced halfway, so that one dialog meets a refusal and then
 * a success, and pushed events change the state under an open screen. Answers have to be in place
 * before the step that asks for them. Expectations that are awaited retry until the screen has
 * caught up, whereas direct reads of the document look once and need an awaited one before them.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Stage10View } from '../../../main/stages/release/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { running as testing } from '../checks/for-tests'
import {
  blocked,
  elsewhere,
  failed,
  first,
  halfWay,
  inProduction,
  interrupted,
  locked,
  nextIteration,
  onActions,
  outdated,
  overdue,
  ready,
  rolledBack,
  rollingBack,
  running,
  SMOKE_LOG,
  scheduled,
  stepsAt,
  stuck,
  unset,
} from './for-tests'

/**
 * Expected as the first argument of the recorded requests, which shows that the screen passes on
 * the id of the open project.
 */
const PROJECT = 'prj_tidewatch'

/**
 * With `exact`, 'Retry' doesn't also find 'Retry from failed step'. The option has no effect on a
 * regular expression, which is how tests match names that go on with a version.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * A locator looks its element up anew at each use, so this one constant serves every dialog that
 * asks for the word, also after a dialog was closed and opened again.
 */
const word = page.getByLabelText('Type DEPLOY to confirm')
const dialog = page.getByRole('dialog')
/**
 * Tests that read the document directly rely on the wait for the heading: such a read doesn't
 * retry, and would find nothing right after rendering.
 */
const open = async (state: Stage10View) => {
  // Has to come before rendering, because the screen asks for its state as soon as it appears.
  answer({ 'stage10:state': () => ok(state) })
  await render(<App />)
  await expect.element(page.getByRole('heading', { level: 1 })).toBeVisible()
}

// Runs before each test, so routes and answers start afresh. The step log is the same whichever
// step is asked for, until a test replaces the answer.
beforeEach(() =>
  openProjectScreen('/pipeline/stage/10', {
    'pipeline:get-project': () => ok(projectOf(stagesOf([]))),
    'stage10:step-log': () => ok([...SMOKE_LOG]),
  }),
)

// The last column holds the texts of the enabled primary buttons in document order. An empty list
// means that no button is emphasised, not that there are none. The overdue rows show how the state
// decides: the schedule alone gives 'Deploy now', with version 1b2c3d4 in the image it gives
// 'Deploy to production', and with newly approved code 'Open stage 09'.
test.each<[string, Stage10View, string[]]>([
  ['the validation isn’t approved', locked, ['Open stage 09']],
  ['the next iteration is being built', nextIteration, ['Open stage 09']],
  ['there is no production address', unset, ['Set up production']],
  ['the checklist fails', blocked, []],
  ['everything has passed', ready, ['Deploy to production']],
  ['it is scheduled', scheduled, []],
  ['its time has passed', overdue, ['Deploy now']],
  [
    'its time has passed, and another version is there',
    { ...overdue, image: { ...overdue.image!, version: '1b2c3d4' } },
    ['Deploy to production'],
  ],
  [
    'its time has passed, and new code was approved',
    { ...nextIteration, schedule: overdue.schedule },
    ['Open stage 09'],
  ],
  ['it runs', running, []],
  ['a colleague releases', elsewhere, []],
  ['it was cut off', interrupted, ['Put 4f2a91c back']],
  ['it was cut off behind its last step', { ...halfWay, steps: stepsAt('end') }, ['Finish the release']],
  ['a way back was cut off', { ...interrupted, deployment: rollingBack.deployment }, ['Retry']],
  ['it has failed', failed, ['Retry from failed step']],
  [
    'it has failed, and a mended version is there',
    { ...failed, image: outdated.image },
    ['Deploy to production'],
  ],
  [
    'it was cut off before it had begun',
    { ...failed, deployment: { ...failed.deployment!, image: null } },
    ['Deploy to production'],
  ],
  ['it is in production', inProduction, []],
  ['a newer version has passed', outdated, ['Deploy to production']],
  ['a bad version was rolled back', rolledBack, []],
])('what leads on when %s', async (_, state, ways) => {
  await open(state)
  // Disabled primary buttons are left out, since they lead nowhere. Comparing whole lists also
  // catches a second primary button that appears beside the expected one.
  const primary = document.querySelectorAll('main [data-variant="primary"]:enabled')
  expect([...primary].map(({ textContent }) => textContent)).toEqual(ways)
})

/** Those that deploy, in the order in which they stand. */
const DEPLOYS = /^(Roll back|Redeploy|Retry from|Schedule for|Deploy to)/

// Comparing the whole list catches duplicates as well as missing buttons. 'Redeploy' and 'Redeploy
// 9c3e07b' are two entries on purpose: one starts the live version again, the other names it
// because its setup has changed.
test.each<[string, Stage10View, string[]]>([
  ['ready', ready, ['Schedule for later', 'Deploy to production']],
  ['failed', failed, ['Schedule for later', 'Deploy to production', 'Retry from failed step']],
  [
    'live, with a newer version and a changed setup',
    outdated,
    ['Roll back', 'Redeploy', 'Schedule for later', 'Deploy to production', 'Redeploy 9c3e07b'],
  ],
  ['locked', nextIteration, []],
])('each way to deploy stands there once while the stage is %s', async (_, state, ways) => {
  await open(state)
  // Disabled buttons count here too, unlike in the test of what leads on: a way to deploy must not
  // stand there twice even if one of the two can't be pressed.
  const shown = [...document.querySelectorAll('main button')].map(({ textContent }) => textContent ?? '')
  // Names that begin with 'Roll back to' match DEPLOYS as well, so they are taken out and just the
  // plain 'Roll back' is counted.
  expect(shown.filter(name => DEPLOYS.test(name) && !name.startsWith('Roll back to'))).toEqual(ways)
})

// Takes `upstream` from a state with newly approved code and leaves the rest of the interruption
// as it was. Undoing must still be possible, while going on would release code that has been
// overtaken.
test('what was cut off isn’t tried again once new code was approved', async () => {
  await open({ ...interrupted, upstream: nextIteration.upstream })
  await expect.element(button('Put 4f2a91c back')).toBeVisible()
  // `query` looks once and gives null at once, so the awaited line above must first have shown
  // that the buttons are there.
  expect(button('Retry').query()).toBeNull()
})

// Every state in this table needs a `production.previous`, as the test reads the version and the
// deployment id from it without a check.
test.each([
  ['locked', nextIteration],
  ['ready', ready],
  ['blocked', blocked],
  ['interrupted', interrupted],
  ['failed', failed],
  ['without a setup here', { ...ready, phase: 'setup', config: null }],
  ['live', inProduction],
] as const)('the live version can be left while the stage is %s', async (_, state) => {
  await open(state)
  const { version, deploymentId } = state.production.previous!
  // The expression can match more than one button, and a click on several matches fails, so the
  // last one in the document is taken.
  await button(/^Roll back/)
    .last()
    .click()
  await expect.element(dialog).toHaveTextContent(`Roll back production to ${version}?`)
  // Another version to go back to isn't the one that was offered.
  const previous = { ...state.production.previous!, version: 'other', deploymentId: 'dep_other' }
  // Arrives while the dialog is open. From now on the state offers dep_other, but the dialog has
  // to keep to the id it was opened with.
  push('stage10:event', { ...state, production: { ...state.production, previous } })
  // A refusal leaves the dialog open with the reason in it, which is why the second attempt can be
  // made without opening it again.
  answer({ 'stage10:rollback': () => refused('The version to roll back to changed.') })
  await dialog.getByRole('button', { name: 'Roll back' }).click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('The version to roll back to changed.')
  answer({ 'stage10:rollback': () => ok(running) })
  await dialog.getByRole('button', { name: 'Roll back' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // Refused requests are recorded too, hence two equal entries. Had the dialog read the newest
  // state, they would hold dep_other instead of the id that the user saw.
  expect(callsOf('stage10:rollback')).toEqual(Array(2).fill([PROJECT, deploymentId]))
})

test('the word releases what was on the screen when it was typed', async () => {
  // Adds differences to a state that is ready, so that the dialog has both a changed setup and a
  // warning about a test data store to show.
  const shown = { ...ready, differences: { changed: ['ports changed'], testStores: ['DATABASE_URL'] } }
  await open(shown)
  await button('Deploy to production').click()
  const deploy = dialog.getByRole('button', { name: 'Deploy to production' })
  await expect.element(dialog).toHaveTextContent('will switch from 4f2a91c to v1.5.0 (9c3e07b)')
  await expect.element(dialog).toHaveTextContent('ports changed')
  // The lookahead rejects '1 migrations', so the singular is checked as well as the number.
  await expect.element(dialog).toHaveTextContent(/1 migration(?!s)/)
  await expect
    .element(dialog.getByRole('alert'))
    .toHaveTextContent('DATABASE_URL leads to one of its data stores')
  await expectAccessible()
  // Case counts, and a space at the end isn't trimmed away. Enter must not get round the disabled
  // button either: a request sent here would make three at the end of the test, where two are
  // expected.
  for (const wrong of ['deploy', 'DEPLOY ']) {
    await word.fill(wrong)
    await userEvent.keyboard('{Enter}')
    await expect.element(deploy).toBeDisabled()
  }
  await word.fill('DEPLOY')
  // The draft of the notes comes to its end.
  push('stage10:event', { ...shown, releaseNotes: { ...ready.releaseNotes!, version: 'v2.0.0' } })
  // New release notes change the title but not the image, so the typed word stays valid and the
  // button stays enabled.
  await expect.element(dialog).toHaveTextContent('Deploy v2.0.0 to production?')
  await expect.element(deploy).toBeEnabled()

  // Somebody has another version deployed to the test environment.
  push('stage10:event', { ...ready, image: outdated.image, approves: outdated.approves })
  // A different image and a different `approves` mean that the word was typed for something else.
  // It is cleared, which disables the button until the user has typed it again.
  await expect.element(word).toHaveValue('')
  await expect.element(deploy).toBeDisabled()
  await expect
    .element(dialog.getByRole('alert'))
    .toHaveTextContent(
      'It was 9c3e07b when this opened, and is 51c0ffe now. Look at it, then type DEPLOY again.',
    )
  // Focus returns to the field, so that the word can be typed again straight away.
  await expect.element(word).toHaveFocus()

  answer({ 'stage10:deploy': () => refused('A deployment is already running.', 'busy') })
  await expect.element(dialog).toHaveTextContent('Its background jobs go on for that time')
  // This option is off when the dialog opens, and the click turns it on. The other two are sent as
  // they were preset.
  await dialog.getByLabelText(/^Keep the old container/).click()
  await word.fill('DEPLOY')
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog).toHaveTextContent('A deployment is already running.')
  // After a refusal the word stays, because what it confirms hasn't changed. The next click can
  // therefore send the same request again.
  await expect.element(word).toHaveValue('DEPLOY')
  answer({ 'stage10:deploy': () => ok(running) })
  await deploy.click()
  await expect.element(dialog).not.toBeInTheDocument()
  const options = { postReleaseNotes: true, runFullValidation: true, keepOldContainer24h: true }
  // The mark is test-deployment-6, which came with the pushed image, and not the test-deployment-4
  // of the state the dialog was opened on. So the word typed last confirms what was shown last.
  expect(callsOf('stage10:deploy')).toEqual(Array(2).fill([PROJECT, 'DEPLOY', options, 'test-deployment-6']))

  push('stage10:event', ready)
  await button('Deploy to production').click()
  // Closing removes the dialog together with what was typed in it, so each opening asks for the
  // word anew.
  await expect.element(word).toHaveValue('')
})

test('the word is typed with the image and the interruption in sight', async () => {
  // A fixed host port can't be held by two containers at once, so `stopsFirst` has the dialog
  // announce an interruption in place of a switch without one.
  await open({
    ...ready,
    image: { ...ready.image!, name: 'registry.example/shop:2' },
    config: { ...ready.config!, ports: [{ container: 3000, host: 8080 }] },
    stopsFirst: 'ports',
  })
  await button('Deploy to production').click()
  await expect.element(dialog).toHaveTextContent('The image comes from a registry: registry.example/shop:2')
  await expect.element(dialog).toHaveTextContent('With fixed ports the live container stops')
  // Checks for absence would pass at once on a dialog that is still empty. They come after the
  // awaited texts for that reason.
  await expect.element(dialog).not.toHaveTextContent('zero-downtime')
  await expect.element(dialog).not.toHaveTextContent('background jobs')
})

test('without a channel no notes are posted, and elsewhere than on a host no container is kept', async () => {
  await open({ ...onActions, channel: null })
  await button('Deploy to production').click()
  await expect.element(dialog.getByLabelText('Post release notes')).toBeDisabled()
  await expect.element(dialog.getByLabelText(/^Keep the old container/)).not.toBeInTheDocument()
  answer({ 'stage10:deploy': () => ok(running) })
  await word.fill('DEPLOY')
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog).not.toBeInTheDocument()
  // Options that can't be chosen are sent as false and not left out. Posting the notes is preset
  // to true elsewhere, so the missing channel has to turn it off.
  const options = { postReleaseNotes: false, runFullValidation: true, keepOldContainer24h: false }
  expect(callsOf('stage10:deploy')).toEqual([[PROJECT, 'DEPLOY', options, 'test-deployment-4']])
})

test('a release is scheduled for a time, and called off', async () => {
  await open(ready)
  await button('Schedule for later').click()
  // The word alone isn't enough: without a time the button stays disabled.
  await dialog.getByLabelText('Deploy at').fill('')
  await word.fill('DEPLOY')
  await expect.element(dialog.getByRole('button', { name: 'Schedule' })).toBeDisabled()
  await dialog.getByLabelText('Deploy at').fill('2026-03-05T09:07:00')
  answer({
    'stage10:schedule': () => ok(scheduled),
    'stage10:cancel-schedule': () => refused('Nothing is scheduled.', 'not_found'),
  })
  await dialog.getByRole('button', { name: 'Schedule' }).click()
  // The expression stops before the time, whose form depends on where the test runs.
  await expect.element(page.getByText(/^v1\.5\.0 deploys to production at /)).toBeVisible()
  await expect.element(button('Schedule for later')).toBeDisabled()
  // The gaps skip the project id and the options, which other tests check.
  const [, at, typed, , mark] = callsOf('stage10:schedule')[0]!
  // Month 2 is March, as months count from 0. The field holds local time and the bridge gets UTC:
  // 09:07 at one hour ahead of UTC becomes 08:07Z. Building the expected value from local parts
  // makes the test pass in any time zone.
  expect([at, typed, mark]).toEqual([new Date(2026, 2, 5, 9, 7).toISOString(), 'DEPLOY', 'test-deployment-4'])
  await button('Cancel schedule').click()
  // This request comes from no dialog, so its refusal appears on the page.
  await expect.element(page.getByText('Nothing is scheduled.')).toBeVisible()
  // Only what was confirmed goes out.
  push('stage10:event', { ...scheduled, image: outdated.image })
  await expect.element(page.getByText(/Only 9c3e07b was confirmed/)).toBeVisible()
})

test('a changed setup is applied by starting the live version once more', async () => {
  await open(outdated)
  await button('Redeploy 9c3e07b').click()
  await expect.element(dialog).toHaveTextContent('SMTP_URL added · extra hosts changed')
  // The same version is started again, so there are no new notes to post.
  await expect.element(dialog.getByLabelText(/^Post release notes/)).not.toBeInTheDocument()
  answer({ 'stage10:redeploy': () => ok(running) })
  await word.fill('DEPLOY')
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog).not.toBeInTheDocument()
  // Drops the project id, the word and the options. What is left is the id of the deployment that
  // was shown as live, by which a redeploy of something else can be told.
  expect(callsOf('stage10:redeploy')[0]!.slice(3)).toEqual(['dep_14'])
})

test('a checklist that has failed can be gone through again', async () => {
  await open(blocked)
  const again = button('Check again')
  // The answer still has the failed checks but says that they are being checked, so the screen has
  // to wait for an event to learn the outcome.
  answer({ 'stage10:state': () => ok({ ...blocked, checking: true }) })
  await again.click()
  await expect.element(page.getByText('Checking again…')).toBeVisible()
  // Opening the screen has asked for the state too, so the last request is the one that the button
  // made. Its second argument asks for a new look instead of a remembered one.
  expect(callsOf('stage10:state').at(-1)).toEqual([PROJECT, true])
  await expect.element(again).not.toBeInTheDocument()
  push('stage10:event', ready)
  await expect.element(page.getByText('Checking again…')).not.toBeInTheDocument()
  // The checks have ended, but the button stays away because none of them has failed now.
  await expect.element(again).not.toBeInTheDocument()
})

/**
 * A failed check that the user may settle by confirming it. With neither a tool nor a stage it
 * leads nowhere else, and the text in `asks` is what goes back to the bridge as the confirmation.
 */
const asked: Stage10View['preflight'][number] = {
  key: 'stored_data',
  label: 'Stored data',
  passed: false,
  source: 'plovin',
  detail: '4f2a91c has stored /app/shop.db in its container.',
  toolId: null,
  stageNumber: null,
  asks: 'stored shop',
}

test('the live version is set up and redeployed while the next one waits for its validation', async () => {
  const redeploy = {
    version: '4f2a91c',
    deploymentId: 'dep_12',
    changed: ['API_KEY changed'],
    isFromHere: true,
  }
  // A locked stage shows what production waits for in place of the checklist, so the open question
  // in `preflight` has to turn up in the redeploy dialog.
  await open({ ...nextIteration, redeploy, preflight: [asked] })
  await expect.element(page.getByText('4f2a91c is live', { exact: true })).toBeVisible()
  await expect.element(button('Setup')).toBeEnabled()
  await button('Redeploy 4f2a91c').click()
  await expect.element(dialog).toHaveTextContent('API_KEY changed')
  await expect.element(dialog).toHaveTextContent('4f2a91c has stored /app/shop.db')
  answer({
    'stage10:confirm': () => ok({ ...nextIteration, redeploy }),
    'stage10:redeploy': () => ok(running),
  })
  await word.fill('DEPLOY')
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog).not.toBeInTheDocument()
  // One press of Enter has sent both requests: the confirmation of what the dialog asked, and the
  // redeploy itself.
  expect(callsOf('stage10:confirm')).toEqual([[PROJECT, 'stored shop']])
  expect(callsOf('stage10:redeploy')[0]!.slice(3)).toEqual(['dep_12'])
})

test('what the checklist only asks about is confirmed there', async () => {
  // The other rows come from the ready state, which leaves the question as the one thing that
  // holds up the release.
  await open({ ...blocked, preflight: [...ready.preflight, asked] })
  answer({ 'stage10:confirm': () => ok(ready) })
  await button('Release anyway').click()
  await expect.element(button('Deploy to production')).toBeEnabled()
  expect(callsOf('stage10:confirm')).toEqual([[PROJECT, 'stored shop']])
})

test('checks that a later change has overtaken run again from the checklist, before anybody releases anyway', async () => {
  // Laid over `asked`, this makes a row that can be confirmed and also leads to stage 7, where its
  // checks can be run.
  const untested = { key: 'untested_code', label: 'Tests of the code', stageNumber: 7 } as const
  const preflight = [...ready.preflight, { ...asked, ...untested }]
  await open({ ...unset, preflight })
  // One thing leads on, and first that is the address.
  await expect.element(button('Run the checks')).toHaveAttribute('data-variant', 'secondary')
  push('stage10:event', { ...blocked, preflight })
  await expect.element(button('Run the checks')).toHaveAttribute('data-variant', 'primary')
  // The refusal says that the checks are running already, so the user is still taken to stage 7 to
  // watch them.
  answer({
    'stage07:start': () => refused('The checks are already running.', 'busy'),
    'stage07:state': () => ok(testing),
  })
  await button('Run the checks').click()
  await expect.element(page.getByRole('heading', { level: 1, name: 'Testing' })).toBeVisible()
  expect(callsOf('stage07:start')).toEqual([[PROJECT]])
})

test('a version that is gone from its host isn’t offered, and the card says why', async () => {
  const noWayBack = '4f2a91c is gone from deploy@10.0.0.9: deploy its commit to test again to release it.'
  await open({ ...inProduction, production: { ...inProduction.production, previous: null, noWayBack } })
  await expect.element(page.getByText(noWayBack)).toBeVisible()
  // The expression covers the plain button as well as one that names a version.
  await expect.element(button(/^Roll back/)).not.toBeInTheDocument()
})

test('nobody is led to put another computer’s setup into production', async () => {
  await open({ ...outdated, redeploy: { ...outdated.redeploy!, isFromHere: false } })
  await expect.element(page.getByText(/^Production is set up otherwise on /)).toBeVisible()
  await expect.element(button('Redeploy 9c3e07b')).not.toBeInTheDocument()
})

test('a release that was cut off is undone or gone on with', async () => {
  await open(interrupted)
  // The refused undo changes nothing, so 'Retry' must still be there afterwards. Its answer is a
  // running release, and that brings 'Cancel'.
  answer({ 'stage10:cancel': () => refused('The host doesn’t answer.'), 'stage10:retry': () => ok(running) })
  await button('Put 4f2a91c back').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('The host doesn’t answer.')
  await button('Retry').click()
  await expect.element(button('Cancel')).toBeEnabled()
})

test('what couldn’t be put back comes before everything else, with the commands that do it', async () => {
  await open(stuck)
  // Taking the first alert in the document checks the order too: another notice above this one
  // would fail the expectations below.
  const notice = page.getByRole('alert').first()
  await expect.element(notice).toHaveTextContent('2 things in production couldn’t be put back yet')
  await expect.element(notice).toHaveTextContent('tidewatch.halden.example still leads to 9c3e07b.')
  await expectAccessible()
  // Looked for inside the notice, so that a copy button elsewhere on the page can't be taken for
  // it.
  await notice.getByRole('button', { name: 'Copy' }).click()
  await expect.element(notice.getByRole('button', { name: 'Copied' })).toBeVisible()
})

test('a colleague’s release says when it was last heard of, and is left alone', async () => {
  // 8 × 60,000 ms is 480,000 ms, which the notice shows as 8 minutes.
  const quiet = { ...elsewhere.elsewhere!, quietMs: 8 * 60_000 }
  await open({ ...elsewhere, elsewhere: quiet })
  await expect.element(page.getByText(/Last sign: 8 min ago/)).toBeVisible()
  await expect.element(button('Continue here')).toBeEnabled()
  // The release belongs to another computer, so it can be taken over from here but not stopped.
  await expect.element(button('Cancel')).not.toBeInTheDocument()
})

test('the log of the step that runs is open, until its reader closes it', async () => {
  await open(running)
  await expect
    .element(page.getByRole('log', { name: 'Start new container next to the live one log' }))
    .toHaveTextContent('GET /health → 500')
  // Moves the release on to another step. The log of that step has to open without a click.
  push('stage10:event', { ...running, steps: stepsAt('configure_proxy', 'running') })
  await expect
    .element(page.getByRole('log', { name: 'Switch the proxy to the new container log' }))
    .toBeVisible()
  // Replaced before the failure is pushed, as the log of the failed step is requested when it
  // opens.
  answer({ 'stage10:step-log': () => ok([]) })
  push('stage10:event', failed)
  await expect
    .element(page.getByText('A variable that only production has is missing or wrong.'))
    .toBeVisible()
  await expect.element(page.getByText('No output was recorded.')).toBeVisible()
  // The failed step has opened its log by itself, so this click closes it.
  await button(/Smoke test the production URL/).click()
  push('stage10:event', { ...failed, checking: true })
  // Shows that the pushed state has been drawn. Without this wait, the next line could pass before
  // the screen had any chance to open the log again.
  await expect.element(page.getByText('Checking again…')).toBeVisible()
  await expect.element(page.getByText('No output was recorded.')).not.toBeInTheDocument()
})

test('production’s variables are told by name, added and taken away', async () => {
  await open(ready)
  await button('Setup').click()
  await expectAccessible()
  await button('Remove SMTP_URL').click()
  await expect.element(button('Remove SMTP_URL')).not.toBeInTheDocument()
  await dialog.getByRole('textbox', { name: 'Production variables' }).fill('SMTP_URL=smtp://mail')
  // A lone space counts as no address, so the setup can't be saved.
  await dialog.getByLabelText('Production address').fill(' ')
  await expect.element(button('Save')).toBeDisabled()
  await dialog.getByLabelText('Production address').fill('shop.halden.example')
  const refusal = 'Production address: it must differ from the test environment’s.'
  answer({ 'stage10:save-setup': () => refused(refusal, 'validation_failed') })
  await button('Save').click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent(refusal)
  // SMTP_URL is in both fields: the stored value is taken away and the typed one is added. Fields
  // of the setup that aren't named here are ignored.
  expect(callsOf('stage10:save-setup')[0]![1]).toMatchObject({
    hostname: 'shop.halden.example',
    env: 'SMTP_URL=smtp://mail',
    envRemove: ['SMTP_URL'],
  })
})

test('the release notes are written, or drafted once more', async () => {
  // Without notes the button is called 'Write'. Saving answers with a state that has some, which
  // is why 'Edit' is pressed further down.
  await open({ ...first, releaseNotes: null })
  await button('Write').click()
  await expect.element(button('Save')).toBeDisabled()
  await dialog.getByLabelText('Notes').fill('- Faster')
  await dialog.getByLabelText('Version').fill(' ')
  answer({
    'stage10:save-notes': () => ok(ready),
    'stage10:draft-notes': () => refused('It is being drafted.'),
  })
  await button('Save').click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The blank version is sent as null and not as a space.
  expect(callsOf('stage10:save-notes')).toEqual([[PROJECT, { version: null, body: '- Faster' }]])
  await button('Edit').click()
  await button('Draft again').click()
  // Drafting closes the dialog without waiting for success, so the refusal has to appear on the
  // page.
  await expect.element(dialog).not.toBeInTheDocument()
  await expect.element(page.getByText('It is being drafted.')).toBeVisible()
})

test.each([
  ['tool', 'Open Integrations', '/integrations?tool=cloudflare'],
  ['stage', 'Open stage 09', '/pipeline/stage/9'],
])('a failed check leads to the %s that mends it', async (_, name, address) => {
  // Gives the checklist a failed check that leads to a stage, beside the one that leads to a tool.
  // Both cases run on the same list, so each button must find its own address.
  const preflight = blocked.preflight.map(row =>
    row.key === 'validation_approved' ? { ...row, passed: false, stageNumber: 9 } : row,
  )
  await open({ ...blocked, preflight })
  await expect.element(button('Deploy to production')).toHaveAttribute('title', blocked.blockers[0])
  const opened: string[] = []
  // Subscribed before the click, so that the change of address can't be missed. Recording every
  // address also keeps one that is left again at once.
  const stop = router.subscribe(({ location }) => opened.push(location.pathname + location.search))
  await button(name).click()
  await expect.poll(() => opened).toContain(address)
  // The router is shared by the tests in this file, and would go on calling the listener after
  // this one.
  stop()
})

test('a check that has passed takes one line', async () => {
  await open(ready)
  const rows = page.getByRole('list', { name: 'Pre-flight items' }).getByRole('listitem').elements()
  // Also guards the next line: the maximum of an empty list is -Infinity, which would pass as less
  // than 40.
  expect(rows).toHaveLength(ready.preflight.length)
  // Heights are measured in pixels as the browser lays the rows out, so an explanation that wraps
  // makes its row too tall.
  expect(Math.max(...rows.map(row => row.getBoundingClientRect().height))).toBeLessThan(40)
})

test('whoever may not deploy sees what there is, and who can', async () => {
  const reader = me()
  // Takes away one permission and keeps the others. It has to be answered before the app is
  // rendered, which is when it finds out who is using it.
  answer({
    'workspace:resolve': () =>
      ok({ status: 'ready', me: { ...reader, permissions: { ...reader.permissions, canDeploy: false } } }),
  })
  await open(ready)
  await expect.element(page.getByText('Pre-flight passed · waiting for a builder')).toBeVisible()
  // The buttons stay visible but disabled, so that a reader still sees what can be done here. One
  // that was missing would fail too.
  for (const name of ['Deploy to production', /^Roll back/, 'Setup', 'Edit']) {
    await expect.element(button(name)).toBeDisabled()
  }
})
