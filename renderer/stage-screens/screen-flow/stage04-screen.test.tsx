/*
 * Runs the app in a real browser, opened at stage 4 of a project, and checks both what is on the
 * page and which calls go over the bridge. `answer` sets the reply of a channel, `push` sends a
 * new state unasked, and `callsOf` returns the arguments of the calls so far. A reply has to be
 * set before the click that asks for it, so the tests replace replies step by step between clicks.
 * The states are shared fixtures, and their names, ids and marks reappear in the expectations.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import { STAGE_KINDS } from '../../../common/stage-kinds'
import type { TemplateInput } from '../../../main/session/records'
import type { Stage04View } from '../../../main/stages/design/screen-flow/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { drawing } from '../../for-tests/drawings'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, openProjectScreen, placesShown, refused } from '../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { BUILT_IN_STANDARD } from '../../projects/template-model'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import { AUTO_START } from '../../ui/format'
import {
  approved,
  approvedByGate,
  drawingFirst,
  elsewhere,
  failed,
  imported,
  locked,
  nothingToImport,
  notStarted,
  notStartedImport,
  notStartedPage,
  overtaken,
  penGone,
  penMissing,
  ready,
  redrawing,
  reopened,
  review,
  reworkFailed,
  screenOf,
  stale,
  stopped,
  withScreens,
} from './for-tests'

/**
 * Expected as the first argument of the stage’s calls.
 */
const PROJECT = 'prj_tidewatch'
/**
 * The label for a design in design.pen. Where the design stays in Figma, the button names
 * DESIGN.md alone.
 */
const APPROVE = 'Approve design.pen + DESIGN.md'

/**
 * A string has to match the whole name, so “Regenerate selected” doesn’t find “Regenerate selected
 * (2)”. For a regular expression `exact` has no effect.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const card = (name: string) => page.getByRole('region', { name, exact: true })
const dialogOf = (name: string) => page.getByRole('dialog', { name })
/**
 * The reply is set before rendering, because the app asks for the state as it comes up. Waiting
 * for the heading lets a test begin on a loaded screen.
 */
const open = async (state: Stage04View) => {
  answer({ 'pipeline:stage04-state': () => ok(state) })
  await render(<App />)
  await expect.element(page.getByRole('heading', { level: 1 })).toBeVisible()
}

// Replies that the tests have in common; a test can set its own over them afterwards. Pictures are
// keyed by node ids such as `f_tonight`, not by screen ids such as `tonight`.
beforeEach(() =>
  openProjectScreen('/pipeline/stage/4', {
    'pipeline:get-project': () => ok(projectOf(stagesOf([]))),
    'pipeline:stage04-thumbnails': () => ok({ f_tonight: drawing(0), 'f_wake-up-call': drawing(1, true) }),
    'comments:list': () => ok([]),
  }),
)

/**
 * A failed run that also names the repository it lacks. The label of the button that creates it is
 * made from that name.
 */
const noRepository: Stage04View = {
  ...failed,
  error: 'GitHub has no halden/tidewatch.',
  missingRepository: 'halden/tidewatch',
}

// Each row has the situation, its state, and the labels of the primary buttons that can be
// pressed. An empty list means that nothing is urged, as while an agent is drawing.
test.each<[string, Stage04View, string[]]>([
  ['an earlier stage isn’t approved', locked, ['Open stage 03']],
  ['nothing was designed', notStarted, ['Generate screen flow']],
  ['it is about one page', notStartedPage, ['Generate page']],
  ['there is a design to import', notStartedImport, ['Choose .pen file…']],
  ['no design can be read', nothingToImport, ['Open Integrations']],
  ['Pen.dev isn’t there', penMissing, ['Open Integrations']],
  ['Pen.dev wasn’t there for the run', penGone, ['Open Integrations']],
  ['the first screens are drawn', drawingFirst, []],
  ['the first run failed', failed, ['Try again']],
  ['the first run was stopped', stopped, ['Try again']],
  ['there is no repository', noRepository, ['Create halden/tidewatch on GitHub']],
  ['everything is covered', ready, [APPROVE]],
  ['a feature lacks its screen', review, [APPROVE]],
  ['the design stays in Figma', imported, ['Approve DESIGN.md']],
  ['screens are drawn anew', redrawing, []],
  ['a rework failed', reworkFailed, [APPROVE]],
  ['a colleague’s design is newer', overtaken, ['Open in Pen.dev']],
  ['another computer draws', elsewhere, []],
  ['it is approved', approved, ['Continue to stage 05']],
  ['the gate approved it', approvedByGate, ['Continue to stage 05']],
  ['an earlier stage was opened again', reopened, ['Open stage 02']],
])('one thing leads on when %s', async (_, state, buttonTexts) => {
  await open(state)
  // Disabled buttons and those outside `main` don’t count. The page is read at once, without
  // retrying, so `open` has to have waited for it.
  const primary = document.querySelectorAll('main [data-variant="primary"]:enabled')
  // Comparing the whole list also catches a second primary button beside the right one.
  expect([...primary].map(({ textContent }) => textContent)).toEqual(buttonTexts)
  await expectAccessible()
})

test('whoever comes from the pipeline to start the stage finds it begun, and can stop it', async () => {
  answer({
    'pipeline:stage04-cancel': () => undefined,
    'pipeline:stage04-generate': () => {
      // From here on the state has to tell of the run as well. Otherwise asking for it again would
      // bring back the stage that hasn’t started.
      answer({ 'pipeline:stage04-state': () => ok(drawingFirst) })
      return ok(drawingFirst)
    },
  })
  // The wish to start travels in the state of the location. It is set before the app renders, so
  // that the stage finds it when it first appears.
  await router.navigate('/pipeline/stage/4', { state: AUTO_START })
  await open(notStarted)
  await expect.element(page.getByText('Claude is designing the screens in Pen.dev')).toBeVisible()
  // The list holds exactly one call, so starting twice would fail here.
  expect(callsOf('pipeline:stage04-generate')).toEqual([[PROJECT, { kind: 'all', feedback: null }]])
  await button('Stop').click()
  expect(callsOf('pipeline:stage04-cancel')).toEqual([[PROJECT]])
})

test('only a person has the design that is to be imported', async () => {
  await router.navigate('/pipeline/stage/4', { state: AUTO_START })
  await open(notStartedImport)
  // The wish to start is used up.
  await expect.poll(() => router.state.location.state).toBeNull()
  // Checked after the wish is gone. Earlier, an empty list would prove nothing, as the screen
  // might not have dealt with the wish yet.
  expect(callsOf('pipeline:stage04-generate')).toEqual([])
  // That nothing was started isn’t reported as an error either.
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

test('a gap that has come after the approval isn’t called acknowledged', async () => {
  const { gaps } = review
  // Puts the gaps of the reviewed design on an approved stage, which has none of the advice for
  // open gaps yet.
  await open({ ...approved, gaps })
  const coverage = page.getByRole('region', { name: 'Feature coverage' })
  await expect.element(coverage).toHaveTextContent('Acknowledged with the approval')
  // The same gaps arrive on the open page with a stale stage, and the advice has to change without
  // loading anew.
  push('pipeline:stage04-event', { ...stale, gaps })
  await expect.element(coverage).toHaveTextContent('or acknowledge them on approval')
})

test('selected screens are drawn anew with what is said of them', async () => {
  await open(review)
  // The dialog opens with nothing selected too, but then the choice of selected screens is off.
  await button('Regenerate selected').click()
  const dialog = dialogOf('Regenerate screens')
  await expect.element(dialog.getByRole('radio', { name: 'Selected screens' })).toBeDisabled()
  // Typed without clicking a field first, so the feedback must have the focus when the dialog
  // opens. Escape then closes it without sending.
  await userEvent.keyboard('Larger numbers.{Escape}')

  await userEvent.hover(card('Tonight'))
  await page.getByRole('checkbox', { name: 'Select Tonight' }).click()
  await userEvent.hover(card('Duty rota'))
  await page.getByRole('checkbox', { name: 'Select Duty rota' }).click()
  // The count is part of the button’s name, which shows that both clicks have reached the
  // selection.
  await button('Regenerate selected (2)').click()
  await expect.element(dialog.getByText('Tonight, Duty rota')).toBeVisible()

  // What was typed for a dialog that a slip has closed is still there.
  await expect.element(dialog.getByLabelText('Feedback')).toHaveValue('Larger numbers.')
  // A refusal is shown in the dialog and leaves it open, so the next click can send the same input
  // again.
  answer({ 'pipeline:stage04-generate': () => refused('The screens are still being designed.', 'busy') })
  await dialog.getByRole('button', { name: 'Regenerate' }).click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('still being designed')

  answer({ 'pipeline:stage04-generate': () => ok(redrawing) })
  await dialog.getByRole('button', { name: 'Regenerate' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The refused attempt was recorded too, so the last call is the one to look at. The ids stand in
  // the order of selecting.
  expect(callsOf('pipeline:stage04-generate').at(-1)).toEqual([
    PROJECT,
    { kind: 'screens', screenIds: ['tonight', 'duty-rota'], feedback: 'Larger numbers.' },
  ])
  await expect.element(card('Tonight')).toHaveTextContent('Redesigning')
  // This screen isn’t part of the run, so its card must not look busy.
  await expect.element(card('Alert log')).not.toHaveTextContent('Redesigning')
  await button('Log').click()
  await expect.element(page.getByRole('log', { name: 'Run log' })).toHaveTextContent('Reading PRODUCT.md')

  push('pipeline:stage04-event', review)
  // The name without a count shows that the selection was emptied after the run had been started.
  await expect.element(button('Regenerate selected')).toBeEnabled()
  await button('Regenerate selected').click()
  // Feedback that was sent is forgotten, unlike the text of a dialog that Escape has closed.
  await expect.element(dialog.getByLabelText('Feedback')).toHaveValue('')
})

test('a new screen takes over the features that have none', async () => {
  // The added gap has no screen at all, which is why the dialog below ticks its feature
  // beforehand.
  const gaps = [...review.gaps, { featureId: 'report', screenId: null, note: 'No screen covers it.' }]
  await open({ ...review, gaps })
  await button('Add screen').click()
  const dialog = dialogOf('Add screen')
  // Blanks alone don’t make a name. They stay in the field, so what is typed next stands between
  // blanks that have to be trimmed.
  await userEvent.keyboard('  ')
  await expect.element(dialog.getByRole('button', { name: 'Design screen' })).toBeDisabled()
  await userEvent.keyboard('Monthly report ')
  await expect.element(dialog.getByRole('checkbox', { name: 'Report' })).toBeChecked()
  // A feature can be ticked by hand besides the one that was ticked already.
  await dialog.getByRole('checkbox', { name: 'Text message fallback' }).click()
  await expectAccessible()

  answer({ 'pipeline:stage04-generate': () => ok(redrawing) })
  await dialog.getByRole('button', { name: 'Design screen' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The name is trimmed, an untouched purpose is sent as an empty string, and both ticked features
  // go along.
  expect(callsOf('pipeline:stage04-generate')).toEqual([
    [
      PROJECT,
      {
        kind: 'add',
        name: 'Monthly report',
        purpose: '',
        features: ['report', 'text-message-fallback'],
      },
    ],
  ])
})

test('gaps that only the approval finds are acknowledged, each of them', async () => {
  await open(ready)
  answer({
    'pipeline:stage04-approve': () => {
      // The gaps arrive before the refusal, so that the dialog it opens already has them to show.
      push('pipeline:stage04-event', review)
      // This code has to open the dialog with the gaps instead of showing the message as an error.
      return refused('Acknowledge the gaps.', 'gaps_unacknowledged')
    },
  })
  await button(APPROVE).click()
  const dialog = dialogOf('Approve with coverage gaps')
  await expect.element(dialog).toHaveTextContent('12/13 features covered.')
  await expect.element(page.getByText('Acknowledge the gaps.')).not.toBeInTheDocument()
  // A locator is looked up at each use, so it stays right when the dialog renders again.
  const approveAnyway = dialog.getByRole('button', { name: 'Approve anyway' })
  await dialog.getByRole('checkbox').click()
  await expect.element(approveAnyway).toBeEnabled()

  // Whoever has acknowledged one gap knows nothing of another.
  const anotherGap = { featureId: 'report', screenId: null, note: 'No screen covers it.' }
  // The run stays the same, but there is one more gap and a new mark. The tick given for the first
  // gap must not carry over to both.
  push('pipeline:stage04-event', {
    ...review,
    gaps: [...review.gaps, anotherGap],
    approves: { what: 'design.pen + DESIGN.md', mark: 'screens-2' },
  })
  await expect.element(dialog.getByRole('checkbox')).not.toBeChecked()
  await expect.element(approveAnyway).toBeDisabled()
  await dialog.getByRole('checkbox').click()
  // A refusal for another reason than gaps is shown inside the dialog, which stays open for
  // another try.
  answer({ 'pipeline:stage04-approve': () => refused('Pen.dev doesn’t answer.', 'pen_unavailable') })
  await approveAnyway.click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('Pen.dev doesn’t answer.')
  await expectAccessible()

  // What a colleague has drawn anew meanwhile, nobody has seen behind the question.
  const newerDesign = { what: 'design.pen + DESIGN.md', mark: 'screens-3' }
  // The gaps are back to those of the review, but run and mark are others. The tick is lost again,
  // because a different design stands behind the question.
  push('pipeline:stage04-event', {
    ...review,
    run: { ...review.run!, id: 'run_theirs' },
    approves: newerDesign,
  })
  await expect.element(approveAnyway).toBeDisabled()
  await dialog.getByRole('checkbox').click()
  answer({ 'pipeline:stage04-approve': () => ok(approved) })
  await approveAnyway.click()
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/5')
  // First without acknowledging, then twice with it. The third call still carries `screens-2`
  // although `screens-3` had arrived: the mark stays with the design that was on view, not with
  // one that another run has brought in behind the dialog.
  expect(callsOf('pipeline:stage04-approve')).toEqual([
    [PROJECT, false, 'screens-1'],
    [PROJECT, true, 'screens-2'],
    [PROJECT, true, 'screens-2'],
  ])
})

test('a document is picked, or a link typed, and then imported', async () => {
  await open(notStartedImport)
  const start = button('Import design')
  // A refused file leaves the button in place, so that another one can be picked.
  answer({ 'pipeline:stage04-pick-pen': () => refused('notes.pen isn’t a Pen.dev document.') })
  await button('Choose .pen file…').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('notes.pen isn’t a Pen.dev document.')

  // The token is what the import sends later as `file`; the name is only shown.
  answer({ 'pipeline:stage04-pick-pen': () => ok({ token: 'tok_1', name: 'shop.pen' }) })
  await button('Choose .pen file…').click()
  await expect.element(page.getByText('shop.pen')).toBeVisible()
  await expect.element(start).toBeEnabled()

  await page.getByRole('radio', { name: /Figma/ }).click()
  // The picked document is of no use to Figma, which can’t be imported from in this state.
  await expect.element(start).toBeDisabled()
  // Only the sources change, and Figma stays chosen. The picked document has to outlast this push
  // as well, for it is imported further down.
  push('pipeline:stage04-event', { ...notStartedImport, sources: imported.sources })
  // Blanks count as no link, and the call has to carry null for them.
  await page.getByLabelText('Link to a page or frame').fill('  ')
  answer({ 'pipeline:stage04-import': () => refused('Open the file in Figma’s desktop app.') })
  await start.click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Open the file in Figma')
  // Going back to Pen.dev finds the document still picked, so the import can start at once.
  await page.getByRole('radio', { name: /Pen\.dev/ }).click()
  answer({ 'pipeline:stage04-import': () => ok(imported) })
  await start.click()
  await expect.element(page.getByRole('tab', { name: 'Screens (9)' })).toBeVisible()
  // The refused import from Figma is in the list too, each call with the input of its own tool
  // alone.
  expect(callsOf('pipeline:stage04-import')).toEqual([
    [PROJECT, { toolId: 'figma', link: null }],
    [PROJECT, { toolId: 'pen_dev', file: 'tok_1' }],
  ])

  // What it came from is offered again.
  await button('Import again…').click()
  const dialog = dialogOf('Import the design again')
  await expect.element(dialog.getByLabelText('Link to a page or frame')).toHaveValue(imported.source!.link!)
  await expectAccessible()
  await dialog.getByRole('button', { name: 'Import design' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  expect(callsOf('pipeline:stage04-import').at(-1)).toEqual([
    PROJECT,
    { toolId: 'figma', link: imported.source!.link },
  ])
})

test('what can’t be set up leads to its settings, and chooses nothing', async () => {
  await open(notStartedImport)
  // Taken before the click and polled as a list: it is enough that the place was shown at some
  // time, even if the router has moved on since.
  const places = placesShown()
  await button('Set up in Integrations').click()
  await expect.poll(() => places).toContain('/integrations?tool=figma')
})

test('pictures come anew with their version, and a screen is looked at closely', async () => {
  await open(review)
  // A function, so that each poll reads the source of the picture that is on the card at that
  // moment.
  const picture = () => card('Tonight').element().querySelector('img')?.src
  await expect.poll(picture).toBe(drawing(0))

  // The new picture has to be ready first, because the push with another `thumbsVersion` makes the
  // app ask for pictures again.
  answer({ 'pipeline:stage04-thumbnails': () => ok({ f_tonight: drawing(2) }) })
  push('pipeline:stage04-event', { ...review, thumbsVersion: 2 })
  await expect.poll(picture).toBe(drawing(2))

  // The words open it as the picture does.
  await page.getByText('What the water does until morning').click({ force: true })
  const dialog = dialogOf('Tonight')
  await expect.element(dialog).toHaveTextContent('1280 × 800')
  // No blank after the colon: the text of the label and that of the flow run together when read as
  // one string.
  await expect.element(dialog).toHaveTextContent('In flows:Woken at night')
  await expectAccessible()
  const refusal = 'Ben has changed design.pen.'
  // The detail `open` goes with a refusal that can be followed up: the alert then has a button
  // that opens the design.
  answer({ 'pipeline:stage04-open': () => refused(refusal, 'conflict', { open: 'design' }) })
  await dialog.getByRole('button', { name: 'Open in Pen.dev' }).click()
  // The dialog is closed first, and the alert has to be there on the page behind it.
  await dialog.getByRole('button', { name: 'Done' }).click()
  const alert = page.getByRole('alert')
  await expect.element(alert).toHaveTextContent(refusal)

  answer({ 'pipeline:stage04-open': () => ok(null) })
  // Looked up inside the alert, since the page may have another button of that name. Once the
  // opening succeeds, the alert has to go.
  await alert.getByRole('button', { name: 'Open in Pen.dev' }).click()
  await expect.element(alert).not.toBeInTheDocument()
})

// Each row has the size of a screen and whether its preview scrolls. The phone’s 844 pixels are
// more than the window is high, yet it has to be shrunk to fit; the other three have to scroll, as
// shrinking would make them hard to read.
test.each([
  ['a phone’s screen', 390, 844, false],
  ['a phone’s long page', 390, 2600, true],
  ['a tablet’s screen', 820, 1180, true],
  ['a long page in a window', 1440, 3200, true],
])('%s is shown in a size that can be read', async (_, width, height, scrolls) => {
  // Whether a picture scrolls depends on the window, so its size is fixed here.
  await page.viewport(1120, 720)
  // Makes a picture at most 960 wide with the proportions kept. A page of 1440 × 3200 is scaled by
  // two thirds to 960 × 2133, while a width of 390 or 820 stays as it is.
  const canvas = Object.assign(document.createElement('canvas'), {
    width: Math.min(width, 960),
    height: height * Math.min(1, 960 / width),
  })
  answer({ 'pipeline:stage04-thumbnails': () => ok({ f_tonight: canvas.toDataURL() }) })
  // The screen keeps its full size in the state, even where the picture was made smaller.
  await open({ ...ready, screens: [screenOf('Tonight', { width, height })] })
  const inCard = () => card('Tonight').element().querySelector('img')
  // Until an image has loaded, its natural width is 0, and measuring it would say nothing about
  // the card.
  await expect.poll(() => inCard()?.naturalWidth).toBeGreaterThan(0)
  const { clientWidth, clientHeight } = inCard()!
  // On its card, a long page is cut off rather than shown as a sliver.
  expect(clientWidth / clientHeight).toBeGreaterThan(0.4)

  await button('Preview Tonight').click()
  const preview = dialogOf('Tonight').getByRole('region', { name: 'Picture' })
  const picture = () => preview.element().querySelector('img')!
  await expect.poll(() => picture().complete).toBe(true)
  const { scrollHeight, clientHeight: visible } = preview.element()
  // Content higher than the visible part of the region means that it scrolls.
  expect(scrollHeight > visible).toBe(scrolls)
  // A scrolling picture must not be squeezed in width: the page of 1440 has to get at least 900,
  // narrower screens their full width.
  if (scrolls) expect(picture().clientWidth).toBeGreaterThanOrEqual(Math.min(width, 900))
})

// Each row has the doubt, the words on the card and those in the preview. `as const` keeps the
// doubts as literals, which the type of a screen asks for.
test.each([
  ['empty', 'Nothing is drawn on it yet', 'Nothing is drawn in this frame yet.'],
  ['unseen', 'No picture of it could be made', 'Pen.dev couldn’t make a picture of it.'],
  ['unlisted', 'A run has left it unfinished', 'it would be approved with the rest'],
] as const)('a screen that is %s isn’t shown as covered', async (doubt, short, long) => {
  // Takes away the picture that the common replies have for this screen. The other doubts don’t
  // depend on it.
  if (doubt === 'unseen') answer({ 'pipeline:stage04-thumbnails': () => ok({}) })
  // Starts from a design without gaps, so that the warning can come from the doubt alone.
  await open({ ...ready, screens: [screenOf('Tonight', { doubt })] })
  await expect.element(card('Tonight')).toHaveTextContent(short)
  await button('Preview Tonight').click()
  await expect.element(dialogOf('Tonight')).toHaveTextContent(long)
  await expectAccessible()
})

test('a flow leads through its screens, also past one that is gone', async () => {
  // Two kinds of loss come together here. Screen 3 is still listed though its frame is gone, so it
  // can be opened and explains itself. The step named “gone” leads to no listed screen, so its
  // button is disabled.
  await open(withScreens(3))
  await expect.element(card('Screen 3')).toHaveTextContent('Not in design.pen anymore')
  await page.getByRole('tab', { name: 'Flows (1)' }).click()
  await expect.element(button('gone')).toBeDisabled()
  await expectAccessible()
  await button('Screen 3').click()
  await expect.element(dialogOf('Screen 3')).toHaveTextContent('This frame isn’t in design.pen anymore.')
})

test('DESIGN.md is read without its front matter, and as it stands', async () => {
  await open(review)
  // A pattern, because the name of the row goes on with the text below the title.
  await button(/^DESIGN\.md/).click()
  await expect.element(page.getByRole('heading', { name: 'Components' })).toBeVisible()
  await expect.element(page.getByText('primary: "#10758A"')).not.toBeVisible()
  await expectAccessible()
  // The source has the document as it stands, including the front matter that the reading view
  // leaves out.
  await button('Show source').click()
  await expect.element(page.getByText('primary: "#10758A"')).toBeVisible()
})

test('without Pen.dev the project can go on in a pipeline without this stage', async () => {
  // Plays the store of templates: publishing adds to it, so the copy is there when the list is
  // asked for again.
  const templates = [BUILT_IN_STANDARD]
  answer({
    'pipeline:get-project': () => ok({ ...projectOf(stagesOf([])), templateId: BUILT_IN_STANDARD.id }),
    'templates:list': () => ok([...templates]),
    'templates:create': input => ok({ ...BUILT_IN_STANDARD, ...input, id: 'tpl_2', status: 'draft' }),
    'templates:publish': id => {
      // Publishing is given only an id, so the content is taken from the recorded call that
      // created the draft. The draft therefore has to be created first.
      const [created] = callsOf('templates:create')
      const published = { ...BUILT_IN_STANDARD, ...(created![0] as TemplateInput), id }
      templates.push(published)
      return ok(published)
    },
  })
  await open(penMissing)
  await button('Check again').click()
  // “Check again” passes true besides the project.
  expect(callsOf('pipeline:stage04-state').at(-1)).toEqual([PROJECT, true])
  await button('Go on without this stage').click()
  const copy = dialogOf('Change pipeline').getByRole('radio', { name: /^Standard MVP without Screen flow/ })
  await expect.element(copy).toBeChecked()

  // The next click finds it again.
  await userEvent.keyboard('{Escape}')
  // The second click must find the published copy instead of creating another.
  await button('Go on without this stage').click()
  await expect.element(copy).toBeChecked()
  const createdStages = callsOf('templates:create').map(([input]) => (input as TemplateInput).stages)
  // One entry in the outer list means that a single copy was created by the two clicks. It has the
  // stages of the standard in their order, without this one.
  expect(createdStages.map(stages => stages.map(({ kind }) => kind))).toEqual([
    STAGE_KINDS.filter(kind => kind !== 'screen_flow'),
  ])
})

test('whoever may only comment changes nothing, yet sees everything', async () => {
  const reader = me()
  // Together with `canDeploy` below, these rights are taken away; the others stay as they are.
  const permissions = { ...reader.permissions, canApproveDocuments: false, canApproveCode: false }
  answer({
    'workspace:resolve': () =>
      ok({ status: 'ready', me: { ...reader, permissions: { ...permissions, canDeploy: false } } }),
  })
  await open(review)
  await expect.element(button(APPROVE)).toBeDisabled()
  await expect.element(button('Generate missing flow')).toBeDisabled()
  await expect.element(button('Sync')).toBeDisabled()
  // The checkboxes are left out rather than disabled, because `ScreenCard` has none when it isn’t
  // selectable.
  await expect.element(page.getByRole('checkbox')).not.toBeInTheDocument()

  push('pipeline:stage04-event', redrawing)
  // Stopping a run is guarded like the other actions of the stage, whereas reading its log is open
  // to everyone.
  await expect.element(button('Stop')).toBeDisabled()
  await expect.element(button('Log')).toBeEnabled()
  push('pipeline:stage04-event', approved)
  // Opening the design changes nothing in the stage, so it stays possible.
  await expect.element(button('Open in Pen.dev')).toBeEnabled()
})
