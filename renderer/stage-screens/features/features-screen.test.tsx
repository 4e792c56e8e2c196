/*
 * Runs the whole application on the page of stage 02, with a fake bridge in place of the main
 * process, and checks what the user sees and which calls go out. Before each test, the screen is
 * set up with a list in review. A test then replaces single answers with `answer`, sends later
 * states with `push`, and reads the requests with `callsOf`. An answer has to be in place before
 * the step that asks for it, which for the first state means before `render`.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { AUTO_START } from '../../ui/format'
import { APPROVED, ago, artifactOf, featureOf, runOf, stageOf, view02 } from '../for-tests'

/**
 * A string has to match the whole name. A pattern such as `/^Duty rota/` fixes just the beginning,
 * for buttons whose name goes on after the feature's.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const field = (name: string | RegExp) => page.getByRole('textbox', { name, exact: true })

const login = featureOf('Login', { description: 'With a code by mail' })
/**
 * Mixes the two kinds of dependency: the id of another feature, which the dialog shows as "Login",
 * and names of external services, which stay as they are.
 */
const rota = featureOf('Duty rota', { priority: 'should', dependsOn: ['login', 'SMS service', 'Fax'] })
const run = runOf(2, { status: 'needs_review' })
/**
 * The state that most tests start from. They spread it and override a few parts, so a change here
 * reaches nearly all of them.
 */
const listed = view02({
  phase: 'review',
  stage: stageOf(2, { status: 'needs_review' }),
  run,
  runs: [run],
  features: [rota, login],
  product: artifactOf('PRODUCT.md', 1),
  preview: '# PRODUCT.md\n',
})
/**
 * What a view has under `working` while a run is going on. Tests for a first run override
 * `regenerating` and `feedback`.
 */
const working = {
  since: ago(0),
  activity: 'Claude is reading the SPEC…',
  regenerating: true,
  feedback: 'Shorter.',
}

beforeEach(() =>
  openProjectScreen('/pipeline/stage/2', {
    'pipeline:get-project': () => ok(projectOf(stagesOf(['done', 'needs_review']))),
    'pipeline:stage02-state': () => ok(listed),
    'comments:list': () => ok([]),
  }),
)

// The screen is taken down and drawn again between typing and starting, so the instructions have
// to come from the stored draft. The other two values were not touched and go out with their
// defaults.
test('the first list is asked for with what the user wants of it', async () => {
  answer({
    'pipeline:stage02-state': () => ok(view02()),
    'pipeline:stage02-generate': () =>
      ok(view02({ working: { ...working, regenerating: false, feedback: null } })),
  })
  const first = await render(<App />)
  await field('Instructions for this run').fill('Few and deep.')
  await first.unmount()
  await render(<App />)
  // `first()` because more than one button may have this name: the top bar has one of its own.
  await button('Generate features').first().click()
  await expect.element(page.getByText('Claude is building the feature list')).toBeVisible()
  // The second argument of the call. The first is the project's id.
  expect(callsOf('pipeline:stage02-generate')[0]?.[1]).toEqual({
    prioritization: 'MoSCoW',
    targetRelease: 'v1',
    instructions: 'Few and deep.',
  })
})

// Nobody clicks here: the state of the navigation is what starts the run. The count makes sure
// that drawing the screen again doesn't start a second one.
test('whoever comes from the pipeline to start the stage finds it started', async () => {
  answer({
    'pipeline:stage02-state': () => ok(view02()),
    'pipeline:stage02-generate': () => ok(view02({ working })),
  })
  // Has to come before `render`, so that the first drawing already finds the state.
  await router.navigate('/pipeline/stage/2', { state: AUTO_START })
  await render(<App />)
  await expect.element(page.getByText('Claude is reading the SPEC…')).toBeVisible()
  expect(callsOf('pipeline:stage02-generate')).toHaveLength(1)
})

// The return is still in the data after the approval. So the notice has to vanish because of the
// stage's status, not because its content is gone.
test('a list that a later stage has sent back says why, until it is approved once more', async () => {
  const from = { stageNumber: 7, runId: 'run_9', reasons: ['1 finding is open.'], findingIds: [] }
  const loopReturn = { iteration: 1, attempts: 1, maxAttempts: 3, from }
  answer({
    'pipeline:stage02-state': () => ok({ ...listed, stage: stageOf(2, { status: 'queued', loopReturn }) }),
  })
  await render(<App />)
  await expect.element(page.getByText('Returned from 07 · attempt 1 of 3')).toBeVisible()
  await expect.element(page.getByText('1 finding is open.')).toBeVisible()
  push('pipeline:stage02-event', {
    ...listed,
    phase: 'approved',
    stage: stageOf(2, { ...APPROVED, loopReturn }),
  })
  await expect.element(page.getByText('Returned from 07')).not.toBeInTheDocument()
})

// At first the view has no error of its own, and the message comes from the stored run. Later both
// have the same message, and it may still appear just once.
test('a run that failed on another computer says why, beside the way to begin anew', async () => {
  const error = { code: 'agent_failed', message: 'The repository can’t be read.' }
  const failed = runOf(2, { status: 'failed', error })
  const state = view02({ stage: stageOf(2, { status: 'failed' }), run: failed, runs: [failed] })
  answer({ 'pipeline:stage02-state': () => ok(state) })
  await render(<App />)
  await expect.element(page.getByText('The repository can’t be read.')).toBeVisible()
  await expect.element(button('Generate features').first()).toBeEnabled()
  // What can be tried again here says so itself.
  push('pipeline:stage02-event', { ...state, error: error.message, failure: 'error' })
  await expect.element(button('Try again')).toBeVisible()
  expect(page.getByText('The repository can’t be read.').elements()).toHaveLength(1)
  // Holds the answer back, so that the screen can be looked at while the retry is under way. The
  // promise's function runs at once, so `refuse` is the real one long before the click.
  let refuse = () => {}
  const refusal = new Promise<ReturnType<typeof refused>>(resolve => {
    refuse = () => resolve(refused('It took too long.', 'timeout'))
  })
  answer({ 'pipeline:stage02-retry': () => refusal })
  await button('Try again').click()
  // Gone while the request is open, and back once it has been refused.
  await expect.element(button('Try again')).not.toBeInTheDocument()
  refuse()
  await expect.element(button('Try again')).toBeEnabled()
  // Nor is it said of the new run, which has no number yet.
  push('pipeline:stage02-event', { ...state, working })
  // The state still contains the failed run beside `working`. Its message must not be taken for
  // one of the run that has just begun.
  await expect.element(button('Stop')).toBeVisible()
  await expect.element(page.getByText('The repository can’t be read.')).not.toBeInTheDocument()
})

describe('a list in review', () => {
  test('is decided on, and a decision that can’t be kept is told', async () => {
    answer({
      'pipeline:stage02-decide': () => ok({ ...listed, features: [rota, { ...login, included: false }] }),
    })
    await render(<App />)
    await page.getByRole('checkbox', { name: 'Move Login to the backlog' }).click()
    await expect.element(page.getByText('1 included · 1 in backlog')).toBeVisible()
    // Compares the complete list of calls, so a second request for the same click would fail the
    // test.
    expect(callsOf('pipeline:stage02-decide')).toEqual([
      ['prj_tidewatch', { kind: 'include', featureId: 'login', included: false }],
    ])
    // The backlog has one feature left out of the list, hence the single checkbox.
    await page.getByRole('tab', { name: 'Backlog (1)' }).click()
    expect(page.getByRole('checkbox').elements()).toHaveLength(1)

    answer({ 'pipeline:stage02-decide': () => refused('Couldn’t save the change: offline') })
    await button('Actions for Login').click()
    // Uses the menu by keyboard alone. The decision is refused this time, and the refusal has to
    // show up as an alert.
    await userEvent.keyboard('{ArrowDown}{ArrowDown}{Enter}')
    await expect.element(page.getByRole('alert')).toHaveTextContent('Couldn’t save the change: offline')
    // Comes last, so that the alert is part of what is checked.
    await expectAccessible()
  })

  test('is edited in a dialog, which keeps what is typed until it is saved', async () => {
    answer({ 'pipeline:stage02-decide': () => refused('That feature isn’t in the list anymore.') })
    await render(<App />)
    await button(/^Duty rota/).click()
    const dialog = page.getByRole('dialog')
    await expect.element(field('Name')).toHaveFocus()
    // Nothing differs from the row yet.
    await expect.element(button('Save changes')).toBeDisabled()
    await expect.element(field('Depends on')).toHaveValue('Login, SMS service, Fax')
    await field('Name').fill('Rota')
    // Escape closes the dialog without dropping the draft, which is why the name is still "Rota"
    // when it opens again.
    await userEvent.keyboard('{Escape}')
    await expect.element(dialog).not.toBeInTheDocument()

    await button(/^Duty rota/).click()
    await expect.element(field('Name')).toHaveValue('Rota')
    await button('Save changes').click()
    await expect.element(dialog.getByRole('alert')).toHaveTextContent('isn’t in the list anymore')
    // The same values are sent again after the refusal, without typing anything anew.
    answer({ 'pipeline:stage02-decide': () => ok(listed) })
    await button('Save changes').click()
    await expect.element(dialog).not.toBeInTheDocument()
    // The last call, since the refused one is in the list too. Just the changed field is sent.
    expect(callsOf('pipeline:stage02-decide').at(-1)?.[1]).toEqual({
      kind: 'edit',
      featureId: 'duty-rota',
      fields: { name: 'Rota' },
    })
  })

  test('is made anew with feedback, which comes back when that fails', async () => {
    answer({ 'pipeline:stage02-generate': () => ok({ ...listed, working }) })
    await render(<App />)
    // With no feedback written, the button leads to the field. The second click, after typing,
    // starts the run.
    await button('Regenerate with feedback').click()
    await expect.element(field('Feedback for the next run')).toHaveFocus()
    await userEvent.keyboard('Shorter.')
    await button('Regenerate with feedback').click()
    await expect.element(page.getByText('“Shorter.”')).toBeVisible()
    await expect.element(field('Feedback for the next run')).toHaveValue('')
    // Decisions are closed while the list is being made anew.
    await expect.element(page.getByRole('checkbox', { name: 'Move Login to the backlog' })).toBeDisabled()

    const inputs = { params: { feedback: 'Shorter.' } }
    // The feedback returns for a run that this member has started. The test of the approval
    // further down has a run of another member, whose words stay out of the field.
    const failed = runOf(3, { status: 'failed', triggeredBy: 'mbr_ines1234', inputs })
    push('pipeline:stage02-event', { ...listed, run: failed, error: 'It broke.', failure: 'error' })
    await expect.element(field('Feedback for the next run')).toHaveValue('Shorter.')
    // The returned text counts as unsent, so the approval asks first.
    await button('Approve PRODUCT.md').click()
    await expect.element(page.getByRole('dialog')).toHaveTextContent('The run that got this has failed.')
    await button('Go back').click()
    // Once: what the user deletes stays deleted.
    await field('Feedback for the next run').fill('')
    // The same run fails once more after the field was emptied. Its feedback has been given back
    // already and must not return.
    push('pipeline:stage02-event', { ...listed, working })
    push('pipeline:stage02-event', { ...listed, run: failed, error: 'It broke again.', failure: 'error' })
    // Waits until the second failure is on the screen. Otherwise the field could be checked before
    // the event has arrived.
    await expect.element(page.getByText('It broke again.')).toBeVisible()
    await expect.element(field('Feedback for the next run')).toHaveValue('')
  })

  // After an approval the field remains only for the text in it, and disappears as soon as that is
  // cleared.
  test('that a colleague approves meanwhile leaves the feedback there for the next change', async () => {
    await render(<App />)
    await field('Feedback for the next run').fill('Merge the two.')
    push('pipeline:stage02-event', { ...listed, phase: 'approved', stage: stageOf(2, APPROVED) })
    await expect.element(button('Regenerate with feedback')).not.toBeInTheDocument()
    await expect.element(field('Feedback for the next run')).toHaveValue('Merge the two.')
    await expect
      .element(page.getByText('Nobody has worked on this. It can go with the next change.'))
      .toBeVisible()
    await field('Feedback for the next run').clear()
    await expect.element(field('Feedback for the next run')).not.toBeInTheDocument()
  })

  // The uploaded content has a different heading from the preview in the state, so the test shows
  // which of the two is drawn.
  test('is read as it will be approved, also when somebody has uploaded a version of their own', async () => {
    answer({
      'pipeline:stage02-state': () => ok({ ...listed, uploaded: true }),
      'pipeline:get-artifact-content': () => ok('# Theirs'),
    })
    await render(<App />)
    await page.getByRole('tab', { name: 'PRODUCT.md preview' }).click()
    await expect.element(page.getByRole('heading', { name: 'Theirs' })).toBeVisible()
  })

  test('is approved, and the way on is open, also after a colleague’s rework has failed', async () => {
    // `as const` keeps the phase from widening to `string` in the spread object.
    const approved = { ...listed, phase: 'approved' as const, stage: stageOf(2, APPROVED) }
    const theirs = { triggeredBy: 'mbr_rui12345', inputs: { params: { feedback: 'Rui’s own words' } } }
    answer({
      'pipeline:stage02-state': () => ok({ ...listed, run: runOf(4, { status: 'failed', ...theirs }) }),
      'pipeline:stage02-approve': () => ok(approved),
    })
    await render(<App />)
    // No dialog comes in between, as the other member's feedback isn't unsent text of this user.
    await button('Approve PRODUCT.md').click()
    // Polled, because the navigation follows the answer to the approval and not the click itself.
    await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/3')
  })
})

// Without a SPEC the stage is locked, and the screen offers the way to stage 01 instead of a
// start.
test('a stage that can’t begin yet leads to the one that it waits for', async () => {
  answer({ 'pipeline:stage02-state': () => ok(view02({ phase: 'locked', spec: null })) })
  await render(<App />)
  await button('Open stage 01').click()
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/1')
})
