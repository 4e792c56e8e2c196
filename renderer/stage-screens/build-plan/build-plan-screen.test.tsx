/*
 * Runs the whole app in a browser against a fake bridge and checks the build plan stage from its
 * start to its approval. `beforeEach` opens stage 5 with a plan in review; a test then replaces
 * single answers with `answer`, sends events with `push`, and reads what the screen asked for with
 * `callsOf`. Answers must be in place before the action that needs them, since the screen draws
 * the plan that the bridge returns. Many tests therefore prepare the rearranged plan first and
 * then check both the screen and the exact arguments of the call.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { type Locator, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { AUTO_START } from '../../ui/format'
import { APPROVED, ago, runOf, stageOf } from '../for-tests'
import { planned, view05 } from './for-tests'

/**
 * Exact matching matters, as "Approve Build-plan.md" or a feature's name could otherwise match
 * longer names as well.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const column = (name: string) => page.getByRole('region', { name, exact: true })
/**
 * Gives the feature names of a column in the order on the page. The lookahead skips the column's
 * "Actions for …" button. It reads the page once without waiting, so callers poll it or first wait
 * for something visible.
 */
const namesIn = (place: Locator) =>
  place
    .getByRole('button', { name: /^(?!Actions)/ })
    .elements()
    .map(element => element.innerHTML)

/**
 * These titles name the columns, appear in the menu items and start the feedback lines, so one
 * change in their format shows up in several tests.
 */
const ONE = 'Phase 1 · See the water'
const TWO = 'Phase 2 · Wake somebody'
const THREE = 'Phase 3 · Show how it went'
/**
 * The state of a run that makes the plan anew; the first test overrides it for a run without an
 * earlier plan.
 */
const working = { since: ago(0), activity: 'Claude is planning…', regenerating: true, feedback: 'Shorter.' }
const view = planned()
const plan = view.plan!

/** The plan with the features of its phases set anew. */
const arranged = (...features: string[][]) =>
  planned({
    plan: { ...plan, phases: plan.phases.map((phase, index) => ({ ...phase, features: features[index]! })) },
  })

// The default plan has one unconfirmed assumption and no unplanned features, which the approval
// tests rely on.
beforeEach(() =>
  openProjectScreen('/pipeline/stage/5', {
    'pipeline:get-project': () => ok(projectOf(stagesOf(['done', 'done', 'done', 'done', 'needs_review']))),
    'pipeline:stage05-state': () => ok(view),
    'comments:list': () => ok([]),
  }),
)

// `AUTO_START` travels in the navigation state, so the run begins without a click. The second
// argument of the call is undefined because a first run has no feedback.
test('whoever comes from the pipeline to start the stage finds it started', async () => {
  answer({
    'pipeline:stage05-state': () => ok(view05()),
    'pipeline:stage05-generate': () =>
      ok(view05({ working: { ...working, regenerating: false, feedback: null } })),
  })
  await router.navigate('/pipeline/stage/5', { state: AUTO_START })
  await render(<App />)
  await expect.element(page.getByText('Claude is planning the build phases')).toBeVisible()
  expect(callsOf('pipeline:stage05-generate')).toEqual([['prj_tidewatch', undefined]])
})

// The button names the stage from `pendingStage`, padded to two digits, while the address uses the
// plain number.
test('a stage that can’t begin yet leads to the one that it waits for', async () => {
  const pendingStage = { number: 4, name: 'Screen flow' }
  answer({ 'pipeline:stage05-state': () => ok(view05({ phase: 'locked', pendingStage })) })
  await render(<App />)
  await button('Open stage 04').click()
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/4')
})

describe('features', () => {
  test('are dragged into another phase, to the place that the line shows', async () => {
    answer({
      'pipeline:stage05-decide': () =>
        ok(
          arranged(
            ['storm-outlook', 'harbour-limits'],
            ['duty-rota', 'level-chart', 'wake-up-call'],
            ['report'],
          ),
        ),
    })
    await render(<App />)
    // A drop 2 pixels below the top of "Wake-up call" falls in its upper half, which means before
    // it. That feature is at index 1 of phase 2, after "Duty rota", so the decision carries index
    // 1.
    await userEvent.dragAndDrop(button('Level chart'), button('Wake-up call'), {
      targetPosition: { x: 20, y: 2 },
    })
    await expect.poll(() => namesIn(column(TWO))).toEqual(['Duty rota', 'Level chart', 'Wake-up call'])
    // The screen sends the move alone, not the new order of the whole phase.
    expect(callsOf('pipeline:stage05-decide')).toEqual([
      ['prj_tidewatch', { kind: 'move', featureId: 'level-chart', phase: 2, index: 1 }],
    ])
  })

  test('of a phase that is built stay there, and no others get in', async () => {
    // The begun phase lists its features by name rather than by id. "Harbour limits" isn't among
    // them, so it remains a button that can be moved.
    const begun = [
      { number: 1, name: 'See the water', features: ['Storm outlook', 'Level chart'], isMerged: true },
    ]
    answer({ 'pipeline:stage05-state': () => ok(planned({ begun })) })
    await render(<App />)
    // Waits for the board to be drawn, because `namesIn` below doesn't wait.
    await expect.element(column(ONE).getByText('built')).toBeVisible()
    // What was added since may still go.
    expect(namesIn(column(ONE))).toEqual(['Harbour limits'])
    await expect.element(column(ONE).getByRole('button', { name: /^Actions/ })).not.toBeInTheDocument()
    await button('Report').click()
    // The open menu is confirmed first; without that, the absence checked next would also hold
    // before the menu appears.
    await expect.element(page.getByRole('menuitem', { name: `Move to ${TWO}` })).toBeVisible()
    await expect.element(page.getByRole('menuitem', { name: `Move to ${ONE}` })).not.toBeInTheDocument()
  })

  test('are moved with the keyboard, which stays with them', async () => {
    await render(<App />)
    answer({
      'pipeline:stage05-decide': () =>
        ok(
          arranged(
            ['storm-outlook', 'harbour-limits'],
            ['duty-rota', 'level-chart', 'wake-up-call'],
            ['report'],
          ),
        ),
    })
    // The feature has to be drawn before it can be focused, since `element()` doesn't wait.
    await expect.element(button('Level chart')).toBeVisible()
    ;(button('Level chart').element() as HTMLElement).focus()
    // `{Alt>}` holds the key down until `{/Alt}`, so the arrow arrives with Alt pressed.
    await userEvent.keyboard('{Alt>}{ArrowRight}{/Alt}')
    // The button in the other column is a new element, so it has the focus only if the screen puts
    // it there.
    await expect.element(column(TWO).getByRole('button', { name: 'Level chart' })).toHaveFocus()
    answer({
      'pipeline:stage05-decide': () =>
        ok(
          arranged(
            ['storm-outlook', 'harbour-limits'],
            ['level-chart', 'duty-rota', 'wake-up-call'],
            ['report'],
          ),
        ),
    })
    // Nothing is focused again by the test: this second move works only if the focus followed the
    // first one.
    await userEvent.keyboard('{Alt>}{ArrowUp}{/Alt}')
    // The focus was already on this button before the move, so the new order is awaited first.
    // Otherwise the focus check could pass too early.
    await expect.poll(() => namesIn(column(TWO))[0]).toBe('Level chart')
    await expect.element(button('Level chart')).toHaveFocus()
    expect(callsOf('pipeline:stage05-decide').map(([, decision]) => decision)).toEqual([
      { kind: 'move', featureId: 'level-chart', phase: 2, index: 1 },
      { kind: 'move', featureId: 'level-chart', phase: 2, index: 0 },
    ])
  })

  test('without a phase are told, and go into one from their menu', async () => {
    answer({
      'pipeline:stage05-state': () =>
        ok(planned({ plan: { ...plan, unplanned: ['text-message-fallback'] } })),
      'pipeline:stage05-decide': () => refused('Couldn’t save the change: offline'),
    })
    await render(<App />)
    await expect
      .element(page.getByText('This feature isn’t in any phase yet — drag into a phase:'))
      .toBeVisible()
    // One unplanned feature is enough to hold back the approval.
    await expect.element(button('Approve Build-plan.md')).toBeDisabled()
    await button('Text message fallback').click()
    // The feature is in none of the three phases and none has begun, so its menu offers all of
    // them.
    expect(page.getByRole('menuitem').elements()).toHaveLength(3)
    await page.getByRole('menuitem', { name: `Move to ${THREE}` }).click()
    await expect.element(page.getByRole('alert')).toHaveTextContent('Couldn’t save the change: offline')
    // A move from the menu goes to the end of the phase: phase 3 holds only "Report", hence index
    // 1.
    expect(callsOf('pipeline:stage05-decide')[0]?.[1]).toEqual({
      kind: 'move',
      featureId: 'text-message-fallback',
      phase: 3,
      index: 1,
    })
    await expectAccessible()
  })
})

test('a phase is edited in a dialog, which says why it wasn’t saved', async () => {
  answer({ 'pipeline:stage05-decide': () => refused('That phase isn’t in the plan anymore.') })
  await render(<App />)
  await button(`Actions for ${ONE}`).click()
  await page.getByRole('menuitem', { name: 'Edit phase…' }).click()
  const dialog = page.getByRole('dialog')
  await expect.element(field('Name')).toHaveFocus()
  // Nothing has been changed yet, so there is nothing to save.
  await expect.element(button('Save phase')).toBeDisabled()
  await page.getByRole('spinbutton', { name: 'Weeks' }).fill('5')
  // Enter in a field submits the form, just as the button does.
  await userEvent.keyboard('{Enter}')
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('isn’t in the plan anymore')
  // The weeks aren't filled in again: the dialog must have kept the 5 after the refusal for the
  // last check to hold.
  answer({ 'pipeline:stage05-decide': () => ok(view) })
  await button('Save phase').click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The refused attempt was recorded too, so the last call is the one to look at. It holds only
  // the changed field, and the weeks as a number.
  expect(callsOf('pipeline:stage05-decide').at(-1)?.[1]).toEqual({
    kind: 'phase',
    phase: 1,
    fields: { weeks: 5 },
  })
})

test('a phase that somebody else changes meanwhile keeps their changes', async () => {
  answer({ 'pipeline:stage05-decide': () => ok(view) })
  await render(<App />)
  await button(`Actions for ${ONE}`).click()
  await page.getByRole('menuitem', { name: 'Edit phase…' }).click()
  await page.getByRole('spinbutton', { name: 'Weeks' }).fill('5')
  const [first, ...others] = view.plan!.phases
  const phases = [{ ...first!, goal: 'Guests book a table.' }, ...others]
  // The event arrives while the dialog is open with an unsaved number of weeks.
  push('pipeline:stage05-event', { ...view, plan: { ...view.plan!, phases } })
  // A field that the user hasn't touched follows the new plan, while the weeks stay as typed.
  await expect.element(field('Goal')).toHaveValue('Guests book a table.')
  await button('Save phase').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // The goal isn't sent, so saving can't overwrite the other person's change with an older text.
  const saved = { kind: 'phase', phase: 1, fields: { weeks: 5 } }
  expect(callsOf('pipeline:stage05-decide').at(-1)?.[1]).toEqual(saved)
})

test('the plan is made anew with feedback, for which a phase can be named', async () => {
  answer({ 'pipeline:stage05-generate': () => ok({ ...view, working }) })
  await render(<App />)
  const feedback = field('Feedback for the next run')
  // Without feedback the button only leads to the field; the empty list of calls below proves that
  // no run was started.
  await button('Regenerate with feedback').click()
  await expect.element(feedback).toHaveFocus()
  expect(callsOf('pipeline:stage05-generate')).toEqual([])
  // The surrounding spaces show that the text is trimmed before the phase's line is added.
  await feedback.fill('  Shorter. ')
  await button(`Actions for ${TWO}`).click()
  await page.getByRole('menuitem', { name: 'Ask Claude to change it' }).click()
  await expect.element(feedback).toHaveFocus()
  // Typing goes straight on after "Phase 2 · Wake somebody: ", so the caret must stand at the end
  // of the added line.
  await userEvent.keyboard('split it')
  await expect.element(feedback).toHaveValue(`Shorter.\n${TWO}: split it`)
  await button('Regenerate with feedback').click()
  await expect.element(page.getByText('Claude is regenerating the build plan')).toBeVisible()
  expect(callsOf('pipeline:stage05-generate')).toEqual([['prj_tidewatch', `Shorter.\n${TWO}: split it`]])
  await expect.element(button('Stop')).toBeEnabled()
  // During a run the features aren't buttons, so they can't be moved.
  expect(button('Storm outlook').elements()).toHaveLength(0)

  const run = runOf(3, { status: 'canceled' })
  push('pipeline:stage05-event', { ...view, run, error: 'You stopped it.', failure: 'canceled' })
  await expect.element(page.getByText('Run #3 was stopped')).toBeVisible()
  // The run's status is only "failed" here; the heading takes "interrupted" from `failure`. The
  // exact match below requires that the error's leading "Interrupted: " isn't repeated under that
  // heading.
  push('pipeline:stage05-event', {
    ...view,
    run: { ...run, status: 'failed' },
    failure: 'interrupted',
    error: 'Interrupted: Plovin was quit while this stage was running.',
  })
  await expect.element(page.getByText('Run #3 was interrupted')).toBeVisible()
  await expect
    .element(page.getByText('Plovin was quit while this stage was running.', { exact: true }))
    .toBeVisible()
  // The plan from before is still there.
  await expect.element(button('Approve Build-plan.md')).toBeEnabled()
})

describe('an approval', () => {
  // `as const` keeps the phase a literal type, which the type of the view expects.
  const approved = { ...view, phase: 'approved' as const, stage: stageOf(5, APPROVED) }

  test('with unconfirmed assumptions takes a note, and is for what was seen', async () => {
    answer({ 'pipeline:stage05-approve': () => refused('The build plan changed. Look at it, then approve.') })
    await render(<App />)
    await button('Approve Build-plan.md').click()
    const dialog = page.getByRole('dialog')
    await expect
      .element(dialog)
      .toHaveTextContent(/Approve with 1 unconfirmed assumption.*on it in stage 06\./)
    await expect.element(dialog.getByText('The harbours keep their own phone numbers.')).toBeVisible()
    // The note has to survive the refusal: it is typed once, and the second attempt sends it,
    // trimmed to "Ask them."
    await field('Approval note').fill(' Ask them. ')
    await dialog.getByRole('button', { name: 'Approve Build-plan.md' }).click()
    await expect.element(dialog.getByRole('alert')).toHaveTextContent('The build plan changed.')
    answer({ 'pipeline:stage05-approve': () => ok(approved) })
    await dialog.getByRole('button', { name: 'Approve Build-plan.md' }).click()
    await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/6')
    // The last argument ties the approval to the plan that was on the screen, so that a plan
    // changed meanwhile can be refused.
    expect(callsOf('pipeline:stage05-approve').at(-1)).toEqual([
      'prj_tidewatch',
      { acknowledge: true, note: 'Ask them.' },
      'plan-1',
    ])
  })

  test('waits for assumptions that weren’t shown yet', async () => {
    // With all assumptions confirmed the screen sees no need for the dialog, and the first click
    // asks for approval at once.
    const assumptions = plan.assumptions.map(each => ({ ...each, confirmed: true }))
    answer({
      'pipeline:stage05-state': () => ok(planned({ plan: { ...plan, assumptions } })),
      'pipeline:stage05-approve': () => refused('Confirm the assumptions.', 'assumptions_unconfirmed'),
    })
    await render(<App />)
    await expect.element(button('Approve Build-plan.md')).toBeEnabled()
    // Set only after the first drawing, so the screen still holds the confirmed assumptions when
    // the button is clicked. The refusal's code makes it load the state again and open the dialog.
    answer({ 'pipeline:stage05-state': () => ok(view) })
    await button('Approve Build-plan.md').click()
    await expect.element(page.getByRole('dialog')).toHaveTextContent('Approve with 1 unconfirmed assumption')
    // This refusal is answered by the dialog, so it isn't shown as an error too.
    expect(page.getByRole('alert').elements()).toHaveLength(0)
  })

  test('leaves the plan to be read', async () => {
    answer({ 'pipeline:stage05-state': () => ok(approved) })
    await render(<App />)
    await expect.element(button('Continue to stage 06')).toBeVisible()
    // An approved plan can still be previewed, but its assumptions and features no longer change.
    await expect.element(page.getByRole('checkbox').first()).toBeDisabled()
    expect(button('Storm outlook').elements()).toHaveLength(0)
    await button('Preview').click()
    await expect
      .element(page.getByRole('dialog').getByRole('heading', { name: 'Build plan', exact: true }))
      .toBeVisible()
    await expectAccessible()
  })
})
