/*
 * Runs the whole app in a real browser, on the screen of stage 3, with a fake bridge in place of
 * the main process. `answer` sets the reply of a channel, `push` sends a later state as an event,
 * and `callsOf` tells what the app has asked for. A reply has to be set before the step that asks
 * for it, so most tests go in rounds: set the answer, act as the user, then check the page and the
 * requests. Several tests first have a request refused and then accepted, to see that nothing
 * typed or chosen is lost between the two.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../ui/kit/tokens.css'
import type { Stage03View } from '../../../main/stages/design/identity/records'
import { expectAccessible } from '../../for-tests/accessibility'
import { answer, callsOf, push } from '../../for-tests/fake-bridge'
import { me } from '../../for-tests/people'
import { ok, openProjectScreen, placesShown, refused } from '../../for-tests/project-screen'
import { recordOf } from '../../integrations/for-tests'
import { projectOf, stagesOf } from '../../projects/pipeline/for-tests'
import { App } from '../../ui/app/app'
import { router } from '../../ui/app/router'
import {
  approved,
  BRIEF,
  designing,
  directionOf,
  elsewhere,
  failed,
  KIT,
  locked,
  longNames,
  notStarted,
  notStartedWithBrand,
  OWN_LOGO,
  oddMarks,
  ownLogo,
  picked,
  redrawingAll,
  redrawingOne,
  review,
  reworkFailed,
  stale,
  stopped,
  withoutImages,
} from './for-tests'

const PROJECT = 'prj_tidewatch'

/**
 * `exact` keeps “Edit” from also finding “Edit tokens”, and “Regenerate” from finding “Regenerate
 * direction”. A pattern is matched as it stands.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
const card = (name: RegExp) => page.getByRole('region', { name })
/**
 * Answers before rendering, because the app asks for the state as it loads, and returns once a
 * main heading is visible. The returned screen lets a test unmount the app and open it a second
 * time.
 */
const open = async (state: Stage03View) => {
  answer({ 'pipeline:stage03-state': () => ok(state) })
  const screen = await render(<App />)
  await expect.element(page.getByRole('heading', { level: 1 })).toBeVisible()
  return screen
}
/** What runs were asked for, the refused ones too. */
const sentRequests = () => callsOf('pipeline:stage03-generate').map(([, request]) => request)

// The replies that a test may need without being about them. A test that wants another one calls
// `answer` again for the same channel.
beforeEach(() =>
  openProjectScreen('/pipeline/stage/3', {
    'pipeline:get-project': () => ok(projectOf(stagesOf([]))),
    'comments:list': () => ok([]),
    'pipeline:stage03-cancel': () => undefined,
  }),
)

// The last column lists the texts of all the primary buttons that can be pressed, in page order.
// An empty list means that none may lead, as while work goes on or while the user still has to
// pick a logo.
test.each<[string, Stage03View, string[]]>([
  ['an earlier stage isn’t approved', locked, ['Open stage 02']],
  ['there is nothing', notStarted, ['Generate directions']],
  ['the user begins with a brand', notStartedWithBrand, ['Generate directions']],
  ['that brand has a logo', { ...notStartedWithBrand, kit: KIT }, ['Complete my brand']],
  ['nobody can draw', withoutImages, ['Connect ChatGPT']],
  ['the first logos are drawn', designing, []],
  ['that has failed', failed, ['Try again']],
  ['that was stopped', stopped, ['Try again']],
  ['no logo is picked', review, []],
  ['one is picked', picked, ['Approve logo + styleguide']],
  ['it is the user’s own', ownLogo, ['Approve logo + styleguide']],
  ['one is drawn anew', redrawingOne, []],
  ['all are', redrawingAll, []],
  ['that has failed, and the old ones stay', reworkFailed, ['Approve logo + styleguide']],
  ['another computer is at work', elsewhere, []],
  ['it is approved', approved, ['Continue to stage 04']],
  ['an earlier document has changed since', stale, ['Continue to stage 04']],
  ['names are long', longNames, ['Approve logo + styleguide']],
  ['marks are white, tiny or wide', oddMarks, []],
])('one thing leads on when %s', async (_, state, buttonTexts) => {
  await open(state)
  // Disabled buttons are left out, so a primary button that merely waits for a choice doesn’t
  // count. This reads the page once, without retrying, and relies on `open` having waited.
  const primary = document.querySelectorAll('main [data-variant="primary"]:enabled')
  expect([...primary].map(({ textContent }) => textContent)).toEqual(buttonTexts)
  await expectAccessible()
})

test('a logo is looked at in each version, and picked by a press on its card', async () => {
  await open(review)
  const storm = card(/Storm cone/)
  await storm.getByRole('button', { name: 'Inverse' }).click()
  await expect.element(storm.getByRole('img', { name: 'Direction C mark, inverse' })).toBeVisible()
  // The version buttons lie inside the card, where a click selects. Their plate stops the click
  // from reaching it, so looking at a version must send no decision.
  expect(callsOf('pipeline:stage03-decide')).toEqual([])

  // The new state arrives twice, as an event and as the reply, and the card must cope with both.
  answer({
    'pipeline:stage03-decide': () => {
      push('pipeline:stage03-event', { ...review, selected: 'C' })
      return ok({ ...review, selected: 'C' })
    },
  })
  await storm.getByRole('heading').click()
  await expect.element(storm).toHaveTextContent('Selected')
  // A selected card has no click handler, so this second press sends nothing. The list of calls at
  // the end of the test would otherwise hold C twice. The version on show is the card’s own state
  // and must outlast the new selection.
  await storm.getByRole('heading').click()
  await expect.element(storm.getByRole('img', { name: 'Direction C mark, inverse' })).toBeVisible()

  answer({ 'pipeline:stage03-decide': () => refused('Couldn’t save the change: the disk is full.') })
  ;(button('Select Direction A · Tide staff').element() as HTMLElement).focus()
  // A click made with Enter has a `detail` of 0, and that is what makes the card take the focus
  // from its button. A press with the mouse counts 1 and would leave the focus alone.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('the disk is full')
  await expect.element(card(/Tide staff/)).toHaveFocus()
  const select = (directionId: string) => [PROJECT, { kind: 'select', directionId }]
  // The refused request is recorded like the accepted one, so two are expected, in the order of
  // the presses.
  expect(callsOf('pipeline:stage03-decide')).toEqual([select('C'), select('A')])
})

test('a logo is a picture and never a part of the page', async () => {
  // Tries two ways in which markup can run a script, an event attribute and a script element.
  // Shown through an `img`, an SVG runs neither.
  const harmfulSvg = `<svg xmlns="http://www.w3.org/2000/svg" onload="top.hacked=1"><script>top.hacked=1</script></svg>`
  const logo = { ...OWN_LOGO, svg: harmfulSvg }
  const direction = directionOf('A', 'Evil', () => harmfulSvg, ['', ''], { imageBy: 'upload' })
  // The same markup goes into the direction and into both logos of the kit, so that the card and
  // the kit’s panel are each put to the test.
  await open({ ...ownLogo, directions: [direction], kit: { ...KIT, logo, logoDark: logo } })
  await button(/^logo\.svg/).click()
  await expect.element(page.getByRole('dialog').getByRole('img')).toBeInTheDocument()
  // Finds nothing only if the markup was never inserted as elements, neither into the screen nor
  // into the open dialog.
  expect(document.querySelector('main script, dialog script, svg[onload]')).toBeNull()
  expect('hacked' in window).toBe(false)
})

test('what was typed outlives the screen and every view, until a run has it', async () => {
  const screen = await open(notStarted)
  // The line break is there on purpose: the field has to hold one line, and “Tide warnings” with a
  // space is what is expected below.
  await field('Category').fill('Tide\nwarnings')
  await field('Add a tone word').fill('Calm')
  // The comma ends “Calm”, and “calm” is dropped as a repetition in other letters. “Plain” is
  // never confirmed with Enter, yet counts once the user goes on to another field, which leaves
  // `Calm` and `Plain`.
  await userEvent.keyboard(',calm{Enter}Plain')
  await button('Add constraint').click()
  // Typed without choosing a field first, so this also shows that a new constraint gets the focus.
  await userEvent.keyboard('No anchors')
  await screen.unmount()

  await open(notStarted)
  // A state from outside brings another audience while there is a draft. The draft wins: the
  // request below still has an empty audience.
  push('pipeline:stage03-event', { ...notStarted, brief: { ...notStarted.brief, audience: 'Anybody' } })
  await expect.element(field('Category')).toHaveValue('Tide warnings')
  const brief = {
    brandName: 'Tidewatch',
    category: 'Tide warnings',
    audience: '',
    tone: ['Calm', 'Plain'],
    constraints: ['No anchors'],
  }
  answer({ 'pipeline:stage03-generate': () => refused('Approve stage 02 first.', 'invalid_state') })
  await button('Generate directions').first().click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Approve stage 02 first.')
  await expect.element(field('Category')).toHaveValue('Tide warnings')

  // This reply still has the old brief and no `engineRun`, so the panel must go on showing what
  // was typed. Only the `designing` event further down has a run with its own brief, and the panel
  // then changes to that.
  answer({
    'pipeline:stage03-generate': () => ok({ ...designing, engineRun: null, brief: notStarted.brief }),
  })
  await button('Generate directions').first().click()
  const panel = page.getByRole('region', { name: 'Brief' })
  await expect.element(panel).toHaveTextContent('Tide warnings')

  push('pipeline:stage03-event', designing)
  await expect.element(panel).toHaveTextContent(BRIEF.category)
  // Both presses send the same brief, which shows that the refusal took nothing from the draft.
  expect(sentRequests()).toEqual([
    { brief, kit: null },
    { brief, kit: null },
  ])
})

test('a logo of the user’s own brings its colors, and stays picked while the window is open', async () => {
  // A refused file must leave the button usable, since the next press picks a proper logo.
  answer({ 'pipeline:stage03-pick-logo': () => refused('That file isn’t a picture.') })
  const screen = await open(withoutImages)
  await button('Upload a logo').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('That file isn’t a picture.')

  answer({ 'pipeline:stage03-pick-logo': () => ok({ token: 'pick-1', logo: OWN_LOGO }) })
  await button('Upload a logo').click()
  await button('Use the logo’s colors').click()
  await field('Heading font').fill('Bricolage Grotesque!')
  await screen.unmount()
  // The pick survives the unmounting, as the file name below shows, but its markup must not be
  // written to `localStorage`.
  expect(JSON.stringify(localStorage)).not.toContain('<svg')

  await open(withoutImages)
  await expect.element(page.getByText(OWN_LOGO.fileName)).toBeVisible()
  await expect.element(page.getByText(/^Claude Code fills in the colors and fonts/)).toBeVisible()
  answer({ 'pipeline:stage03-generate': () => ok(designing) })
  await button('Complete my brand').first().click()
  // The press returns before the request is made, so its arrival is awaited before its content is
  // read.
  await expect.poll(sentRequests).toHaveLength(1)
  const color = (hex: string) => ({ name: '', role: '', hex })
  // Compares only the fields named here, so the brief isn’t checked. The logo is known by the
  // token from the pick, the “!” is gone from the typeface’s name, and a weight of 700 is sent
  // although none was typed.
  expect(sentRequests()[0]).toMatchObject({
    kit: {
      logo: { token: 'pick-1' },
      logoDark: null,
      colors: [color('#D6343F'), color('#25323A')],
      headingFont: { family: 'Bricolage Grotesque', weight: 700 },
    },
  })
})

test('where nobody is set up, the brief is for the agent that the pipeline names', async () => {
  // Neither agent is connected, neither in general nor on this computer, so the name on the brief
  // can’t come from an agent that is ready.
  const away = { status: 'disconnected', here: { status: 'disconnected', installed: false } } as const
  answer({
    'integrations:list': () => ok(['claude_code', 'opencode'].map(id => ({ ...recordOf(id), ...away }))),
  })
  await open(notStarted)
  await expect.element(page.getByText('Brief for Claude Code')).toBeVisible()
})

test('without images the screen leads to ChatGPT and to another pipeline', async () => {
  answer({
    'templates:list': () => ok([]),
    'pipeline:stage03-generate': () => {
      // The event comes before the refusal, so the screen already knows that nobody can draw when
      // the error arrives.
      push('pipeline:stage03-event', withoutImages)
      return refused(withoutImages.error!, 'no_images')
    },
  })
  // Begins as if images were possible, since with `noImages` set the notice would be there from
  // the start and there would be nothing to generate.
  await open({ ...withoutImages, noImages: false, error: null })
  await button('Generate directions').first().click()
  await expect.element(page.getByText(withoutImages.error!)).toBeVisible()
  await button('Go on without this stage').click()
  await expect.element(page.getByRole('dialog', { name: 'Change pipeline' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // Taken before the press and read again with each poll, so a place counts even if the app has
  // moved on from it.
  const places = placesShown()
  await button('Connect ChatGPT').click()
  await expect.poll(() => places).toContain('/integrations?tool=chatgpt')
})

test('a direction is refined by what the user says of it, which stays when the run is refused', async () => {
  await open(picked)
  await button('Regenerate direction').click()
  const dialog = page.getByRole('dialog', { name: 'Regenerate direction' })
  await expect.element(dialog.getByRole('button', { name: 'Regenerate' })).toBeDisabled()
  // Nothing is clicked first, so the dialog has to put the focus into its text field. The spaces
  // around the text stay in the draft, and are trimmed only in the request.
  await userEvent.keyboard(' Make the eye calmer. ')
  answer({ 'pipeline:stage03-generate': () => refused('This stage is already approved.') })
  await dialog.getByRole('button', { name: 'Regenerate' }).click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('already approved')
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await button('Regenerate direction').click()
  await expect.element(field('Feedback')).toHaveValue(' Make the eye calmer. ')

  answer({ 'pipeline:stage03-generate': () => ok(redrawingOne) })
  await dialog.getByRole('button', { name: 'Regenerate' }).click()
  await expect.element(page.getByText('ChatGPT is refining direction B')).toBeVisible()
  // The last request is taken because the refused one is recorded before it.
  expect(sentRequests().at(-1)).toEqual({
    brief: BRIEF,
    kit: null,
    scope: 'selected',
    selected: 'B',
    feedback: 'Make the eye calmer.',
  })
  await button('Stop').click()
  // The button hands its click event to `handle.cancel`, yet nothing but the project may go over
  // the bridge.
  expect(callsOf('pipeline:stage03-cancel')).toEqual([[PROJECT]])
})

test('tokens are saved once they can be read', async () => {
  await open(picked)
  await button('Edit tokens').click()
  const dialog = page.getByRole('dialog', { name: 'Edit tokens · Direction B' })
  const save = dialog.getByRole('button', { name: 'Save tokens' })
  // There is nothing to save until a token differs.
  await expect.element(save).toBeDisabled()
  const hex = dialog.getByRole('textbox', { name: 'Hex' }).first()
  // Five digits make no color, so the field is marked. The three of “abc” are a short form, which
  // is written out as `#AABBCC` when the user leaves the field.
  await hex.fill('12345')
  await expect.element(hex).toHaveAttribute('aria-invalid', 'true')
  await hex.fill('abc')
  await userEvent.tab()
  await expect.element(hex).toHaveValue('#AABBCC')
  await dialog.getByRole('spinbutton', { name: 'Spacing grid' }).fill('40')
  answer({ 'pipeline:stage03-decide': () => refused('That direction isn’t there anymore.') })
  await save.click()
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('isn’t there anymore')
  await expectAccessible()

  answer({ 'pipeline:stage03-decide': () => ok(picked) })
  // A colleague's choice of another direction must not get these colors.
  push('pipeline:stage03-event', { ...picked, selected: 'A' })
  await save.click()
  await expect.element(dialog).not.toBeInTheDocument()
  // Each recorded call holds the project first and then the decision. The decision must still name
  // B, for which the dialog was opened, although A is selected by now.
  const [, decision] = callsOf('pipeline:stage03-decide').at(-1)!
  const earlierTokens = picked.directions[1]!.tokens
  // The 40 typed for the spacing grid is saved as 32, and the first color has its new hex; all
  // else is as before. `with` returns a new array, so the shared test data isn’t changed for later
  // tests.
  expect(decision).toEqual({
    kind: 'tokens',
    directionId: 'B',
    tokens: {
      ...earlierTokens,
      spacing: 32,
      colors: earlierTokens.colors.with(0, { ...earlierTokens.colors[0]!, hex: '#AABBCC' }),
    },
  })
})

test('the files are read, with their comments, and saved where the user says', async () => {
  await open(picked)
  await button(/^styleguide\.md/).click()
  const dialog = page.getByRole('dialog', { name: 'styleguide.md' })
  await expect.element(dialog.getByRole('button', { name: 'Comment on “Color”' })).toBeInTheDocument()
  const styleguide = picked.deliverables.at(-1)!
  // The file changes while it is open. The dialog has to show the new content, and not what the
  // file held when it was clicked.
  push('pipeline:stage03-event', {
    ...picked,
    deliverables: [{ ...styleguide, content: '# Another styleguide' }],
  })
  await expect.element(dialog.getByRole('heading', { name: 'Another styleguide' })).toBeVisible()
  await button('Show source').click()
  await expect.element(dialog).toHaveTextContent('# Another styleguide')
  await expectAccessible()
  await button('Done').click()

  answer({ 'pipeline:stage03-download': () => refused('Couldn’t save the files: the disk is full.') })
  await button('Download all').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('the disk is full')
  answer({ 'pipeline:stage03-download': () => ok('~/Desktop/tidewatch') })
  await button('Download all').click()
  await expect.element(page.getByText('Saved to ~/Desktop/tidewatch')).toBeVisible()
  // A success has to take away the error of the attempt before it.
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

test('each typeface is asked for once, as the web fonts’ service wants it', async () => {
  await open(picked)
  // Selecting A renders the styleguide again with the tokens of another direction. A typeface that
  // was asked for already must not get a second link.
  push('pipeline:stage03-event', { ...picked, selected: 'A' })
  // A function, so that each poll reads the page’s head anew. The list is then narrowed to one
  // family, whose space has to appear as a plus sign.
  const links = () => [...document.head.querySelectorAll<HTMLLinkElement>('link[href*="googleapis"]')]
  await expect
    .poll(() =>
      links()
        .map(({ href }) => href)
        .filter(href => href.includes('Bricolage')),
    )
    .toEqual(['https://fonts.googleapis.com/css2?family=Bricolage+Grotesque:wght@700&display=swap'])
})

test('what is shown is approved, and leads to the screens', async () => {
  await open(picked)
  answer({ 'pipeline:stage03-approve': () => ok(approved) })
  await button('Approve logo + styleguide').click()
  await expect.poll(() => router.state.location.pathname).toBe('/pipeline/stage/4')
  expect(callsOf('pipeline:stage03-approve')).toEqual([[PROJECT, 'identity-1']])
})

test('an approved identity shows the brief that it was made from', async () => {
  await open(picked)
  await button('Edit').click()
  await field('Category').fill('Something else')
  await button('Done').click()
  const panel = page.getByRole('region', { name: 'Brief' })
  await expect.element(panel).toHaveTextContent('The edited brief is sent with the next run')
  // The approved state ends the draft: the panel goes back to the brief of the run, and the notice
  // about the next run disappears.
  push('pipeline:stage03-event', approved)
  await expect.element(panel).toHaveTextContent(BRIEF.category)
  await expect.element(panel).not.toHaveTextContent('next run')
})

test('who leaves while it is being approved stays where they went', async () => {
  await open(picked)
  // Does nothing until the request arrives and puts the real `resolve` in its place. The test
  // therefore waits for the call first; without that, `approve()` could have no effect and the
  // test would pass for nothing.
  let approve = () => {}
  answer({
    'pipeline:stage03-approve': () =>
      new Promise(resolve => {
        approve = () => resolve(ok(approved))
      }),
  })
  await button('Approve logo + styleguide').click()
  await expect.poll(() => callsOf('pipeline:stage03-approve')).toHaveLength(1)
  await router.navigate('/artifacts')
  await expect.element(page.getByRole('heading', { name: 'Artifacts' }).first()).toBeVisible()
  approve()
  // That something doesn’t happen can’t be polled for, so a late navigation gets a tenth of a
  // second to show itself.
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(router.state.location.pathname).toBe('/artifacts')
})

test('whoever may only comment picks, edits and stops nothing, yet saves the files', async () => {
  const reader = me()
  // Together with `canDeploy` below, this takes away each right that the test is about. The reply
  // has to be set before `open`, as the app asks who the user is while loading.
  const permissions = { ...reader.permissions, canApproveDocuments: false, canApproveCode: false }
  answer({
    'workspace:resolve': () =>
      ok({ status: 'ready', me: { ...reader, permissions: { ...permissions, canDeploy: false } } }),
  })
  await open(picked)
  await expect.element(button('Approve logo + styleguide')).toBeDisabled()
  await expect.element(button('Edit tokens')).toBeDisabled()
  await expect.element(button('Download all')).toBeEnabled()
  await expect.element(button('Edit')).not.toBeInTheDocument()
  // Storm cone isn’t the selected direction, so for someone who may edit, this press would send a
  // decision.
  await card(/Storm cone/)
    .getByRole('heading')
    .click()
  expect(callsOf('pipeline:stage03-decide')).toEqual([])

  // Only a state with work going on has a Stop button. It is still shown to this user, but
  // disabled.
  push('pipeline:stage03-event', redrawingOne)
  await expect.element(button('Stop')).toBeDisabled()
})
